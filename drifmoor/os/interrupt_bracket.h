// The frame of every function that changes threads: interrupts are off inside, and what they were
// before comes back at its end. Guest memory that isn't there ends the function with a line in the
// log, as the game goes on without its effect.
#pragma once

#include "diagnostics/memory_error_log.h"
#include "drifmoor/os/passing_time.h"
#include "interrupts/interrupts.h"

template <typename Body>
void WithInterruptsOff(const char* name, Body body) {
  const u32 level = OS__DisableInterrupts_801a65ac();
  try {
    body();
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", name, violation);
  }
  OS__RestoreInterrupts_801a65d4(level);
  LetTimePass();
}
