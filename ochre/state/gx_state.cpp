/*
 * Holds the one GXState instance and sets those starting values that its header cannot give as
 * plain defaults.
 */
#include "ochre/state/gx_state.h"

#include "ochre/core/never_destroyed.h"

namespace ochre::gx {
namespace {

NeverDestroyed<GXState> s_state;

}  // namespace

GXState& g_gxState = s_state.value;
u64 g_gxVtxStateEpoch = 0;

u32 next_gx_state_epoch() {
  static u32 epoch = 0;
  return ++epoch;
}

GXState::GXState() : lightsEpoch(next_gx_state_epoch()), stateEpoch(next_gx_state_epoch()) {
  // Generator 3, for example, starts with source GX_TG_TEX0 + 3.
  for (u32 i = 0; i < kMaxTexGens; ++i) tcgs[i].src = GX_TG_TEX0 + i;
  bpRegs[0x00] = 0xFF000000;
  bpRegs[0xFE] = 0x00FFFFFF;
}

}  // namespace ochre::gx
