/*
 * Carries out one pixel-side register load. The raw value goes to the renderer first; the register
 * set then merges it under the write mask, and the merged value drives the side effect: a token
 * enters the stream, a palette is loaded, the frame buffer is copied or a texture is bound. A
 * token reaches the guest's register only when its stream record is performed.
 */
#include "bridge/bp_effects.h"

#include <cstdio>

#include "bridge/bp_registers.h"
#include "bridge/frame_buffer_copies.h"
#include "bridge/gx_stream.h"
#include "bridge/texture_loads.h"
#include "diagnostics/performance_counters.h"
#include "diagnostics/trace_budget.h"
#include "gx/gx_control.h"
#include "memory/system_registers.h"
#include "ochre.h"

using namespace KelvaneRawBp;

namespace {

void ApplyToRenderer(u8 address, u32 value) {
  const KelvanePerformance::Measurement measurement(KelvanePerformance::bp_apply);
  GXApplyBPReg(address, value);
}

// The map whose texture address this register holds, or -1.
int TextureAddressMap(u8 address) {
  // Clearing 0x20 folds maps 4 to 7 onto 0 to 3, and the bit then adds 4 back: 0xB5 becomes 0x95,
  // offset 1, so map 5.
  const u32 ofMap0To3 = address & ~0x20u;
  if (ofMap0To3 < kTextureImage3 || ofMap0To3 > kTextureImage3 + 3u) return -1;
  return static_cast<int>(ofMap0To3 - kTextureImage3 + ((address & 0x20) != 0 ? 4 : 0));
}

}  // namespace

void GX_HLE_ApplyRawBp(u8 address, u32 value) {
  ApplyToRenderer(address, value);
  // Needed for addresses without an effect too: it uses up a pending write mask and keeps the
  // values that a later copy decodes.
  const u32 merged = g_kelvaneRawBp.Load(address, value);
  switch (address) {
    case kToken:
      KelvaneGxStream::Emit(KelvaneGxStream::PeToken{static_cast<u16>(merged)});
      ochre_stream_flush();  // the game may be waiting for it
      return;
    case kTlutLoad: return LoadPalette(merged);
    case kCopyExecute: return CopyFrameBuffer(merged);
    default:
      if (const int map = TextureAddressMap(address); map >= 0)
        BindTextureFromMemory(static_cast<u32>(map));
      return;
  }
}

void KelvaneGxStream::Perform(const PeToken& record) {
  constexpr u32 kTokenRegister = 0xCC00100E;
  WriteKelvaneSystem16(kTokenRegister, record.token);
  static TraceBudget trace(32);
  if (trace.Take())
    std::fprintf(stderr, "[gx] [kelvane-pe-token-consumed] token=%u\n", record.token);
}
