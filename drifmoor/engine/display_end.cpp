// The end of a picture that the engine draws beside its game logic.
#include "drifmoor/engine/functions.h"
#include "drifmoor/guest_call.h"
#include "guest_dispatch.h"

void EGG__AsyncDisplay__endRender_HLE_8020ff9c(CpuContext* context) {
  const GuestCall call(context);
  CpuContext* const registers = g_currentCpuContext;
  registers->lr = 0x8020FF9C;
  for (const u32 step : {0x80219FB4u, 0x8016ED50u}) InvokeIndirectCpu(step, registers);
}
