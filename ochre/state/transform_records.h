// Records of the transform unit: matrices, lights, colour channels, texture-coordinate generators.
//
// ColorChannelConfig and TcgConfig are copied byte by byte into the pipeline key (see
// tev_records.h for what that asks of them).
#pragma once

#include <array>
#include <type_traits>

#include "gx/gx_enums.h"

namespace ochre::gx {

using Vec4 = std::array<f32, 4>;
using Matrix3x4 = std::array<Vec4, 3>;  // rows
using Matrix4x4 = std::array<Vec4, 4>;  // rows

inline constexpr f32 kByteToFloat = 1.0f / 255.0f;  // of a colour's components

struct PnMtx {
  Matrix3x4 pos{};
  Matrix3x4 nrm{};  // 3 x 3; the last column is unused
};

struct ColorChannelConfig {
  u32 matSrc = GX_SRC_REG;
  u32 ambSrc = GX_SRC_REG;
  u32 diffFn = GX_DF_NONE;
  u32 attnFn = GX_AF_NONE;
  bool lightingEnabled = false;
  u8 padding[3] = {};
};
static_assert(sizeof(ColorChannelConfig) == 20);
static_assert(std::has_unique_object_representations_v<ColorChannelConfig>);

struct ColorChannelState {
  Vec4 matColor{};
  Vec4 ambColor{};
  u64 lightMask = 0;  // bits 0-7: lights that shine on this channel
};

// Only x, y and z count, except in `color`.
struct Light {
  Vec4 pos{};
  Vec4 dir{};
  Vec4 color{};
  Vec4 cosAtt{};
  Vec4 distAtt{};
};
static_assert(sizeof(Light) == 80);

struct TcgConfig {
  u32 type = GX_TG_MTX2x4;
  u32 src = GX_TG_TEX0;
  u32 mtx = GX_IDENTITY;
  u32 postMtx = GX_PTIDENTITY;
  bool normalize = false;
  bool inputAB11 = false;  // the source's third component is read as 1
  u8 padding[2] = {};
};
static_assert(sizeof(TcgConfig) == 20 && std::has_unique_object_representations_v<TcgConfig>);

struct TexCoordScale {
  u16 sizeS = 0;  // texture width - 1
  u16 sizeT = 0;
  u8 biasS = 0;
  u8 biasT = 0;
  u8 lineOffset = 0;
  u8 pointOffset = 0;
};

// Two rows of three: how an indirect texel moves the texture coordinate.
struct IndTexMtx {
  std::array<std::array<f32, 3>, 2> mtx{};
  s8 scaleExp = 0;   // the matrix is multiplied by 2 to this power
  u8 scaleBits = 0;  // the same as collected from the three column registers
};

struct FogState {
  u32 type = 0;   // GXFogType
  u32 aBits = 0;  // of a float, before it is scaled by the shift
  u32 bMagnitude = 1;
  u32 bShift = 1;
  f32 c = 0;
  Vec4 color{};
};

}  // namespace ochre::gx
