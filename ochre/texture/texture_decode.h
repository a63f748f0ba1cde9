// Turns the console's texture data into bytes that the GPU takes: RGBA8 colours, or 16-bit palette
// indices for the colour-indexed formats. Pure; any thread.
//
// Bad data never stops the program: it gives a warning and as many levels as are whole. A format
// that does not exist is fatal.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "gx/gx_enums.h"
#include "ochre/texture/byte_buffer.h"

namespace ochre::gfx {

// Empty (no bytes, format Undefined) when there was nothing to convert.
struct ConvertedTexture {
  wgpu::TextureFormat format = wgpu::TextureFormat::Undefined;
  u32 width = 0;
  u32 height = 0;
  u32 mipCount = 1;  // levels in `data`
  ByteBuffer data;   // all levels back to back, rows without padding
  bool hasArbitraryMips = false;
};

// How many levels a texture may have, down to 1x1.
u32 full_mip_count(u32 width, u32 height);

// Whether data of this format is of no use to the GPU until it was converted.
bool needs_decoding(u32 gxFormat);

// Empty for GX_TF_RGBA8_PC, whose data uploads as it is.
ConvertedTexture convert_texture(u32 gxFormat, u32 width, u32 height, u32 mipCount,
                                 ArrayRef<u8> data);

// A palette as one row of colours. `gxFormat` is that of its entries, from tlut_texture_format.
ConvertedTexture convert_tlut(u32 gxFormat, u32 entryCount, ArrayRef<u8> data);
u32 tlut_texture_format(GXTlutFmt format);

// A colour-indexed texture with its colours filled in; indices beyond the palette are transparent.
ConvertedTexture convert_texture_palette(u32 gxFormat, u32 width, u32 height, u32 mipCount,
                                         ArrayRef<u8> data, GXTlutFmt tlutFormat, u16 entryCount,
                                         ArrayRef<u8> palette);

}  // namespace ochre::gfx
