// The registers of guest threads between the processor and the game's records.
#pragma once

#include "cpu_context.h"
#include "drifmoor/os/os_records.h"

// All but the floating-point registers, which stay on the thread's host stack.
void SaveRegisters(const CpuContext& from, OSContext to);
void LoadRegisters(OSContext from, CpuContext& to);
