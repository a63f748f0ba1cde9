// The native call stack as text, with the guest functions in it by name.
#pragma once

#include <string>
#include <string_view>

#include "guest_memory.h"

// One line a call, the most recent first. Translated functions show their guest address. Inside a
// handler it is the stack that threw the exception, since the handler's own says nothing.
std::string FormatHostStackTrace();

// Prints the trace to standard error; does nothing while another thread prints one.
void DumpHostStackTrace();

// Explains a guest memory fault on standard error: where, under which function, and what is
// mapped near it. `entryLabel` may be empty.
void DumpAccessViolationReport(const Memory::AccessViolation& violation,
                               std::string_view entryLabel);
