// The objects behind group 2 of the game's shaders: eight textures, each with its sampler.
#pragma once

#include <webgpu/webgpu_cpp.h>

namespace ochre::gx {

void CreateTextureGroupObjects();
void DestroyTextureGroupObjects();
const wgpu::BindGroupLayout& TextureGroupLayout();  // binding 2m: texture of map m, 2m + 1: sampler

}  // namespace ochre::gx
