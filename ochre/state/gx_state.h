// The renderer's shadow of the whole graphics pipeline state.
//
// There is one instance. The stream decoder writes it from register loads; every draw reads it.
// No lock of its own: it belongs to the thread that decodes, under renderer_gpu_mutex. Whoever
// writes it directly drains the stream first.
//
// Two marks tell draws what changed. `stateDirty`: anything that can change a draw (blocks
// merging). `stateEpoch`: the pipeline or the layout of the uniform block may differ (ends pipeline
// memos).
#pragma once

#include <array>
#include <bitset>

#include "gx/gx_objects.h"
#include "ochre/core/geometry.h"
#include "ochre/state/tev_records.h"
#include "ochre/state/texture_records.h"
#include "ochre/state/transform_records.h"
#include "ochre/state/vertex_records.h"

namespace ochre::gx {

inline constexpr u32 kMaxTexGens = 8;
inline constexpr u32 kMaxIndStages = 4;
inline constexpr u32 kMaxTevStages = 16;
inline constexpr u32 kTexMapCount = 8;
inline constexpr u32 kTlutCount = 20;
inline constexpr u32 kAttrCount = GX_VA_MAX_ATTR;

// OchreSetViewportPolicy: game space is render space, nothing is scaled.
inline constexpr u32 kViewportPassThrough = 2;

// Framebuffer copies: vertical filter and sample position without any effect.
inline constexpr std::array<u8, 7> kNeutralCopyFilter{0, 0, 21, 22, 21, 0, 0};
inline constexpr u8 kNeutralCopySample = 6;

// The next value of a counter that never gives the same value twice (decoding thread).
u32 next_gx_state_epoch();

struct GXState {
  GXState();

  // ---- Transform and lighting (XF) ----
  std::array<PnMtx, 10> pnMtx{};
  u32 currentPnMtx = 0;
  Matrix4x4 proj{};  // built from projParams
  u32 projType = GX_PERSPECTIVE;
  std::array<f32, 6> projParams{};
  std::array<f32, 6> xfViewport{320, -240, 16777215, 660, 580, 16777215};
  std::array<Matrix3x4, 10> texMtxs{};
  std::array<Matrix3x4, 20> ptTexMtxs{};
  std::array<TcgConfig, kMaxTexGens> tcgs{};
  // Order: COLOR0, COLOR1, ALPHA0, ALPHA1.
  std::array<ColorChannelConfig, 4> colorChannelConfig{};
  std::array<ColorChannelState, 4> colorChannelState{};
  std::array<Light, 8> lights{};
  u32 lightsEpoch = 0;  // changes with `lights`
  u32 dualTexReg = 0;   // bit 0: post-transform matrices are on

  // ---- Rasteriser ----
  u32 cullMode = GX_CULL_BACK;
  u32 lineSize = 0;  // width in bits 0-7, point size in bits 8-15, both * 6
  u32 lineTexOffset = 0;
  u32 pointTexOffset = 0;
  bool lineHalfAspect = false;
  std::array<TexCoordScale, kMaxTexGens> texCoordScales{};

  // The counts are stored as the registers give them and may exceed the records: clamp when
  // copying.
  u8 numChans = 0;  // for traces: shaders know by their stages which ones they need
  u8 numIndStages = 0;
  u8 numTevStages = 0;
  u8 numTexGens = 0;

  // ---- Colour combiner ----
  std::array<TevStage, kMaxTevStages> tevStages{};
  std::array<TevSwap, 4> tevSwapTable{{{0, 1, 2, 3}, {0, 0, 0, 3}, {1, 1, 1, 3}, {2, 2, 2, 3}}};
  std::array<Vec4, 4> colorRegs{};  // PREV, REG0, REG1, REG2; may be outside 0..1
  std::array<Vec4, 4> kcolors{};
  std::array<IndStage, kMaxIndStages> indStages{};
  std::array<IndTexMtx, 3> indTexMtxs{};

  // ---- Pixel engine ----
  u32 blendMode = GX_BM_NONE;
  u32 blendFacSrc = GX_BL_SRCALPHA;
  u32 blendFacDst = GX_BL_INVSRCALPHA;
  u32 blendOp = GX_LO_CLEAR;
  u32 depthFunc = GX_LEQUAL;
  bool depthCompare = true;
  bool depthUpdate = true;
  bool colorUpdate = true;
  bool alphaUpdate = true;
  s32 dstAlpha = 0;  // -1: off
  u32 pixelFormat = GX_PF_RGB8_Z24;
  bool zCompLoc = false;  // depth is compared before texturing
  u32 zTexOp = GX_ZT_DISABLE;
  u32 zTexFormat = 0;
  u32 zTexBias = 0;
  AlphaCompare alphaCompare;
  FogState fog;
  std::array<u32, 6> fogRange{};  // raw registers; bit 10 of the first switches the adjustment on
  std::array<u16, 4> boundingBox{1023, 0, 1023, 0};  // left, right, top, bottom

  // ---- Viewport and scissor (viewport_mapping.h) ----
  u32 viewportPolicy = 0;
  webgpu::Viewport logicalViewport{0, 0, 640, 480, 0, 1};  // in the game's frame buffer
  webgpu::Viewport renderViewport{0, 0, 640, 480, 0, 1};   // in the render target
  gfx::ClipRect logicalScissor{0, 0, 640, 480};
  gfx::ClipRect renderScissor{0, 0, 640, 480};
  s32 scissorOffsetX = 0;
  s32 scissorOffsetY = 0;

  // ---- Vertices (CP) ----
  std::array<GXAttrType, kAttrCount> vtxDesc{};
  std::array<GXAttrType, kAttrCount> sourceVtxDesc{};
  std::array<std::array<VtxAttrFmt, kAttrCount>, GX_MAX_VTXFMT> vtxFmts{};
  std::array<ArrayState, kAttrCount> arrays{};  // from GX_VA_POS to GX_LIGHT_ARRAY
  u16 lastVtxSize = 0;                          // of one vertex in lastVtxFmt
  u32 lastVtxFmt = GX_MAX_VTXFMT;               // GX_MAX_VTXFMT: none

  // ---- Textures ----
  std::array<GXTexObj_, kTexMapCount> loadedTexObjs{};
  std::array<TlutSlot, kTlutCount> tluts{};

  // ---- Framebuffer copies ----
  Vec4 clearColor{0, 0, 0, 1};
  u32 clearDepth = 0x00FFFFFF;
  std::array<u32, 4> texCopySrc{};  // left, top, width, height
  std::array<u32, 4> dispCopySrc{};
  bool texCopySrcRender = false;  // texCopySrc counts pixels of the render target
  u32 texCopyFmt = 0;
  u16 texCopyWidth = 0;
  u16 texCopyHeight = 0;
  bool texCopyMipmap = false;  // half size, box filtered
  u16 dispCopyWidth = 640;
  u16 dispCopyHeight = 480;
  bool copyVerticalFilter = false;
  std::array<std::array<u8, 2>, 12> copySamplePattern{};
  std::array<u8, 7> copyVFilter{};
  u32 copyClamp = 0;

  // ---- Change tracking ----
  bool stateDirty = true;
  u32 stateEpoch = 0;
  // Register number in the top byte, value below. Entry 0 starts as no possible word, so the first
  // write of it counts as a change; entry 0xFE is the write mask of the next load.
  std::array<u32, 256> bpRegs{};
  std::array<u32, 96> xfRegs{};   // 0x1000-0x105F
  std::bitset<96> xfRegsWritten;  // unset: the next write counts as a change
};

extern GXState& g_gxState;

// Counts changes of the vertex layout as the producer sees it (GXOchreVtxStateEpoch).
extern u64 g_gxVtxStateEpoch;

// Every write that can change a draw calls one of these.
inline void mark_dirty() { g_gxState.stateDirty = true; }
inline void mark_pipeline_changed() {
  g_gxState.stateDirty = true;
  g_gxState.stateEpoch = next_gx_state_epoch();
}

}  // namespace ochre::gx
