// The bytes of pipeline keys: equal draws must share one, and files must not smuggle in impossible
// ones.
#include "ochre/state/pipeline_config.h"

#include <functional>

#include "ochre/state/gx_state.h"
#include "tests/ochre/stream/fake_renderer.h"

namespace test {
namespace {

using namespace ochre::gx;

// Builds pipeline keys from g_gxState and checks what they record, which changes of state give a
// different key, and which keys valid_pipeline_config refuses. Tests alter the global state and
// call Key again, which derives a new config each time. The fixture sets the common starting
// point, a direct position of three floats, 12 bytes in all, and one TEV stage; a key without a
// position is refused.
class PipelineConfigTest : public StreamTest {
 public:
  PipelineConfigTest() {
    g_gxState.vtxDesc[GX_VA_POS] = GX_DIRECT;
    g_gxState.vtxFmts[0][GX_VA_POS] = {GX_POS_XYZ, GX_F32, 0};
    g_gxState.numTevStages = 1;
  }
};

PipelineConfig Key(GXPrimitive primitive = GX_TRIANGLES) {
  PipelineConfig config;
  populate_pipeline_config(config, primitive, GX_VTXFMT0);
  return config;
}

TEST_F(PipelineConfigTest, DescribesVertices) {
  g_gxState.vtxFmts[0][GX_VA_POS].frac = 5;
  EXPECT_EQ(Key().shaderConfig.vtxSize, 12);
  EXPECT_EQ(Key().shaderConfig.attrs[GX_VA_POS], (AttrConfig{GX_DIRECT, 3, GX_F32, 0, 0, 5, 0, 1}));
  // An absent attribute has fixed contents in the key, so that draws without it compare equal.
  EXPECT_EQ(Key().shaderConfig.attrs[GX_VA_NRM], (AttrConfig{0, 0xFF, 0xFF, 0, 0, 0, 1, 0}));

  struct Case {
    GXAttr attr;
    GXAttrType type;
    VtxAttrFmt format;
    u32 size;
    u8 indexCount;
  };
  // Indexed attributes take the size of their indices, whatever these point to: GX_NRM_NBT3 has
  // three, 3 * 2 = 6 bytes at 16 bits, and GX_NRM_NBT one. Direct ones take their data, 9 * 2 = 18
  // bytes.
  const Case cases[] = {
      {GX_VA_NRM, GX_INDEX16, {GX_NRM_NBT3, GX_S16}, 6, 3},
      {GX_VA_NRM, GX_INDEX8, {GX_NRM_NBT3, GX_S16}, 3, 3},
      {GX_VA_NRM, GX_INDEX8, {GX_NRM_NBT, GX_S16}, 1, 1},
      {GX_VA_NRM, GX_DIRECT, {GX_NRM_NBT, GX_S16}, 18, 1},
      {GX_VA_CLR0, GX_DIRECT, {GX_CLR_RGBA, GX_RGBA8}, 4, 1},
      {GX_VA_CLR1, GX_DIRECT, {GX_CLR_RGB, GX_RGB565}, 2, 1},
      {GX_VA_TEX7, GX_DIRECT, {GX_TEX_ST, GX_U8}, 2, 1},
      {GX_VA_TEX0MTXIDX, GX_DIRECT, {}, 1, 1},
  };
  for (const Case& c : cases) {
    g_gxState.vtxDesc[c.attr] = c.type;
    g_gxState.vtxFmts[0][c.attr] = c.format;
    const ShaderConfig shader = Key().shaderConfig;
    EXPECT_EQ(shader.vtxSize, 12 + c.size) << c.attr << " " << c.type;
    EXPECT_EQ(shader.attrs[c.attr].indexCount, c.indexCount) << c.attr;
    // Switched off again, because the expected size is the position plus this one attribute.
    g_gxState.vtxDesc[c.attr] = GX_NONE;
  }
}

TEST_F(PipelineConfigTest, SharesKeysWherePossible) {
  struct Case {
    const char* name;
    std::function<void()> change;
    bool sameKey;
  };
  // Order counts, since no change is undone. The reference must change while the alpha test still
  // passes everything, and 255 generators share a key only because the case before already went
  // past 8.
  const Case cases[] = {
      {"konst selection", [] { g_gxState.tevStages[0].kcSel = 3; }, true},
      {"unused stage", [] { g_gxState.tevStages[1].colorA = 3; }, true},
      {"used stage", [] { g_gxState.tevStages[0].colorA = 3; }, false},
      {"unlit channel's light function", [] { g_gxState.colorChannelConfig[0].diffFn = 2; }, true},
      {"destination alpha without an alpha channel", [] { g_gxState.dstAlpha = 7; }, true},
      {"reference of a test that always passes", [] { g_gxState.alphaCompare.ref0 = 9; }, true},
      {"alpha test", [] { g_gxState.alphaCompare.comp0 = GX_LESS; }, false},
      {"more generators than exist", [] { g_gxState.numTexGens = 200; }, false},
      {"yet more", [] { g_gxState.numTexGens = 255; }, true},
      {"impossible scale of an unused indirect stage", [] { g_gxState.indStages[0].scaleT = 9; },
       true},
      {"more indirect stages than exist", [] { g_gxState.numIndStages = 7; }, false},
  };
  for (const Case& c : cases) {
    const PipelineConfig before = Key();
    c.change();
    EXPECT_EQ(Key() == before, c.sameKey) << c.name;
    // State out of range must still give a valid key. In the last case scaleT is still 9 and four
    // indirect stages count, but no TEV stage uses them.
    EXPECT_TRUE(valid_pipeline_config(Key())) << c.name;
  }
  EXPECT_EQ(Key().shaderConfig.numTexGens, 8);
  EXPECT_EQ(Key().shaderConfig.numIndStages, 4);
}

TEST_F(PipelineConfigTest, ChoosesWhoWritesTheDestinationAlpha) {
  struct Case {
    const char* name;
    u32 pixelFormat, blendMode, source;
    s32 value, pipeline, shader;
  };
  // -1 means off. The state's 128 appears as 0, so the key tells that the alpha is replaced but
  // not by what. When blending reads the source alpha, as GX_BL_INVSRCALPHA does, the shader has
  // to leave it alone and its entry is -1 while the pipeline's stays 0.
  constexpr Case kCases[] = {
      {"off", GX_PF_RGBA6_Z24, GX_BM_NONE, GX_BL_ONE, -1, -1, -1},
      {"shader", GX_PF_RGBA6_Z24, GX_BM_NONE, GX_BL_ONE, 128, 0, 0},
      {"blending needs the alpha", GX_PF_RGBA6_Z24, GX_BM_BLEND, GX_BL_INVSRCALPHA, 128, 0, -1},
      {"blending does not", GX_PF_RGBA6_Z24, GX_BM_BLEND, GX_BL_ONE, 128, 0, 0},
      {"no alpha channel", GX_PF_RGB8_Z24, GX_BM_NONE, GX_BL_ONE, 128, -1, -1},
  };
  g_gxState.blendFacDst = GX_BL_ZERO;
  for (const Case& c : kCases) {
    g_gxState.pixelFormat = c.pixelFormat;
    g_gxState.blendMode = c.blendMode;
    g_gxState.blendFacSrc = c.source;
    g_gxState.dstAlpha = c.value;
    EXPECT_EQ(Key().dstAlpha, c.pipeline) << c.name;
    EXPECT_EQ(Key().shaderConfig.dstAlpha, c.shader) << c.name;
  }
  // Lines have no back to cull, so the same state gives them another cull mode than triangles.
  EXPECT_EQ(Key(GX_LINES).cullMode, GX_CULL_NONE);
  EXPECT_EQ(Key().cullMode, GX_CULL_BACK);
}

TEST_F(PipelineConfigTest, RefusesKeysThatNoStateGives) {
  struct Case {
    const char* name;
    std::function<void(PipelineConfig&)> damage;
  };
  // Some entries go just one past the limit, such as 17 stages or register 4. Operation 5 lies in
  // the gap between subtraction and the comparisons. The last entry needs memset, as assigning 7
  // to a bool would store true.
  const Case cases[] = {
      {"version", [](auto& c) { c.version = 21; }},
      {"samples", [](auto& c) { c.msaaSamples = 3; }},
      {"many samples", [](auto& c) { c.msaaSamples = 16; }},
      {"pixel format", [](auto& c) { c.pixelFormat = 8; }},
      {"no position", [](auto& c) { c.shaderConfig.attrs[GX_VA_POS].type = GX_NONE; }},
      {"component type", [](auto& c) { c.shaderConfig.attrs[GX_VA_POS].compType = 5; }},
      {"stage count", [](auto& c) { c.shaderConfig.numTevStages = 17; }},
      {"indirect count", [](auto& c) { c.shaderConfig.numIndStages = 5; }},
      {"operation", [](auto& c) { c.shaderConfig.tevStages[0].colorOp.op = 5; }},
      {"output register", [](auto& c) { c.shaderConfig.tevStages[0].alphaOp.outReg = 4; }},
      {"texture map", [](auto& c) { c.shaderConfig.tevStages[0].texMapId = 8; }},
      {"swap table", [](auto& c) { c.shaderConfig.tevSwapTable[3].alpha = 4; }},
      {"generator source", [](auto& c) { c.shaderConfig.tcgs[7].src = GX_TG_TEXCOORD0; }},
      {"indirect scale",
       [](auto& c) {
         // A bad scale matters only once a TEV stage uses the indirect stage, so the matrix is set
         // too; SharesKeysWherePossible has the same 9 in a valid key.
         c.shaderConfig.indStages[0].scaleT = 9;
         c.shaderConfig.tevStages[0].indTexMtxId = GX_ITM_0;
       }},
      {"fog", [](auto& c) { c.shaderConfig.fogType = 8; }},
      {"neither true nor false", [](auto& c) { std::memset(&c.depthCompare, 7, 1); }},
  };
  // The undamaged key has to pass, or the refusals below would prove nothing.
  EXPECT_TRUE(valid_pipeline_config(Key()));
  for (const Case& c : cases) {
    PipelineConfig config = Key();
    c.damage(config);
    EXPECT_FALSE(valid_pipeline_config(config)) << c.name;
  }
}

}  // namespace
}  // namespace test
