// The key of a render pipeline and of the shader in it.
//
// Keys are compared, hashed and stored on disk as raw bytes: the layout is frozen (raise
// kPipelineConfigVersion when it must change) and every byte is a member. Always fill a freshly
// constructed key.
#pragma once

#include <array>
#include <cstring>
#include <type_traits>

#include "ochre/state/tev_records.h"
#include "ochre/state/transform_records.h"

namespace ochre::gx {

inline constexpr u32 kPipelineConfigVersion = 22;

// In TevStage::kcSel and kaSel of a key: the constant comes from the uniform block, so draws that
// differ only in it share a pipeline. No register value means this.
inline constexpr u32 kKonstFromUniform = 8;

// One vertex attribute. The defaults are those of an absent one.
struct AttrConfig {
  u8 type = GX_NONE;   // GXAttrType
  u8 cnt = 0xFF;       // components
  u8 compType = 0xFF;  // GXCompType
  u8 offset = 0;       // in the vertex
  u8 stride = 0;       // of the array, for indexed attributes
  u8 frac = 0;
  u8 littleEndian = 1;
  u8 indexCount = 0;  // 3 for a normal with three indices

  bool operator==(const AttrConfig&) const = default;
};
static_assert(sizeof(AttrConfig) == 8);

// ShaderConfig::flags
inline constexpr u8 kShaderPrimitiveMask = 3;  // 0 triangles, 1 lines, 2 line strip, 3 points
inline constexpr u8 kShaderDualTex = 1 << 2;
inline constexpr u8 kShaderFogRange = 1 << 3;
inline constexpr u8 kShaderPixelLighting = 1 << 4;
// Never in a stored key: the computed alpha goes to the blend factors alone, as a second colour.
inline constexpr u8 kShaderSecondColor = 1 << 5;

struct ShaderConfig {
  u8 fogType = 0;
  u8 vtxSize = 0;
  u8 flags = 0;
  u8 numTexGens = 0;
  u32 zTex = 0;  // bias in bits 0-23, format 24-25, operation 26-27
  std::array<AttrConfig, 26> attrs{};
  std::array<TevSwap, 4> tevSwapTable{};
  std::array<TevStage, 16> tevStages{};
  u32 numTevStages = 0;
  std::array<ColorChannelConfig, 4> colorChannels{};
  std::array<TcgConfig, 8> tcgs{};
  AlphaCompare alphaCompare;
  std::array<IndStage, 4> indStages{};
  u32 numIndStages = 0;
  s32 dstAlpha = -1;  // 0: the shader writes the destination alpha

  ShaderConfig();
  bool operator==(const ShaderConfig& other) const {
    return std::memcmp(this, &other, sizeof(*this)) == 0;
  }
};
static_assert(sizeof(ShaderConfig) == 2728 &&
              std::has_unique_object_representations_v<ShaderConfig>);
static_assert(offsetof(ShaderConfig, attrs) == 8 && offsetof(ShaderConfig, tevSwapTable) == 216);
static_assert(offsetof(ShaderConfig, tevStages) == 280 &&
              offsetof(ShaderConfig, numTevStages) == 2392);
static_assert(offsetof(ShaderConfig, tcgs) == 2476 && offsetof(ShaderConfig, alphaCompare) == 2636);
static_assert(offsetof(ShaderConfig, indStages) == 2656 &&
              offsetof(ShaderConfig, dstAlpha) == 2724);

struct PipelineConfig {
  u32 version = kPipelineConfigVersion;
  u32 msaaSamples = 1;
  ShaderConfig shaderConfig;
  u32 depthFunc = 0;
  u32 cullMode = 0;
  u32 blendMode = 0;
  u32 blendFacSrc = 0;
  u32 blendFacDst = 0;
  u32 blendOp = 0;
  u32 pixelFormat = 0;
  s32 dstAlpha = -1;  // -1: off; the value itself travels with the draw
  bool depthCompare = false;
  bool depthUpdate = false;
  bool alphaUpdate = false;
  bool colorUpdate = false;

  bool operator==(const PipelineConfig& other) const {
    return std::memcmp(this, &other, sizeof(*this)) == 0;
  }
};
static_assert(sizeof(PipelineConfig) == 2772 &&
              std::has_unique_object_representations_v<PipelineConfig>);
static_assert(offsetof(PipelineConfig, depthFunc) == 2736 &&
              offsetof(PipelineConfig, dstAlpha) == 2764);

// An option of the host: lit colours are computed per pixel. Read when a key is built.
extern bool g_perPixelLighting;
// What the GPU can do: blend with two colours of one shader. Set with the device.
extern bool g_blendsTwoColors;

// Fills a fresh key from g_gxState (decoding thread). Every value in it is one the shader
// generator can express, except what the registers themselves cannot: that is fatal.
void populate_pipeline_config(PipelineConfig& config, GXPrimitive primitive, GXVtxFmt format);

// Whether a key read back from disk can be built. Any thread.
bool valid_pipeline_config(const PipelineConfig& config);

}  // namespace ochre::gx
