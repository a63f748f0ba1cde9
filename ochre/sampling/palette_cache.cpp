/*
 * Gives a draw the coloured version of a framebuffer copy that it reads as palette indices, and
 * converts again only when something changed. A palette is identified by a digest of its entries
 * and format. Convert finds the target by copy texture, digest and index width, compares the
 * copy's version, and queues a GPU pass if the picture is new. The palette row for that pass comes
 * from a second map, and both maps are trimmed by the frame of last use.
 */
#include "ochre/sampling/palette_cache.h"

#include <xxhash.h>

#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/sampling/palette_conversion.h"
#include "ochre/texture/pass_preparation.h"
#include "ochre/texture/texture_decode.h"
#include "ochre/texture/texture_factory.h"

namespace ochre::gfx {
namespace {

constexpr Module Log{"ochre::gx"};

// Beyond this many conversions, those unused for a while are dropped.
constexpr size_t kKeptConversions = 32;
constexpr u32 kIdleFrames = 60;

}  // namespace

Palette palette_of(const gx::TlutSlot& slot) {
  // An entry takes two bytes, so 256 entries make 512 bytes. The format seeds the digest below, so
  // equal bytes in two formats count as two palettes.
  const ArrayRef<u8> entries(static_cast<const u8*>(slot.data), size_t{slot.count} * 2);
  return {entries, slot.format,
          XXH3_64bits_withSeed(entries.data(), entries.size(), slot.format + 1),
          (slot.flags & kTexObjRawBinding) == 0};
}

TexturePtr PaletteCache::Convert(const gx::CopyTextureRef& copy, u32 gxFormat,
                                 const Palette& palette) {
  // Has to come before the lookup, since it may erase the very entry that the reference below
  // would point to.
  if (conversions_.size() >= kKeptConversions) DropUnused();
  const bool fourBits = gxFormat == GX_TF_C4;
  Conversion& conversion = conversions_[{copy.texture.get(), palette.digest, fourBits}];
  conversion.lastUse = current_frame();
  // A later texture may stand at the address of one that is gone.
  const bool sameCopy = conversion.copy.lock() == copy.texture;
  if (sameCopy && conversion.version == copy.version) return conversion.target;

  // A frame that is not encoded yet may still sample the old colours, but it converts them itself
  // first: passes run in the order in which they were recorded.
  if (!sameCopy) {
    conversion.target = new_conv_texture(copy.texture->width, copy.texture->height, GX_TF_RGBA8,
                                         "GX Dynamic Palette Texture");
    conversion.copy = copy.texture;
  }
  const tex_palette_conv::ConvRequest request{
      .variant = fourBits ? tex_palette_conv::kFromFloat4 : tex_palette_conv::kFromFloat8,
      .source = copy.texture,
      .target = conversion.target,
      .palette = PaletteTextureFor(palette)};
  // The request is captured by value: its shared pointers keep source, target and palette alive
  // until the pass is encoded, even if the cache drops its entries before.
  if (!queue_pass_preparation([request](const wgpu::CommandEncoder& encoder) {
        tex_palette_conv::run(encoder, request);
      })) {
    Log.report(OCHRE_LOG_WARNING, "Dropping palette conversion without an active render pass");
    // Marks the target as not converted, so that the next call tries again instead of returning
    // early.
    conversion.version = 0;
    return conversion.target;
  }
  conversion.version = copy.version;
  return conversion.target;
}

// The reference leads into the map and lasts until the entry is erased. The texture is one row
// with a texel per entry: 512 bytes become 256x1.
const TexturePtr& PaletteCache::PaletteTextureFor(const Palette& palette) {
  PaletteTexture& entry = palettes_[palette.digest];
  entry.lastUse = current_frame();
  if (entry.texture == nullptr) {
    entry.texture =
        new_static_texture_2d(static_cast<u32>(palette.entries.size() / 2), 1, 1,
                              tlut_texture_format(static_cast<GXTlutFmt>(palette.format)),
                              palette.entries, true, "Loaded TLUT");
  }
  return entry.texture;
}

void PaletteCache::DropUnused() {
  const u32 now = current_frame();
  const auto idle = [now](const auto& item) { return now - item.second.lastUse > kIdleFrames; };
  // The key holds only the bare address of the copy's texture, so an entry whose copy is gone is
  // dropped at any age. Palettes depend on no copy and go by age alone.
  std::erase_if(conversions_,
                [&](const auto& item) { return item.second.copy.expired() || idle(item); });
  std::erase_if(palettes_, idle);
}

void PaletteCache::Clear() {
  conversions_.clear();
  palettes_.clear();
}

}  // namespace ochre::gfx
