// By what frame interpolation knows a draw again one frame later. Decoding thread.
#pragma once

#include <span>

#include "gx/gx_enums.h"
#include "ochre/interpolation/frame_interpolation.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx::fifo {

struct IdentifiedVertices {
  GXPrimitive primitive;
  GXVtxFmt format;
  std::span<const u8> bytes;
  u16 count;
};

// In the state that g_gxState holds. `pipeline` is an id of the registry.
FrameInterpolationDrawIdentity identify_draw(const IdentifiedVertices& vertices, u64 pipeline,
                                             const ShaderInfo& info);

// Bit n: vertices use position matrix n.
u16 pn_mtx_mask(const IdentifiedVertices& vertices);

}  // namespace ochre::gx::fifo
