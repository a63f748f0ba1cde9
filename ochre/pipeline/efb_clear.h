// Clears parts of the EFB inside a pass, honouring the console's colour, alpha and depth update
// masks and a rectangle: load operations can do neither.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "ochre/core/geometry.h"

namespace ochre::gfx::clear {

inline constexpr u32 kConfigVersion = 3;

// Hashed and stored byte for byte by the pipeline registry.
struct PipelineConfig {
  u32 version = kConfigVersion;
  u32 msaaSamples = 1;
  bool colorUpdate = false;
  bool alphaUpdate = false;
  bool depthUpdate = false;
  u8 reserved = 0;
};
static_assert(sizeof(PipelineConfig) == 12);

struct DrawData {
  u64 pipeline = 0;
  Range uniformRange;  // size 0: not pushed yet
  wgpu::Color clearColor;
  f32 clearDepth = 0;
  bool useClipRect = false;
  ClipRect clipRect;
};

wgpu::RenderPipeline create_pipeline(const PipelineConfig& config);  // any thread

// Encoding thread. `bound` is the id of the pipeline bound in the pass.
void render(const DrawData& draw, const wgpu::RenderPassEncoder& pass, Size target, u64& bound);

}  // namespace ochre::gfx::clear
