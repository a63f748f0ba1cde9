// The log line of a guest-memory fault that host code survives.
#pragma once

#include "guest_memory.h"

// "[tag] where: memory error at 0x... (reason)" on standard error.
void LogMemoryError(const char* tag, const char* where, const Memory::AccessViolation& violation);
