// What ImGui drew in one frame, copied: its own lists are reused for the next one.
#pragma once

#include <imgui.h>
#include <webgpu/webgpu_cpp.h>

#include <vector>

#include "platform/types.h"

namespace ochre::imgui {

struct DrawCall {
  ImVec4 clip;  // left, top, right, bottom in points
  wgpu::TextureView texture;
  u32 indexCount;
  u32 firstIndex;
  s32 baseVertex;
};

struct FrameDrawData {
  ImVec2 origin;
  ImVec2 size;  // in points
  std::vector<ImDrawVert> vertices;
  std::vector<ImDrawIdx> indices;
  std::vector<DrawCall> calls;
};

}  // namespace ochre::imgui
