// What a texture object says about its texels. Objects bound from registers carry their size and
// format in `image0` only.
#pragma once

#include <algorithm>
#include <optional>

#include "gx/gx_objects.h"
#include "ochre/texture/tile_layout.h"

namespace ochre::gfx {

struct TextureShape {
  u32 width = 0;
  u32 height = 0;
  u32 format = 0;  // GXTexFmt
  u32 mipCount = 1;

  bool operator==(const TextureShape&) const = default;
};

constexpr u32 width_of(const GXTexObj_& object) {
  return object.width != 0 ? object.width : (object.image0 & 0x3FF) + 1;
}
constexpr u32 height_of(const GXTexObj_& object) {
  return object.height != 0 ? object.height : (object.image0 >> 10 & 0x3FF) + 1;
}
constexpr u32 format_of(const GXTexObj_& object) {
  return object.format != kFormatFromImage0 ? object.format : object.image0 >> 20 & 0xF;
}

constexpr TextureShape shape_of(const GXTexObj_& object) {
  TextureShape shape{width_of(object), height_of(object), format_of(object)};
  if (object.flags & kTexObjMipmapped) {
    const u32 largestLevel = object.mode1 >> 8 & 0xFF;  // in sixteenths
    const u32 fullChain = 32 - static_cast<u32>(__builtin_clz(std::max(shape.width, shape.height)));
    shape.mipCount = std::min(fullChain, largestLevel / 16 + 1);
  }
  return shape;
}

// Bytes in guest memory; 0 for formats without texels there.
constexpr u64 source_bytes(const TextureShape& shape) {
  const std::optional<TileLayout> tile = tile_layout(shape.format);
  u64 size = 0;
  for (u32 level = 0; tile && level < shape.mipCount; ++level) {
    size += level_bytes(*tile, mip_size(shape.width, level), mip_size(shape.height, level));
  }
  return size;
}

}  // namespace ochre::gfx
