// The fixed-function half of a pipeline key in WebGPU's terms.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "ochre/state/pipeline_config.h"

namespace ochre::gx {

wgpu::CompareFunction ToDepthCompare(const PipelineConfig& config);
wgpu::CullMode ToCullMode(u32 cullMode);
// A constant alpha is stored while the colours blend with the computed one, and the GPU can do
// both. Else the constant only scales the computed alpha.
bool NeedsSecondColor(const PipelineConfig& config);
// Colour and alpha. An invalid mode or factor is fatal.
wgpu::BlendState ToBlendState(const PipelineConfig& config);

}  // namespace ochre::gx
