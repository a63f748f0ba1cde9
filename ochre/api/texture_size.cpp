/*
 * Adds up the bytes of a texture's levels, from the full size down to maxLod or the first 1x1
 * level.
 */
#include <algorithm>

#include "gx/gx_texture.h"
#include "ochre/texture/tile_layout.h"

u32 GXGetTexBufferSize(u16 width, u16 height, u32 format, bool mipmap, u8 maxLod) {
  using namespace ochre::gfx;
  // A format without a known layout is counted as single-texel tiles.
  const TileLayout tile = tile_layout(format).value_or(TileLayout{1, 1, 32});
  u64 bytes = 0;
  for (u32 level = 0; level <= (mipmap ? maxLod : 0u); ++level) {
    const u32 levelWidth = mip_size(width, level);
    const u32 levelHeight = mip_size(height, level);
    bytes += level_bytes(tile, levelWidth, levelHeight);
    if (levelWidth == 1 && levelHeight == 1) break;
  }
  // The 64-bit sum is capped here instead of wrapping round.
  return u32(std::min<u64>(bytes, UINT32_MAX));
}
