// Ends the game with a report when native code faults: translated guest code is native code, so a
// bad guest pointer or an error of the runtime shows up as a signal.
//
// Faults on guest memory never come here: the guest's address space mends or reports them itself.
#pragma once

#include "platform/fault_signals.h"

// Once, on the main thread. Further threads that run deep code call
// platform::PrepareThreadForFaults themselves.
void InstallNativeFaultReports();

// The details that the player sees.
void DescribeNativeFault(const platform::FaultRecord& fault, char* text, u64 size);
