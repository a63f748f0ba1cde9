// The end of a picture that the engine draws beside its game logic.
#include "config/game_services.h"
#include "drifmoor/engine/functions.h"
#include "drifmoor/guest_call.h"
#include "guest_dispatch.h"

namespace {

// This game's engine makes its scene renderer through guest dispatch, which leaves effects out.
[[maybe_unused]] const bool kUsed = GameServices::Use(GameService::PostProcessing);

}  // namespace

void EGG__AsyncDisplay__endRender_HLE_8020ff9c(CpuContext* context) {
  const GuestCall call(context);
  CpuContext* const registers = g_currentCpuContext;
  registers->lr = 0x8020FF9C;
  for (const u32 step : {0x80219FB4u, 0x8016ED50u}) InvokeIndirectCpu(step, registers);
}
