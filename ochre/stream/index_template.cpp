/*
 * Turns a primitive and a vertex count into 16-bit triangle-list indices and keeps the results in
 * 256 slots. Each combination has one fixed slot; if another one occupies it, the indices are
 * rebuilt in place, which is why a returned span lasts only until the next call.
 */
#include "ochre/stream/index_template.h"

#include <array>
#include <vector>

#include "ochre/core/log.h"
#include "ochre/core/never_destroyed.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

struct Entry {
  u32 primitive = 0;  // 0: empty
  u16 vertexCount = 0;
  std::vector<u16> indices;
};

// Rebuilding costs more than drawing for small draws, and games repeat the same few counts.
NeverDestroyed<std::array<Entry, 256>> s_cache;

void Append(std::vector<u16>& indices, std::initializer_list<u32> vertices) {
  for (const u32 vertex : vertices) indices.push_back(u16(vertex));
}

void BuildIndices(std::vector<u16>& indices, GXPrimitive primitive, u32 count) {
  switch (primitive) {
    case GX_QUADS:
      for (u32 v = 0; v + 4 <= count; v += 4) Append(indices, {v, v + 1, v + 2, v + 2, v + 3, v});
      // Three vertices left over still make a triangle: 7 vertices give the quad 0 to 3 and the
      // triangle 4, 5, 6.
      if (count % 4 == 3) Append(indices, {count - 3, count - 2, count - 1});
      return;
    case GX_TRIANGLES:
      // Leaves out an incomplete last triangle: 8 vertices give 8 / 3 * 3 = 6 indices.
      for (u32 v = 0; v < count / 3 * 3; ++v) indices.push_back(u16(v));
      return;
    case GX_TRIANGLESTRIP:
      // Every other triangle would face away without the swap.
      for (u32 v = 2; v < count; ++v) {
        // v = 2 gives 0, 1, 2 and v = 3 gives 2, 1, 3.
        if (v % 2 == 0) {
          Append(indices, {v - 2, v - 1, v});
        } else {
          Append(indices, {v - 1, v - 2, v});
        }
      }
      return;
    case GX_TRIANGLEFAN:
      for (u32 v = 2; v < count; ++v) Append(indices, {0, v - 1, v});
      return;
    case GX_LINES:
    case GX_LINESTRIP:
    case GX_POINTS: Append(indices, {0, 1, 3, 3, 2, 0}); return;
  }
  Log.fatal("unsupported primitive type {}", u32{primitive});
}

}  // namespace

std::span<const u16> index_template(GXPrimitive primitive, u16 vertexCount) {
  const u32 key = primitive << 16 | vertexCount;
  Entry& entry = s_cache.value[((key >> 9) ^ vertexCount) & 0xFF];
  // Different combinations can share a slot, so both parts are compared.
  if (entry.primitive != primitive || entry.vertexCount != vertexCount) {
    entry.indices.clear();
    BuildIndices(entry.indices, primitive, vertexCount);
    entry.primitive = primitive;
    entry.vertexCount = vertexCount;
  }
  return entry.indices;
}

}  // namespace ochre::gx::fifo
