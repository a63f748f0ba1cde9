// Gives every texture map that a draw samples its GPU texture.
//
// The picture may be a framebuffer copy, or guest memory that has to be decoded. Guest memory can
// change at any time, so every draw proves again that a known texture still shows it: by the
// memory's write generation, else by its bytes. Decoding thread, with the GPU mutex.
#pragma once

#include "ochre/state/shader_info.h"

namespace ochre::gx {

// Writes g_boundTextures of the maps that `info` names.
void resolve_sampled_textures(const ShaderInfo& info);

// The game rewrote textures in guest memory: the next draw must look again. Called often, and free
// of cost when no draw has sampled since.
void invalidate_static_texture_cache();

// Renderer end.
void clear_texture_caches();

}  // namespace ochre::gx
