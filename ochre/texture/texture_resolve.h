// Gives every texture map that a draw samples its GPU texture.
//
// The picture may be a framebuffer copy, or guest memory that has to be decoded. Guest memory can
// change at any time, so the common case (nothing changed) is proven as cheaply as possible before
// anything is compared or decoded. Decoding thread, with the GPU mutex.
#pragma once

#include "ochre/shader/shader_info.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gx {

// Writes g_gxState.textures of the maps in `info`.
void resolve_sampled_textures(const ShaderInfo& info);

// The game said that textures in guest memory changed. Called often: nothing is dropped, everything
// is proven again when it is next used.
void invalidate_static_texture_cache();

// The palettes converted for a framebuffer copy's texture are of no use any more.
void forget_converted_palettes(const gfx::TextureRef* copy);  // null: all

}  // namespace ochre::gx
