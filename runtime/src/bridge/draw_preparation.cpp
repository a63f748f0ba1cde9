#include "bridge/draw_preparation.h"

#include "bridge/bp_registers.h"
#include "bridge/renderer_frame.h"
#include "bridge/vertex_stream.h"
#include "gx/gx_pixel.h"
#include "gx/gx_vertex.h"

namespace {

constexpr u8 kAlphaCompare = 0xF3;

bool g_alphaCompareValid = false;

}  // namespace

void GxStream::PrepareDraw(GXVtxFmt format) {
  EnsureOchreFrameActive();
  GXSetVtxDesc(GX_VA_NBT, GX_NONE);
  PublishOchreVtxState(format);
  if (g_alphaCompareValid) return;
  // The register's first value would let no pixel pass. A game that has set it keeps its own.
  if (g_kelvaneRawBp.values[kAlphaCompare] == 0) {
    GXSetAlphaCompare(GX_ALWAYS, 0, GX_AOP_AND, GX_ALWAYS, 0);
  }
  g_alphaCompareValid = true;
}

void GxStream::KeepAlphaCompare() { g_alphaCompareValid = true; }
