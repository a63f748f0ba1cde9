// Hands the game's vertices to the renderer, always as direct data.
//
// Threads: the decoding one.
#pragma once

#include <span>

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace GxStream {

// Tells the renderer the current layout, with data in place of indices. Does nothing when it knows
// already.
void PublishOchreVtxState(GXVtxFmt format);

// The vertices as KelvaneDlVertices::Layout::directBytes describes them. Prepare the draw first,
// and call FinishDraws before anything but another draw.
void DrawDirectVertices(GXPrimitive primitive, GXVtxFmt format, u16 count,
                        std::span<const u8> vertices);
void FinishDraws();

// Call while a draw with indices is open: draws and closes it as soon as all its vertices have
// arrived; packets that follow stay pending. An array outside guest memory is a
// Memory::AccessViolation.
void StreamOpenDraw();

}  // namespace GxStream
