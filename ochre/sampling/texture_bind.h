// The textures that the current draw samples. Decoding thread, with the GPU mutex.
#pragma once

#include <array>

#include "ochre/state/gx_state.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx {

// A texture as a draw samples it.
struct TextureBind {
  TexturePtr texture;  // null: this map has none
  GXTexObj_ texObj{};  // where it came from; its mode words decide how it is sampled

  // The sampler that the game's modes, the texture's mip levels and the player's anisotropy ask
  // for.
  wgpu::SamplerDescriptor get_descriptor() const;
};

// By texture map. resolve_sampled_textures (texture_resolve.h) fills the ones that a draw needs.
extern std::array<TextureBind, gx::kTexMapCount>& g_boundTextures;

}  // namespace ochre::gfx
