// Native faults of the process: bad memory accesses, illegal instructions, arithmetic traps.
//
// One handler serves the whole process. A fault is first offered to the servicers, which may
// mend its cause and have the faulting instruction run again. What nobody mends goes to the
// fatal reporter, which ends the process.
//
// Both run on the faulting thread, inside the fault: locks that the interrupted code holds stay
// held, so a servicer takes only locks that are never held across a guest memory access.
#pragma once

#include "platform/types.h"

namespace platform {

struct FaultRecord {
  int signal = 0;             // the system's number; FaultName() gives its name
  bool memoryAccess = false;  // accessedAddress and isWrite say something
  bool isWrite = false;
  bool isCall = false;  // the processor was to run code there
  u64 accessedAddress = 0;
  u64 instructionPointer = 0;
  u64 stackPointer = 0;
};

// True: the cause is mended, run the instruction again.
using FaultServicer = bool (*)(const FaultRecord& fault);
// Must end the process; when it returns, the system's own handling of the fault follows. The stack
// of a call into nowhere begins at the caller.
using FatalFaultReporter = void (*)(const FaultRecord& fault);

// Adds a servicer behind the ones already there and installs the handler when it isn't yet.
// Adding the same one again does nothing. At most eight; throws std::runtime_error beyond.
void AddFaultServicer(FaultServicer servicer);

// Sets who reports what nobody mends, and installs the handler when it isn't yet.
void SetFatalFaultReporter(FatalFaultReporter reporter);

// Gives the calling thread a stack of its own for fault handling, without which an overflow of
// the normal stack ends the process silently. It is freed when the thread ends. Threads that
// run deep code call it once; setting a reporter or servicer does it for the calling thread.
void PrepareThreadForFaults();

// "SIGSEGV" and so on; "unknown signal" for others.
const char* FaultName(int signal);

}  // namespace platform
