// The report of an access to guest memory that nothing backs.
#pragma once

#include <string_view>

#include "guest_memory.h"

// Explains the fault on standard error: where, under which function, and what is mapped near it.
// `entryLabel` may be empty.
void DumpAccessViolationReport(const Memory::AccessViolation& violation,
                               std::string_view entryLabel);
