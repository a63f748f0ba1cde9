// Lines about certain draws, for finding out why a game's first pictures are wrong: its full-screen
// pictures (640 x 480), its font (64 x 80), and whatever else has a texture. Each kind is reported
// a few times only.
//
//   OXBARROW_TRACE_KELVANE_GX       (set to anything) lines for all of these
//   OXBARROW_GPU_CAPTURE_FONT_PATH  captures the first frame that draws text;
//                                   OXBARROW_GPU_CAPTURE_FONT_DELAY: so many frames later
//   OXBARROW_GPU_CAPTURE_STRAP_PATH captures the first frame that shows a full-screen picture
//   OXBARROW_TRACE_KELVANE_MII      every unusual viewport
//   OXBARROW_KELVANE_PERFORMANCE_TRACE=1  how often the game invalidates its textures
#pragma once

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace ochre::gx {

struct TracedDraw {
  GXPrimitive primitive;
  GXVtxFmt format;
  const u8* vertices;
  u32 count;
  u32 size;              // of the vertices in bytes
  u32 vertexOffset = 0;  // in the staging buffer, once recorded
};

// Decoding thread, with g_gxState as the draw sees it.
void trace_stream_draw(const TracedDraw& draw);
void trace_raw_draw(const TracedDraw& draw);
void trace_recorded_draw(const TracedDraw& draw);
// After a load of the registers from `header` on.
void trace_xf_viewport(u32 header);
void trace_texture_invalidation(u32 region);

}  // namespace ochre::gx
