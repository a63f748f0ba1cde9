// Draws ImGui's triangles with WebGPU.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <memory>
#include <vector>

#include "ochre/core/geometry.h"
#include "ochre/overlay/frame_triangles.h"

namespace ochre::imgui {

// Its address is its id in ImGui. Becomes a texture when it is first painted: the main thread would
// be heard to wait for a driver without a graphics card.
struct PaintedTexture : std::enable_shared_from_this<PaintedTexture> {
  PaintedTexture(u32 width, u32 height, const u8* rgba)
      : width(width), height(height), pixels(rgba, rgba + size_t{4} * width * height) {}

  u32 width, height;
  // Encoding thread.
  std::vector<u8> pixels;  // until it is a texture
  wgpu::BindGroup group;
};

class WebGpuPainter {
 public:
  WebGpuPainter();
  ~WebGpuPainter();

  // Encoding thread. The target's size in pixels.
  void Paint(const FrameDrawData& data, const wgpu::RenderPassEncoder& pass, gfx::Size target);

 private:
  struct Objects;
  std::unique_ptr<Objects> objects_;
};

}  // namespace ochre::imgui
