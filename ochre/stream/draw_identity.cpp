/*
 * Hashes a draw's vertex bytes, array addresses, textures, matrix indices and pipeline id into the
 * values that identify it. identify_draw keeps the parts in separate fields and folds them all
 * into `draw`. The vertex layout and textures come from g_gxState, so both functions must run
 * before a later command changes it. `count` must not be 0, as the vertex size is found by
 * dividing by it.
 */
#include "ochre/stream/draw_identity.h"

#include <algorithm>
#include <array>

#include <xxhash.h>

#include "ochre/state/gx_state.h"
#include "ochre/texture/texture_object.h"

namespace ochre::gx::fifo {
namespace {

u64 Hash(std::span<const u8> bytes, u64 seed) {
  return XXH3_64bits_withSeed(bytes.data(), bytes.size(), seed);
}
// One value after the other.
template <class... T>
u64 Fold(u64 seed, const T&... values) {
  ((seed = XXH3_64bits_withSeed(&values, sizeof(values), seed)), ...);
  // Each hash has seeded the next, so the order of the values matters, and so does the width of
  // their types.
  return seed;
}

// If so, each vertex begins with a byte that selects its matrix; otherwise currentPnMtx holds for
// the whole draw.
bool ChoosesMatrices() { return g_gxState.vtxDesc[GX_VA_PNMTXIDX] == GX_DIRECT; }

u64 MatrixIndexHash(const IdentifiedVertices& vertices) {
  if (!ChoosesMatrices()) return 0;
  std::array<u8, 256> indices;  // hashed in pieces
  const size_t size = vertices.bytes.size() / vertices.count;
  u64 hash = vertices.count;
  for (size_t first = 0; first < vertices.count; first += indices.size()) {
    const size_t count = std::min(vertices.count - first, indices.size());
    // The matrix index is the first byte of a vertex. 600 vertices are gathered in pieces of 256,
    // 256 and 88.
    for (size_t i = 0; i < count; ++i) indices[i] = vertices.bytes[(first + i) * size];
    hash = Hash(std::span(indices).first(count), hash);
  }
  return hash;
}

// Matrix indices say where a vertex stands today, not what it belongs to.
u64 GeometryHash(const IdentifiedVertices& vertices) {
  const size_t size = vertices.bytes.size() / vertices.count;
  // Each matrix index present takes one byte ahead of the position. With two of them in a 14 byte
  // vertex, the last 12 bytes are hashed.
  size_t indices = 0;
  for (u32 attr = GX_VA_PNMTXIDX; attr <= GX_VA_TEX7MTXIDX; ++attr)
    indices += g_gxState.vtxDesc[attr] != GX_NONE;
  u64 hash = size;
  if (indices == 0) {
    hash = Hash(vertices.bytes, hash);
  } else {
    for (size_t at = 0; at < vertices.bytes.size(); at += size)
      hash = Hash(vertices.bytes.subspan(at + indices, size - indices), hash);
  }
  for (u32 attr = GX_VA_POS; attr <= GX_VA_TEX7; ++attr) {
    const GXAttrType type = g_gxState.vtxDesc[attr];
    if (type != GX_INDEX8 && type != GX_INDEX16) continue;
    // The vertex bytes hold mere indices here, so the array's address and stride tell equal
    // indices into different arrays apart. The array's contents stay out: a model animated in
    // place keeps its identity.
    hash = Fold(hash, attr, g_gxState.arrays[attr].data, g_gxState.arrays[attr].stride);
  }
  return hash;
}

// By where the game keeps them: copies of the frame buffer are in another GPU texture each frame.
u64 TextureHash(const ShaderInfo& info) {
  u64 hash = 0;
  for (u32 map = 0; map < kTexMapCount; ++map) {
    // A texture left in a map that the shader does not sample must not change the identity.
    if ((info.texMapsUsed >> map & 1) == 0) continue;
    const GXTexObj_& object = g_gxState.loadedTexObjs[map];
    hash = Fold(hash, map, object.data, gfx::width_of(object), gfx::height_of(object));
  }
  return hash;
}

}  // namespace

FrameInterpolationDrawIdentity identify_draw(const IdentifiedVertices& vertices, u64 pipeline,
                                             const ShaderInfo& info) {
  FrameInterpolationDrawIdentity identity;
  // The count takes bits 0 to 15, the primitive starts at bit 16 and the format at bit 24: 36
  // vertices of primitive 0x90 in format 1 give 0x01900024.
  identity.pipeline =
      Fold(pipeline, u64{vertices.primitive} << 16 | vertices.count | u64{vertices.format} << 24);
  identity.textures = TextureHash(info);
  identity.matrixIndices = MatrixIndexHash(vertices);
  identity.draw =
      Fold(GeometryHash(vertices), identity.pipeline, identity.textures, identity.matrixIndices);
  return identity;
}

u16 pn_mtx_mask(const IdentifiedVertices& vertices) {
  // The limit keeps the bit within the ten matrices, 0 to 9.
  if (!ChoosesMatrices()) return static_cast<u16>(1u << std::min(g_gxState.currentPnMtx, 9u));
  u32 mask = 0;
  const size_t size = vertices.bytes.size() / vertices.count;
  for (size_t at = 0; at < vertices.bytes.size(); at += size) {
    const u32 row = vertices.bytes[at];  // a matrix has three
    // Row 6 sets bit 2 and row 27 bit 9. Rows from 30 on belong to none of the ten matrices and
    // are left out.
    if (row < 30) mask |= 1u << row / 3;
  }
  return static_cast<u16>(mask);
}

}  // namespace ochre::gx::fifo
