// Fills the uniform block of one draw from the live graphics state.
#pragma once

#include <array>
#include <optional>

#include "ochre/core/geometry.h"
#include "ochre/interpolation/frame_interpolation.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx {

struct Light;

// Where the attribute arrays of a draw lie in the storage buffer, from GX_VA_POS to GX_VA_TEX7.
struct BindGroupRanges {
  std::array<gfx::Range, 12> arrayRanges{};
};

struct UniformBuildResult {
  gfx::Range range;  // in the uniform buffer of the batch
  // The same block for extra images between two frames; size 0: the image uses `range`.
  std::array<gfx::Range, 3> interpolated{};
};

// A draw that frame interpolation is to find again.
struct InterpolatedDraw {
  FrameInterpolationDrawIdentity identity;
  u16 matrixMask = 0;
};

// Writes straight into the staging buffer and clears the state's dirty flag. Decoding thread, with
// the GPU mutex; the caller has made sure of the space.
UniformBuildResult build_uniform(const ShaderInfo& info, u32 vertexOffset,
                                 const BindGroupRanges& ranges,
                                 const std::optional<InterpolatedDraw>& interpolated);

// A light as shaders can take it: no division by a zero attenuation, a direction of length 1 or 0.
Light prepare_shader_light(Light light);

// Textures whose mip levels are images of their own choose them as at the game's resolution.
extern bool enableLodBias;

}  // namespace ochre::gx
