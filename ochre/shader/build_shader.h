// Generates the shader of a draw: no decision about the game's state is left to the GPU, every key
// becomes straight-line WGSL.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <string>

#include "ochre/state/pipeline_config.h"

namespace ochre::gx {

// Pure; any thread. What the generator cannot express is fatal.
std::string build_shader_text(const ShaderConfig& config);

// The same as a module with the entry points vs_main and fs_main.
wgpu::ShaderModule build_shader(const ShaderConfig& config);

u64 shader_hash(const ShaderConfig& config);

}  // namespace ochre::gx
