// The player's own pictures in place of the game's textures.
//
// When the option is on, the files below "texture_replacements" in the configuration folder are
// listed once at start; their names say which texture each replaces. The first draw that samples
// such a texture has the file loaded; until it is, the game's own texture shows. With dumps on,
// every texture without a file is written once to "texture_dumps" in the cache folder, under the
// name that its replacement needs.
//
// A palette that a game sets up as an object is part of its textures' names. One that a game brings
// to the console's texture memory by itself isn't: that part of the name is zero, or "$", and such
// textures aren't written. Decoding thread with the GPU mutex.
#pragma once

#include <functional>

#include "ochre/texture/byte_buffer.h"
#include "ochre/texture/palette.h"
#include "ochre/texture/texture_object.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx::texture_replacement {

void initialize();  // renderer start, with the device
void shutdown();

// The replacement when it is there; else what `make` gives, which may give way to it later.
// `texels`: the game's, from the largest level on. `palette`: null without one that counts.
TexturePtr find_or_make(const TextureShape& shape, ArrayRef<u8> texels, const Palette* palette,
                        const std::function<TexturePtr()>& make);

// Shows what has been loaded. Before each draw.
void apply_loaded();

}  // namespace ochre::gfx::texture_replacement
