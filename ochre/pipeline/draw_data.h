// One recorded draw of the game, from the decoder to the render pass.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "ochre/core/geometry.h"
#include "ochre/shader/uniform_block.h"

namespace ochre::gx {

struct DrawData {
  u64 pipeline = 0;          // id in the pipeline registry
  u64 fallbackPipeline = 0;  // lit per vertex, for as long as `pipeline` is not ready; 0: none
  gfx::Range vertRange;      // raw vertex bytes
  gfx::Range idxRange;       // 16-bit indices of a triangle list
  UniformBuildResult uniform;
  u32 vertexCount = 0;
  u32 indexCount = 0;
  u32 instanceCount = 1;             // lines and points: one each, drawn as a quad
  bool expanded = false;             // lines and points
  wgpu::BindGroup textureBindGroup;  // null: the shader samples nothing
  s32 dstAlpha = -1;                 // the alpha that is written instead; -1: off
};

// What a render pass has bound; a fresh one for each pass.
struct DrawEncodeState {
  u64 pipeline = ~u64{0};
  wgpu::BindGroup textureBindGroup;
  bool indexBufferBound = false;
};

}  // namespace ochre::gx
