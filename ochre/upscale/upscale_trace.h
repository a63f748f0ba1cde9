// For those who look for wrong colours in enlarged textures: magenta stands for a failure in many
// games, and OXBARROW_TEXTURE_UPSCALE_TRACE tells how much of it a texture had before and after.
// OXBARROW_TEXTURE_UPSCALE_DUMP names a folder that then gets pictures of both. Upscale worker.
#pragma once

#include "ochre/texture/byte_buffer.h"

namespace ochre::gfx::texture_upscale {

struct Job;

void trace_magenta(const Job& job, ArrayRef<u8> source, ArrayRef<u8> enlarged);

}  // namespace ochre::gfx::texture_upscale
