// What ImGui drew in one frame, copied: its own lists are reused for the next one.
#pragma once

#include <imgui.h>

#include <memory>
#include <vector>

#include "platform/types.h"

namespace ochre::imgui {

struct PaintedTexture;

struct DrawCall {
  ImVec4 clip;  // left, top, right, bottom in points
  std::shared_ptr<PaintedTexture> texture;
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
