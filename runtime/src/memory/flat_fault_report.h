// The last words of a run in which translated code touched an address it must not. Called inside
// the fault, on the faulting thread, without locks.
#pragma once

#include "platform/types.h"

namespace GuestFlat {

// Explains an access to the register window or to an address without memory.
[[noreturn]] void ReportForbiddenGuestAccess(u32 address, bool isWrite);

[[noreturn]] void ReportFatalGuestFault(const char* title, u32 address, bool isWrite,
                                        const char* detail);

}  // namespace GuestFlat
