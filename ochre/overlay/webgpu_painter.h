// Draws ImGui's triangles with WebGPU.
#pragma once

#include <memory>

#include "ochre/core/geometry.h"
#include "ochre/overlay/frame_triangles.h"

namespace ochre::imgui {

class WebGpuPainter {
 public:
  WebGpuPainter();
  ~WebGpuPainter();

  // Main thread. The view is the texture's id in ImGui.
  wgpu::TextureView CreateTexture(u32 width, u32 height, const u8* pixels);
  // Encoding thread. The target's size in pixels.
  void Paint(const FrameDrawData& data, const wgpu::RenderPassEncoder& pass, gfx::Size target);

 private:
  struct Objects;
  std::unique_ptr<Objects> objects_;
};

}  // namespace ochre::imgui
