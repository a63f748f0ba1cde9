// The triangles of a primitive: everything is drawn as an indexed triangle list.
#pragma once

#include <span>

#include "gx/gx_enums.h"

namespace ochre::gx::fifo {

// Vertex numbers count from the draw's first. Lines and points get the two triangles of one quad,
// which the draw repeats for each of them. Valid until the next call. Decoding thread.
std::span<const u16> index_template(GXPrimitive primitive, u16 vertexCount);

// The primitive is drawn as one quad for each line or point.
constexpr bool is_expanded(GXPrimitive primitive) {
  return primitive == GX_LINES || primitive == GX_LINESTRIP || primitive == GX_POINTS;
}

// Too few vertices to show anything.
constexpr bool is_degenerate(GXPrimitive primitive, u32 vertexCount) {
  if (primitive == GX_POINTS) return vertexCount == 0;
  return vertexCount <= (is_expanded(primitive) ? 1u : 2u);
}

}  // namespace ochre::gx::fifo
