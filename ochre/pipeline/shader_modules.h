// Shares one shader module among all pipelines with the same shader key.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "ochre/state/pipeline_config.h"

namespace ochre::gx {

struct SharedModule {
  wgpu::ShaderModule module;
  bool created;  // by this call
};

// Any thread. Whoever asks for a module that is being built waits for it.
SharedModule find_shader_module(const ShaderConfig& config);

}  // namespace ochre::gx
