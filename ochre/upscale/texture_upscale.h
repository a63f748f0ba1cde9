// Makes the game's textures two or four times as large, without holding the game up.
//
// A texture appears as the game has it. A thread of low priority enlarges it meanwhile, and some
// frames later the larger image takes the other's place within the same TextureRef. Images are
// known by their contents, so the same one loaded again, wherever, is large at once. Memory that
// the game rewrites all the time is left alone.
//
// Decoding thread with the GPU mutex, unless a line says otherwise.
#pragma once

#include <functional>

#include "ochre.h"
#include "ochre/texture/byte_buffer.h"
#include "ochre/texture/texture_object.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx::texture_upscale {

// ---- Any thread

struct Config {
  u32 factor;  // 1: off
  u32 maxSourceSize;
  f32 sharpen;
};
// Corrects what is out of range. Counts for textures that are made from then on.
void set_config(u32 factor, u32 maxSourceSize, f32 sharpen);
Config config();
OchreTextureUpscaleStats stats();

// ----

// A texture of the game that is about to be made.
struct Source {
  const void* address = nullptr;
  TextureShape shape;  // format RGBA8_PC: the colours of a colour-indexed texture
  u32 wrapModes = 0;   // mode0 of the texture object
  ArrayRef<u8> data;
};
// The enlarged texture when it is known; else what `make` gives, which may grow later.
TexturePtr find_or_make(const Source& source, const std::function<TexturePtr()>& make);

// Puts finished images into their textures. Before each draw.
void apply_completed();

void shutdown();  // renderer end

}  // namespace ochre::gfx::texture_upscale
