// The vertices of a draw in a display list as direct data: expanded once, and again when the game
// has changed the list or its arrays.
//
// Threads: the decoding one.
#pragma once

#include <span>

#include "bridge/guest_vertices.h"

namespace KelvaneDlVertices {

// `vertices` lie in guest memory; `count` is not 0. Valid until the next call. An array outside
// guest memory is a Memory::AccessViolation.
std::span<const u8> DirectVertices(GXVtxFmt format, const u8* vertices, u32 count);

}  // namespace KelvaneDlVertices
