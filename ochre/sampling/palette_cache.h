// Colour pictures of framebuffer copies that a draw samples as palette indices.
//
// The copy stays on the GPU; a pass before the draw's own looks its texels up. Palettes are told
// apart by their contents, since the game reuses the same memory for different ones. Decoding
// thread.
#pragma once

#include <map>
#include <tuple>

#include "ochre/sampling/copy_texture_cache.h"
#include "ochre/state/texture_records.h"
#include "ochre/texture/palette.h"

namespace ochre::gfx {

Palette palette_of(const gx::TlutSlot& slot);

class PaletteCache {
 public:
  // The copy in the palette's colours. `gxFormat`: how the texture object reads the copy. Null when
  // the conversion cannot be recorded.
  TexturePtr Convert(const gx::CopyTextureRef& copy, u32 gxFormat, const Palette& palette);
  void Clear();

 private:
  struct PaletteTexture {
    TexturePtr texture;
    u32 lastUse = 0;  // frame
  };
  struct Conversion {
    std::weak_ptr<TextureRef> copy;  // weak, so that the copy's texture can return to its pool
    TexturePtr target;
    u64 version = 0;  // of the copy when it was converted; 0: not yet
    u32 lastUse = 0;
  };
  // The copy's texture, the palette's digest, whether indices have four bits.
  using ConversionKey = std::tuple<const TextureRef*, u64, bool>;

  const TexturePtr& PaletteTextureFor(const Palette& palette);
  void DropUnused();

  std::map<u64, PaletteTexture> palettes_;  // by digest
  std::map<ConversionKey, Conversion> conversions_;
};

}  // namespace ochre::gfx
