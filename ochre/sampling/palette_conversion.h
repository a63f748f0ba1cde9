// Expands a texture of palette indices into colours on the GPU.
//
// The game may sample a framebuffer copy as a colour-indexed texture. One full-target triangle
// looks each texel up in a palette row, so the copy never travels back to the processor.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "ochre/texture/texture_ref.h"

namespace ochre::gfx::tex_palette_conv {

enum Variant : u8 {
  kDirect = 0,      // signed-integer texture: the index itself
  kFromFloat8 = 1,  // red channel * 255
  kFromFloat4 = 2,  // red channel * 15
};

struct ConvRequest {
  u8 variant;
  TexturePtr source;   // holds the indices
  TexturePtr target;   // from new_conv_texture
  TexturePtr palette;  // one row of colours
};

void initialize();  // renderer start, with the device
void prepare();     // any thread: compiles what the first use would
void shutdown();
void run(const wgpu::CommandEncoder& encoder, const ConvRequest& request);  // encoding thread

}  // namespace ochre::gfx::tex_palette_conv
