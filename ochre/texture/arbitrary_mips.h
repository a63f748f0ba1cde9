// Tells ordinary mipmaps from chains whose lower levels are images of their own (the game fades
// textures by distance that way). The sampler must blend between the latter.
#pragma once

#include "ochre/texture/byte_buffer.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx {

// `data`: all levels as RGBA8, back to back. Any thread.
bool arb_mip_check(u32 width, u32 height, u32 mipCount, ArrayRef<u8> data);

// For textures that the GPU decodes: checks a copy of the CMPR data on a thread of low priority and
// sets the texture's flag later, if it still exists.
void schedule_arbitrary_mip_check(const TexturePtr& texture, ArrayRef<u8> data);

}  // namespace ochre::gfx
