// Makes GPU textures of game imagery and fills them. The thread that executes graphics commands.
#pragma once

#include <string_view>

#include "ochre/texture/byte_buffer.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx {

struct TextureFormatInfo {
  u8 blockWidth;
  u8 blockHeight;
  u8 bytesPerBlock;
  bool compressed;
};
TextureFormatInfo format_info(wgpu::TextureFormat format);  // fatal for formats we never create
u64 calc_texture_size(wgpu::TextureFormat format, u32 width, u32 height, u32 mipCount);

// Holds data of that GX format on the GPU: indices stay 16-bit numbers, all else is RGBA8.
wgpu::TextureFormat host_format(u32 gxFormat);

// Empty, to be sampled after write_texture or a GPU pass filled it.
TexturePtr new_dynamic_texture_2d(u32 width, u32 height, u32 mipCount, u32 gxFormat,
                                  std::string_view label,
                                  wgpu::TextureUsage extraUsage = wgpu::TextureUsage::None);
// The same for pictures that are already in a format of the GPU's.
TexturePtr new_host_texture_2d(u32 width, u32 height, u32 mipCount, wgpu::TextureFormat format,
                               std::string_view label);
// Filled with game data. With `isPalette`, `width` counts the entries and `gxFormat` is theirs.
TexturePtr new_static_texture_2d(u32 width, u32 height, u32 mipCount, u32 gxFormat,
                                 ArrayRef<u8> data, bool isPalette, std::string_view label);
// Fills all levels. An upload overtakes draws that are recorded but not encoded yet.
void write_texture(TextureRef& texture, ArrayRef<u8> data);

// Target of framebuffer copies, in the framebuffer's own format.
TexturePtr new_render_texture(u32 width, u32 height, u32 gxFormat, std::string_view label);
// Target of conversion passes.
TexturePtr new_conv_texture(u32 width, u32 height, u32 gxFormat, std::string_view label);

}  // namespace ochre::gfx
