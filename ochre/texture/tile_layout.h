// How texels lie in guest memory: the tiles of each console texture format.
#pragma once

#include <algorithm>
#include <optional>

#include "gx/gx_enums.h"
#include "ochre/texture/copy_formats.h"

namespace ochre::gfx {

struct TileLayout {
  u8 width;  // in texels
  u8 height;
  u8 bytes;
};

constexpr std::optional<TileLayout> tile_layout(TexelPacking packing) {
  switch (packing) {
    case TexelPacking::kNone: return std::nullopt;
    case TexelPacking::kNibble: return TileLayout{8, 8, 32};
    case TexelPacking::kByte:
    case TexelPacking::kNibblePair: return TileLayout{8, 4, 32};
    case TexelPacking::kBytePair:
    case TexelPacking::kColor565:
    case TexelPacking::kColor5A3: return TileLayout{4, 4, 32};
    case TexelPacking::kSplit: return TileLayout{4, 4, 64};
  }
  return std::nullopt;
}

// Nothing for values that are no format of texels in memory.
constexpr std::optional<TileLayout> tile_layout(u32 gxFormat) {
  if (const CopyFormat* copy = copy_format(gxFormat)) return tile_layout(copy->packing);
  switch (gxFormat) {
    case GX_TF_C4:
    case GX_TF_CMPR: return TileLayout{8, 8, 32};
    case GX_TF_C8: return TileLayout{8, 4, 32};
    case GX_TF_C14X2: return TileLayout{4, 4, 32};
    case GX_TF_R8_PC: return TileLayout{1, 1, 1};
    case GX_TF_RGBA8_PC: return TileLayout{1, 1, 4};
    default: return std::nullopt;
  }
}

constexpr bool is_palette_format(u32 gxFormat) {
  return gxFormat == GX_TF_C4 || gxFormat == GX_TF_C8 || gxFormat == GX_TF_C14X2;
}

// Tiles are stored whole, however few of their texels the level has.
constexpr u64 level_bytes(TileLayout tile, u32 width, u32 height) {
  const u64 across = (u64{width} + tile.width - 1) / tile.width;
  const u64 down = (u64{height} + tile.height - 1) / tile.height;
  return across * down * tile.bytes;
}

constexpr u32 mip_size(u32 size, u32 level) { return std::max(size >> level, 1u); }

}  // namespace ochre::gfx
