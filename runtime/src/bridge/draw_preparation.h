// The steps that every kind of draw shares.
//
// Threads: the decoding one.
#pragma once

#include "gx/gx_enums.h"

namespace GxStream {

// Opens a renderer frame when none is open, and tells the renderer the vertex layout for this
// format. Palettes come next: GX_HLE_KelvaneBindDrawPalettes.
void PrepareDraw(GXVtxFmt format);

// The alpha test was set without a register load: the first draw must not replace it by a default.
void KeepAlphaCompare();

}  // namespace GxStream
