// A texture as a draw samples it: the GPU texture and the game's object with its sampling modes.
#pragma once

#include "gx/gx_objects.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx {

struct TextureBind {
  TexturePtr texture;  // null: this map has none
  GXTexObj_ texObj{};

  // The sampler that the game's modes, the texture's mip levels and the player's anisotropy ask for.
  wgpu::SamplerDescriptor get_descriptor() const;
};

}  // namespace ochre::gfx
