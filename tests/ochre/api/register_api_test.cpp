// The graphics library against the decoder: what is set must arrive.
#include <functional>

#include "gx/gx_control.h"
#include "gx/gx_copy.h"
#include "gx/gx_pixel.h"
#include "gx/gx_render_space.h"
#include "gx/gx_tev.h"
#include "gx/gx_texture.h"
#include "gx/gx_transform.h"
#include "gx/gx_vertex.h"
#include "ochre/api/register_shadow.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"
#include "tests/ochre/stream/fake_renderer.h"

namespace test {
namespace {

using namespace ochre;
using namespace ochre::gx;

// These tests call the graphics library and look at what the decoder makes of it. A call records
// state or writes commands to the stream, Finish() pushes them through, and the result is read
// from the global g_gxState. Texture, palette and light objects are also checked directly, before
// they are loaded. Because the decoder only sees what has been drained, an expectation about its
// state normally needs Finish() between the call and the check.
class GxApiTest : public StreamTest {};

// The order matters: GXFlush() first writes registers that are still pending into the stream, and
// drain() then decodes everything there. Draining first would leave the pending ones unseen.
void Finish() {
  GXFlush();
  fifo::drain();
}

TEST_F(GxApiTest, StartsWithTheConsolesDefaults) {
  GXInit(nullptr, 0);
  Finish();
  const GXState& state = g_gxState;
  // The far depth is the largest 24-bit value over 2^24, so it lies just below 1.
  EXPECT_EQ(state.logicalViewport, (webgpu::Viewport{0, 0, 640, 480, 0, 16777215.0f / 16777216}));
  EXPECT_EQ(state.logicalScissor, (gfx::ClipRect{0, 0, 640, 480}));
  EXPECT_EQ(state.vtxDesc[GX_VA_POS], GX_DIRECT);
  EXPECT_EQ(state.numTexGens, 1);
  EXPECT_EQ(state.numTevStages, 1);
  EXPECT_EQ(state.cullMode, GX_CULL_BACK);
  EXPECT_EQ(state.tevStages[0].colorD, GX_CC_TEXC);
  EXPECT_EQ(state.tevStages[7].texMapId, 7);
  // Stages 0 to 7 start with the texture map of their own number. There are only eight maps, so
  // stage 8 starts with none.
  EXPECT_EQ(state.tevStages[8].texMapId, kNoTexMap);
  EXPECT_EQ(state.tevSwapTable[2].red, GX_CH_GREEN);
  for (u32 i = 0; i < 8; ++i) {
    EXPECT_EQ(state.tcgs[i].src, GX_TG_TEX0 + i);
    EXPECT_EQ(state.tcgs[i].mtx, GX_IDENTITY);
    EXPECT_EQ(state.tcgs[i].postMtx, GX_PTIDENTITY);
  }
  EXPECT_EQ(state.colorChannelConfig[3].matSrc, GX_SRC_VTX);
  EXPECT_TRUE(state.zCompLoc && state.depthUpdate && state.colorUpdate && state.alphaUpdate);
  EXPECT_FLOAT_EQ(state.clearColor[0], 0x40 / 255.0f);
  EXPECT_EQ(state.dispCopyWidth, 640);
  // The message is evaluated only when the check fails, so log[0] is not read from an empty log.
  EXPECT_TRUE(g_renderer.log.empty()) << g_renderer.log[0];
}

TEST_F(GxApiTest, ArrivesInTheDecodersState) {
  struct Case {
    const char* name;
    std::function<void()> set;
    std::function<bool(const GXState&)> arrived;
  };
  const f32 indirect[2][3] = {{0.5f, 0, 0}, {0, -1, 0.25f}};
  // Arguments and decoded values may use different units. GXSetCurrentMtx(9) arrives as 3, for
  // example, because matrix numbers count rows and a position matrix has three of them.
  const Case cases[] = {
      {"blend", [] { GXSetBlendMode(GX_BM_SUBTRACT, GX_BL_ONE, GX_BL_DSTALPHA, GX_LO_XOR); },
       [](auto& s) {
         return s.blendMode == GX_BM_SUBTRACT && s.blendFacDst == GX_BL_DSTALPHA &&
                s.blendOp == GX_LO_XOR;
       }},
      {"compare op",
       [] {
         GXSetTevAlphaOp(3, GX_TEV_COMP_BGR24_EQ, GX_TB_ZERO, GX_CS_SCALE_1, false, GX_TEVREG1);
       },
       [](auto& s) {
         return s.tevStages[3].alphaOp.op == GX_TEV_COMP_BGR24_EQ &&
                s.tevStages[3].alphaOp.outReg == GX_TEVREG1;
       }},
      {"signed colour",
       [] {
         GXSetTevColorS10(GX_TEVREG0, {-255, 0, 510, 255});
       },
       [](auto& s) {
         // Components are divided by 255 without being limited to 0 and 1: -255 becomes -1 and 510
         // becomes 2. Entry 0 belongs to the previous stage's result, so GX_TEVREG0 is entry 1.
         return s.colorRegs[1] == Vec4{-1, 0, 2, 1};
       }},
      {"konst colour",
       [] {
         GXSetTevKColor(GX_KCOLOR2, {255, 0, 0, 255});
       },
       [](auto& s) {
         return s.kcolors[2] == Vec4{1, 0, 0, 1};
       }},
      {"konst selection",
       [] {
         GXSetTevKColorSel(5, 12);
         GXSetTevKAlphaSel(5, 29);
       },
       [](auto& s) { return s.tevStages[5].kcSel == 12 && s.tevStages[5].kaSel == 29; }},
      {"indirect matrix", [&] { GXSetIndTexMtx(GX_ITM_S1, indirect, -3); },
       [](auto& s) {
         return s.indTexMtxs[1].mtx[1][2] == 0.25f && s.indTexMtxs[1].mtx[1][1] == -1 &&
                s.indTexMtxs[1].scaleExp == -3;
       }},
      {"indirect order",
       [] {
         GXSetNumIndStages(2);
         GXSetIndTexOrder(1, 2, 3);
       },
       [](auto& s) { return s.indStages[1].texCoordId == 2 && s.indStages[1].texMapId == 3; }},
      {"bump", [] { GXSetTevIndBumpST(0, 1, GX_ITM_1); },
       [](auto& s) {
         // One call sets up three stages in a row: the given one takes the S matrix, the next the
         // T matrix, and the third adds the previous result.
         return s.tevStages[0].indTexMtxId == GX_ITM_S1 &&
                s.tevStages[1].indTexMtxId == GX_ITM_T1 && s.tevStages[2].indTexAddPrev;
       }},
      {"lit channel",
       [] {
         GXSetChanCtrl(GX_COLOR1A1, true, GX_SRC_VTX, GX_SRC_REG, 0x81, GX_DF_CLAMP, GX_AF_SPOT);
       },
       [](auto& s) {
         // GX_COLOR1A1 addresses colour channel 1 and alpha channel 1 together, so both entry 1
         // and entry 3 must change. Mask 0x81 selects lights 0 and 7, the two ends of the mask.
         return s.colorChannelConfig[3].attnFn == GX_AF_SPOT &&
                s.colorChannelState[1].lightMask == 0x81 &&
                s.colorChannelConfig[1].diffFn == GX_DF_CLAMP;
       }},
      {"channel colour",
       [] {
         GXSetChanAmbColor(GX_ALPHA1, {255, 0, 255, 0});
       },
       [](auto& s) {
         return s.colorChannelState[1].ambColor == Vec4{1, 0, 1, 0};
       }},
      {"normal generator",
       [] { GXSetTexCoordGen2(GXTexCoordID{6}, GX_TG_MTX3x4, GX_TG_NRM, 33, true, 64); },
       [](auto& s) {
         return s.tcgs[6].src == GX_TG_NRM && s.tcgs[6].type == GX_TG_MTX3x4 &&
                s.tcgs[6].mtx == 33 && s.tcgs[6].normalize && !s.tcgs[6].inputAB11;
       }},
      {"colour strip",
       [] { GXSetTexCoordGen2(GXTexCoordID{1}, GX_TG_SRTG, GX_TG_COLOR0, 60, false, 125); },
       [](auto& s) { return s.tcgs[1].type == GX_TG_SRTG && s.tcgs[1].src == GX_TG_COLOR0; }},
      {"current matrix", [] { GXSetCurrentMtx(9); }, [](auto& s) { return s.currentPnMtx == 3; }},
      {"pixel format", [] { GXSetPixelFmt(GX_PF_U8, GX_ZC_NEAR); },
       [](auto& s) { return s.pixelFormat == GX_PF_U8; }},
      {"cull", [] { GXSetCullMode(GX_CULL_FRONT); },
       [](auto& s) { return s.cullMode == GX_CULL_FRONT; }},
      {"fog colour",
       [] {
         GXSetFogColor({255, 0, 0, 0});
       },
       [](auto& s) {
         // The fog register has no alpha, so the 0 passed in arrives as 1.
         return s.fog.color == Vec4{1, 0, 0, 1};
       }},
      {"scissor offset", [] { GXSetScissorBoxOffset(-20, 40); },
       [](auto& s) { return s.scissorOffsetX == -20 && s.scissorOffsetY == 40; }},
  };
  GXInit(nullptr, 0);
  for (const Case& c : cases) {
    Finish();
    // The state is not reset between cases. A new case therefore needs values that differ from the
    // defaults and from what earlier cases left behind, or this check fails.
    EXPECT_FALSE(c.arrived(g_gxState)) << c.name << " before";
    c.set();
    Finish();
    EXPECT_TRUE(c.arrived(g_gxState)) << c.name;
  }
}

TEST_F(GxApiTest, CarriesFogThroughItsRegisters) {
  struct Case {
    GXFogType type;
    f32 a, b, c;
  };
  constexpr f32 kNear = 1, kFar = 1000, kStart = 100, kEnd = 600;
  // With these distances the perspective case gives a = 1000 / (999 * 500), about 0.002, b = 1000
  // / 999, about 1.001, and c = 100 / 500 = 0.2. The orthographic case gives a = 999 / 500 =
  // 1.998, b = 0 and c = 99 / 500 = 0.198.
  constexpr Case kCases[] = {
      {GX_FOG_PERSP_LIN, kFar * kNear / ((kFar - kNear) * (kEnd - kStart)), kFar / (kFar - kNear),
       kStart / (kEnd - kStart)},
      {GX_FOG_ORTHO_EXP, (kFar - kNear) / (kEnd - kStart), 0, (kStart - kNear) / (kEnd - kStart)},
  };
  for (const Case& c : kCases) {
    GXSetFog(c.type, kStart, kEnd, kNear, kFar, {0, 0, 0, 0});
    Finish();
    const FogState& fog = g_gxState.fog;
    EXPECT_EQ(fog.type, c.type);
    // The registers keep 11 bits of a mantissa.
    const f64 shift = std::exp2(fog.bShift);
    // The decoder holds a and b scaled down by a shared power of two, which has to be multiplied
    // back in. Losing mantissa bits gives a relative error, so a is compared as a ratio.
    EXPECT_NEAR(std::bit_cast<f32>(fog.aBits) * shift / c.a, 1, 1e-3) << c.type;
    // The orthographic b is 0, so this compares a difference where a ratio would divide by zero.
    EXPECT_NEAR(fog.bMagnitude * shift / (1 << 24), c.b, 1e-3) << c.type;
    EXPECT_NEAR(fog.c / c.c, 1, 1e-3) << c.type;
  }
}

TEST_F(GxApiTest, WritesLayoutsOnlyWhenTheDecoderNeedsThem) {
  // Tells whether a call moved the epoch, that is, whether the library considered the vertex
  // layout changed.
  const auto marks = [](const std::function<void()>& set) {
    const u64 before = GXOchreVtxStateEpoch();
    set();
    return GXOchreVtxStateEpoch() != before;
  };
  const auto position = [] { GXSetVtxDesc(GX_VA_POS, GX_DIRECT); };
  const auto format = [] { GXSetVtxAttrFmt(GX_VTXFMT2, GX_VA_POS, GX_POS_XYZ, GX_S16, 3); };
  const auto normal = [] { GXSetVtxAttrFmt(GX_VTXFMT2, GX_VA_NRM, GX_NRM_NBT3, GX_S8, 0); };
  for (const auto& set : {std::function<void()>(position), std::function<void()>(format),
                          std::function<void()>(normal)}) {
    EXPECT_TRUE(marks(set));
    Finish();
    // Repeating a layout that the decoder already has must cost nothing.
    EXPECT_FALSE(marks(set));
    fifo::mark_vertex_cp_unknown();  // a display list may have changed it
    EXPECT_TRUE(marks(set));
    Finish();
  }
  EXPECT_EQ(g_gxState.vtxFmts[2][GX_VA_NRM].cnt, GX_NRM_NBT3);
  // Changing the decoder's copy behind the library's back shows that the comparison is with that
  // copy, and not with the last value the library was given.
  g_gxState.vtxDesc[GX_VA_POS] = GX_INDEX8;
  EXPECT_TRUE(marks(position));
}

TEST_F(GxApiTest, SharesTheNormalFieldBetweenTwoAttributes) {
  GXAttrType normal, binormal;
  GXSetVtxDesc(GX_VA_NBT, GX_INDEX16);
  // Switching the plain normal off must not disturb the NBT setting made just before. The getters
  // report the two separately, although the decoder has one field for both.
  GXSetVtxDesc(GX_VA_NRM, GX_NONE);
  GXGetVtxDesc(GX_VA_NRM, &normal);
  GXGetVtxDesc(GX_VA_NBT, &binormal);
  EXPECT_EQ(normal, GX_NONE);
  EXPECT_EQ(binormal, GX_INDEX16);
  Finish();
  EXPECT_EQ(g_gxState.vtxDesc[GX_VA_NRM], GX_INDEX16);
}

TEST_F(GxApiTest, LoadsTextures) {
  // Four bytes stand behind a 256 by 64 texture. That is enough as long as the test draws nothing
  // and compares only the address.
  const u8 texels[4] = {};
  GXTexObj texture;
  GXInitTexObj(&texture, texels, 256, 64, GX_TF_RGB565, GX_CLAMP, GX_CLAMP, true);
  // The highest mipmap level is kept in sixteenths in the upper byte: 256 halves eight times down
  // to 1, and 8 * 16 = 0x80.
  EXPECT_EQ(texture.mode1, 0x8000);
  EXPECT_EQ(texture.mode0, 0xD0);
  EXPECT_EQ(texture.image0 >> 24, 0xFF);
  GXInitTexObjLOD(&texture, GX_NEAR, GX_NEAR, 0, 99, -5, false, true, GX_ANISO_4);
  // The bias is a signed byte in steps of 1/32. -5 does not fit and is limited to -4, which is
  // -128 steps, or 0x80.
  EXPECT_EQ(texture.mode0 >> 9 & 0xFF, 0x80);
  GXLoadTexObj(&texture, GXTexMapID{6});
  GXSetNumTevStages(1);
  // Stage 0 pairs coordinate 1 with map 6. This pairing is how the texture's size reaches the
  // scale of coordinate 1, kept as size minus one: 256 - 1 = 255.
  GXSetTevOrder(0, 1, 6, GX_COLOR0A0);
  Finish();
  const GXTexObj_& loaded = g_gxState.loadedTexObjs[6];
  EXPECT_EQ(loaded.data, reinterpret_cast<u64>(texels));
  EXPECT_EQ(loaded.width, 256);
  EXPECT_EQ(loaded.id, texture.id);
  EXPECT_EQ(loaded.flags, kTexObjMipmapped);
  EXPECT_EQ(loaded.mode0, texture.mode0);
  EXPECT_EQ(g_gxState.texCoordScales[1].sizeS, 255);  // coordinates count this texture's texels

  GXBindRawTextureMemory(6, texels, 8, 8, GX_TF_I8, 0);
  // The raw binding shows without a Finish(). `loaded` is a reference, so it follows each change
  // to slot 6.
  EXPECT_EQ(loaded.flags, kTexObjRawBinding);
  EXPECT_THROW(GXBindRawTextureMemory(8, texels, 8, 8, GX_TF_I8, 0), std::out_of_range);
  // An ordinary load takes the slot back from the raw binding.
  GXLoadTexObj(&texture, GXTexMapID{6});
  Finish();
  EXPECT_EQ(loaded.flags, kTexObjMipmapped);
}

TEST_F(GxApiTest, IdentifiesPalettesByTheirContents) {
  u16 entries[16] = {};
  // Every call fills a new object, so a matching id must come from the entries and not from the
  // palette object.
  const auto init = [&] {
    GXTlutObj palette;
    GXInitTlutObj(&palette, entries, GX_TL_RGB565, 16);
    return palette;
  };
  const GXTlutObj first = init();
  EXPECT_EQ(init().id, first.id);
  EXPECT_EQ(init().version, first.version);
  // Changing the last of the 16 entries shows that the comparison reaches the end. The id stays
  // and the version rises by one.
  entries[15] = 1;
  GXTlutObj changed = init();
  EXPECT_EQ(changed.id, first.id);
  EXPECT_EQ(changed.version, first.version + 1);

  GXLoadTlut(&changed, 19);
  Finish();
  EXPECT_EQ(g_gxState.tluts[19].data, entries);
  GXDestroyTlutObj(&changed);
  Finish();
  EXPECT_EQ(g_gxState.tluts[19].flags, kTexObjRawBinding);
}

TEST_F(GxApiTest, SizesTextures) {
  struct Case {
    u32 width, height, format;
    bool mipmap;
    u8 maxLod;
    u32 bytes;
  };
  // Sizes count whole tiles. RGBA8 at 16 by 16 has 16 tiles of 64 bytes, 1024. I4 at 8 by 8 has
  // levels 0 to 3, each at least one 32-byte tile, 128. At 9 by 9 it needs 2 by 2 tiles, also 128,
  // and the level limit is ignored without mipmaps. The PC format has no tiles and stops at 1 by 1
  // despite the limit of 9: 64 + 16 + 4 = 84.
  constexpr Case kCases[] = {
      {16, 16, GX_TF_RGBA8, false, 0, 1024},    {8, 8, GX_TF_I4, true, 3, 128},
      {9, 9, GX_TF_I4, false, 5, 128},          {4, 4, GX_TF_RGBA8_PC, true, 9, 84},
      {640, 480, GX_TF_CMPR, false, 0, 153600},
  };
  for (const Case& c : kCases) {
    EXPECT_EQ(GXGetTexBufferSize(u16(c.width), u16(c.height), c.format, c.mipmap, c.maxLod),
              c.bytes)
        << c.format;
  }
}

TEST_F(GxApiTest, FitsTheSafeArea) {
  struct Case {
    f32 aspect;
    gfx::Size target;
    webgpu::Viewport expected;
  };
  // The largest area of the wanted aspect is centred in the target. For 16:9 in 1440 by 1080 the
  // height is 1440 * 9 / 16 = 810, leaving (1080 - 810) / 2 = 135 above. For 1:1 in 1920 by 1080
  // the left margin is (1920 - 1080) / 2 = 420.
  constexpr Case kCases[] = {
      {16.0f / 9, {1920, 1080}, {0, 0, 1920, 1080, 0, 1}},
      {16.0f / 9, {1440, 1080}, {0, 135, 1440, 810, 0, 1}},
      {1, {1920, 1080}, {420, 0, 1080, 1080, 0, 1}},
  };
  g_renderer.frameBuffer = {640, 480};
  for (const Case& c : kCases) {
    g_renderer.renderTarget = c.target;
    GXSetViewportScissorRenderSafeArea(c.aspect);
    Finish();
    EXPECT_EQ(g_gxState.renderViewport, c.expected) << g_gxState.renderViewport.top;
    EXPECT_EQ(g_gxState.renderScissor.y, s32(c.expected.top));
    GXRestoreViewportScissorRender();
    Finish();
    EXPECT_EQ(g_gxState.renderViewport.height, f32(c.target.height));
  }
  // An aspect of 0 is ignored: the buffer was drained just before and stays empty.
  GXSetViewportScissorRenderSafeArea(0);
  EXPECT_EQ(fifo::get_buffer_size(), 0);
}

TEST_F(GxApiTest, ShapesLights) {
  struct Case {
    f32 cutoff;
    GXSpotFn function;
    f32 a0, a1, a2;
  };
  // The coefficients form a0 + a1 * x + a2 * x * x, with x the cosine of the angle. At 60 degrees
  // the cutoff cosine is 0.5, so GX_SP_COS gives -1 + 2x: 0 at the edge and 1 in the middle.
  // Cutoffs of 0 or above 90 give the constant 1, a light without a cone.
  constexpr Case kCases[] = {
      {90.5f, GX_SP_COS, 1, 0, 0},  {0, GX_SP_COS, 1, 0, 0},        {60, GX_SP_COS, -1, 2, 0},
      {60, GX_SP_SHARP, -3, 8, -4}, {60, GX_SP_RING1, -8, 24, -16}, {60, GX_SP_RING2, -1, 8, -8},
  };
  for (const Case& c : kCases) {
    GXLightObj light{};
    GXInitLightSpot(&light, c.cutoff, c.function);
    EXPECT_NEAR(light.angleAttn[0], c.a0, 1e-4) << c.function;
    EXPECT_NEAR(light.angleAttn[1], c.a1, 1e-4) << c.function;
    EXPECT_NEAR(light.angleAttn[2], c.a2, 1e-4) << c.function;
  }
  GXLightObj light{};
  // Half brightness at distance 10 with a steep falloff gives the quadratic term (1 - 0.5) / (0.5
  // * 10 * 10) = 0.01.
  GXInitLightDistAttn(&light, 10, 0.5f, GX_DA_STEEP);
  GXInitLightDir(&light, 0, 0, 1);
  GXInitLightColor(&light, {255, 0, 0, 255});
  GXLoadLightObjImm(&light, 1 << 7);
  Finish();
  EXPECT_EQ(g_gxState.lights[7].color, (Vec4{1, 0, 0, 1}));
  // The direction is stored negated, so 1 comes back as -1.
  EXPECT_EQ(g_gxState.lights[7].dir[2], -1);
  EXPECT_FLOAT_EQ(g_gxState.lights[7].distAtt[2], 0.01f);
}

}  // namespace
}  // namespace test
