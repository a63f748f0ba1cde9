// Puts the graphics library and the renderer's state into the console's power-on defaults.
#include "gx/gx_control.h"
#include "gx/gx_copy.h"
#include "gx/gx_pixel.h"
#include "gx/gx_tev.h"
#include "gx/gx_texture.h"
#include "gx/gx_transform.h"
#include "gx/gx_vertex.h"
#include "ochre/api/register_shadow.h"
#include "ochre/stream/stream_writer.h"
#include "vi.h"

using namespace ochre::gx;

namespace {

// Static because the library keeps its address after GXInit returns.
GXFifoObj s_fifo;

// 640 x 480, interlaced, the EFB deflickered into double the lines.
constexpr GXRenderModeObj kDefaultMode = {
    .viTVmode = 0,
    .fbWidth = 640,
    .efbHeight = 480,
    .xfbHeight = 480,
    .viXOrigin = 40,
    .viYOrigin = 0,
    .viWidth = 640,
    .viHeight = 480,
    .xFBmode = 1,
    .field_rendering = 0,
    .aa = 0,
    .sample_pattern = {{6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6},
                       {6, 6}},
    .vfilter = {8, 8, 10, 12, 10, 8, 8},
};

void InitVertices() {
  for (u32 format = 0; format < GX_MAX_VTXFMT; ++format) {
    // Two bits that no setter touches: vertices are cached, fractions count.
    set_bits(g_shadow.vat[format][0], 30, 1, 1);
    set_bits(g_shadow.vat[format][1], 31, 1, 1);
    // The second word goes out here; the first is changed in the shadow alone.
    fifo::write_cp(u8(fifo::kCpVertexFormatB + format), g_shadow.vat[format][1]);
  }
}

// Ends with one texture coordinate, no colour channels and identity matrices, so positions pass
// through untransformed until the game loads its own.
void InitTransform() {
  constexpr f32 kIdentity[3][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};
  // Coordinate i is generated from texture input i. Every one is prepared, though
  // GXSetNumTexGens(1) then leaves one in use.
  for (u32 i = 0; i < GX_MAX_TEXCOORD; ++i) {
    GXSetTexCoordGen2(GXTexCoordID{i}, GX_TG_MTX2x4, GXTexGenSrc{GX_TG_TEX0 + i}, GX_IDENTITY,
                      false, GX_PTIDENTITY);
  }
  GXSetNumTexGens(1);
  GXClearVtxDesc();
  GXInvalidateVtxCache();
  GXSetLineWidth(6, 0);
  GXSetPointSize(6, 0);
  for (u32 i = 0; i < GX_MAX_TEXCOORD; ++i) GXEnableTexOffsets(GXTexCoordID{i}, false, false);

  GXLoadPosMtxImm(kIdentity, GX_PNMTX0);
  GXLoadNrmMtxImm(kIdentity, GX_PNMTX0);
  GXSetCurrentMtx(GX_PNMTX0);
  // These two slots are the ones that the coordinate generators above refer to, so they need their
  // contents before anything is drawn.
  GXLoadTexMtxImm(kIdentity, GX_IDENTITY, GX_MTX3x4);
  GXLoadTexMtxImm(kIdentity, GX_PTIDENTITY, GX_MTX3x4);

  GXSetViewport(0, 0, kDefaultMode.fbWidth, kDefaultMode.xfbHeight, 0, 1);
  GXSetCoPlanar(false);
  GXSetCullMode(GX_CULL_BACK);
  GXSetClipMode(0);
  GXSetScissor(0, 0, kDefaultMode.fbWidth, kDefaultMode.efbHeight);

  GXSetNumChans(0);
  // Both channels are prepared although the count is 0, so raising it later starts from unlit
  // vertex colours. The white material counts once a channel takes its material from the register.
  for (const GXChannelID channel : {GX_COLOR0A0, GX_COLOR1A1}) {
    GXSetChanCtrl(channel, false, GX_SRC_REG, GX_SRC_VTX, 0, GX_DF_NONE, GX_AF_NONE);
    GXSetChanAmbColor(channel, {0, 0, 0, 0});
    GXSetChanMatColor(channel, {255, 255, 255, 255});
  }
}

void InitTev() {
  GXInvalidateTexAll();
  // The first eight stages pair with the coordinate and map of their own number; the rest get
  // none. One stage is active afterwards.
  for (u32 stage = 0; stage < 8; ++stage) GXSetTevOrder(stage, stage, stage, GX_COLOR0A0);
  for (u32 stage = 8; stage < GX_MAX_TEVSTAGE; ++stage) {
    GXSetTevOrder(stage, GX_TEXCOORD_NULL, GX_TEXMAP_NULL, GX_COLOR_NULL);
  }
  GXSetNumTevStages(1);
  GXSetTevOp(0, GX_REPLACE);
  // Both comparisons always pass, so no pixel is dropped by its alpha.
  GXSetAlphaCompare(GX_ALWAYS, 0, GX_AOP_AND, GX_ALWAYS, 0);
  GXSetZTexture(GX_ZT_DISABLE, GX_TF_Z8, 0);

  constexpr u32 kQuarter = 6;
  for (u32 stage = 0; stage < GX_MAX_TEVSTAGE; ++stage) {
    GXSetTevKColorSel(stage, kQuarter);
    GXSetTevKAlphaSel(stage, GX_TEV_KASEL_1);
    GXSetTevSwapMode(stage, GX_TEV_SWAP0, GX_TEV_SWAP0);
  }
  // Table 0 leaves the channels in place and is what the loop above selects for each stage. Tables
  // 1 to 3 spread red, green or blue over all three colours and keep alpha.
  GXSetTevSwapModeTable(0, GX_CH_RED, GX_CH_GREEN, GX_CH_BLUE, GX_CH_ALPHA);
  GXSetTevSwapModeTable(1, GX_CH_RED, GX_CH_RED, GX_CH_RED, GX_CH_ALPHA);
  GXSetTevSwapModeTable(2, GX_CH_GREEN, GX_CH_GREEN, GX_CH_GREEN, GX_CH_ALPHA);
  GXSetTevSwapModeTable(3, GX_CH_BLUE, GX_CH_BLUE, GX_CH_BLUE, GX_CH_ALPHA);

  for (u32 stage = 0; stage < GX_MAX_TEVSTAGE; ++stage) GXSetTevDirect(stage);
  GXSetNumIndStages(0);
  for (u32 stage = 0; stage < GX_MAX_INDTEXSTAGE; ++stage)
    GXSetIndTexCoordScale(stage, GX_ITS_1, GX_ITS_1);
}

void InitPixelEngine() {
  GXSetFog(GX_FOG_NONE, 0, 1, 0.1f, 1, {0, 0, 0, 0});
  GXSetFogRangeAdj(false, 0, nullptr);
  // With GX_BM_NONE the two factors have no effect until a blending mode is chosen.
  GXSetBlendMode(GX_BM_NONE, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA, GX_LO_CLEAR);
  GXSetColorUpdate(true);
  GXSetAlphaUpdate(true);
  GXSetZMode(true, GX_LEQUAL, true);
  GXSetZCompLoc(true);
  GXSetDither(true);
  GXSetDstAlpha(false, 0);
  GXSetPixelFmt(GX_PF_RGB8_Z24, GX_ZC_LINEAR);
  GXSetFieldMask(true, true);
  // The second argument is false for the default mode: 480 is not twice 480.
  GXSetFieldMode(kDefaultMode.field_rendering, kDefaultMode.viHeight == 2 * kDefaultMode.xfbHeight);
}

// The source is set before the scale, because GXSetDispCopyYScale computes its line count from the
// source height. Here the scale is 480 / 480 = 1, which gives register value 256 and 480 lines.
void InitDisplayCopy() {
  GXSetDispCopySrc(0, 0, kDefaultMode.fbWidth, kDefaultMode.efbHeight);
  GXSetDispCopyDst(kDefaultMode.fbWidth, kDefaultMode.efbHeight);
  GXSetDispCopyYScale(f32(kDefaultMode.xfbHeight) / f32(kDefaultMode.efbHeight));
  // With `aa` at 0 the neutral sample positions are used and sample_pattern is not read; the
  // filter weights do apply.
  GXSetCopyFilter(kDefaultMode.aa, kDefaultMode.sample_pattern, true, kDefaultMode.vfilter);
  GXSetDispCopyGamma(GX_GM_1_0);
}

}  // namespace

// Both arguments are ignored; no memory of the caller is used.
GXFifoObj* GXInit(void*, u32) {
  // The shadow is reset first, since the setters below change single bits in it and would
  // otherwise build on old values.
  g_shadow = GXData();
  // Lets GXBeginDisplayList save the shadow and GXEndDisplayList restore it.
  g_shadow.saveOnDisplayList = true;
  // Has to come before the register writes below, which go through the stream.
  fifo::init();
  GXSetCPUFifo(&s_fifo);
  GXSetGPFifo(&s_fifo);

  InitVertices();
  fifo::write_xf(fifo::kXfRegisters, 0x3F);
  fifo::write_xf(fifo::kXfDualTex, 1);
  fifo::write_bp(0x5800000F);
  // Dark grey, opaque, with the largest 24-bit depth.
  GXSetCopyClear({0x40, 0x40, 0x40, 0xFF}, 0xFFFFFF);
  InitTransform();
  InitTev();
  InitPixelEngine();
  InitDisplayCopy();
  return &s_fifo;
}
