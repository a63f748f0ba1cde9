// Plain sizes and ranges that the whole renderer passes around.
#pragma once

#include "platform/types.h"

namespace ochre::gfx {

// Bytes in one of the staging buffers of the current batch.
struct Range {
  u32 offset = 0;
  u32 size = 0;
  bool operator==(const Range&) const = default;
};

struct ClipRect {
  s32 x = 0;
  s32 y = 0;
  s32 width = 0;
  s32 height = 0;
  bool operator==(const ClipRect&) const = default;
};

struct Size {
  u32 width = 0;
  u32 height = 0;
  bool operator==(const Size&) const = default;
};

}  // namespace ochre::gfx

namespace ochre::webgpu {

struct Viewport {
  f32 left = 0;
  f32 top = 0;
  f32 width = 0;
  f32 height = 0;
  f32 znear = 0;
  f32 zfar = 1;
  bool operator==(const Viewport&) const = default;
};

}  // namespace ochre::webgpu
