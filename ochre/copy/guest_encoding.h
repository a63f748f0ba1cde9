// Packs an image into the bytes that the console's framebuffer copy writes to guest memory: tiled,
// in one of its copy formats. The inverse of texture_decode.h. Pure; any thread.
#pragma once

#include "gx/gx_enums.h"

namespace ochre::gfx::efb_ram {

enum class HostPixelOrder : u8 { RGBA = 0, BGRA = 1 };

bool supports_format(GXTexFmt format);

// 0 for an empty copy or an unsupported format.
u64 encoded_size(GXTexFmt format, u32 width, u32 height);

// Writes `width` x `height` texels, taken from the nearest of the source's. False, without a byte
// written, when an argument makes that impossible.
bool encode(u8* destination, u64 destinationSize, GXTexFmt format, u32 width, u32 height,
            const u8* source, u32 sourceWidth, u32 sourceHeight, u32 sourcePitch,
            HostPixelOrder order);

}  // namespace ochre::gfx::efb_ram
