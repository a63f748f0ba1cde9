// The generator's promises that no single picture shows.
#include <gtest/gtest.h>

#include <random>

#include "ochre/shader/build_shader.h"
#include "ochre/state/uniform_members.h"
#include "tests/ochre/shader/draw_bench.h"

namespace ochre::test {
namespace {

using gx::g_gxState;

// Any state that registers can hold must give a shader that the device accepts: an error there
// would end the game. The bench fails on every validation error.
TEST(Generator, RandomStatesCompile) {
  // The seed is fixed, so a failing round comes back on the next run. random(n) gives 0 to n - 1.
  std::mt19937 engine(77);
  const auto random = [&engine](u32 count) { return static_cast<u32>(engine() % count); };
  for (u32 round = 0; round < 24; ++round) {
    ResetState();
    gx::GXState& state = g_gxState;
    // Decided once a round: the matrix indices are in the vertex only if this is set, and
    // dualTexReg is then off.
    const bool matrixPerVertex = random(2) != 0;
    for (u32 attr = GX_VA_PNMTXIDX; attr <= GX_VA_TEX7; ++attr) {
      // The position stays as ResetState made it; every other attribute is left out half of the
      // time.
      if (attr == GX_VA_POS || random(2) != 0) continue;
      if (attr < GX_VA_POS) {
        if (matrixPerVertex) AddAttribute(static_cast<GXAttr>(attr), GXCompCnt{0}, GX_U8);
      } else if (attr == GX_VA_NRM) {
        AddAttribute(GX_VA_NRM, static_cast<GXCompCnt>(random(3)), random(2) ? GX_S16 : GX_F32,
                     static_cast<GXAttrType>(1 + random(3)));
      } else if (attr <= GX_VA_CLR1) {
        AddAttribute(static_cast<GXAttr>(attr), GX_CLR_RGBA, static_cast<GXCompType>(random(6)),
                     static_cast<GXAttrType>(1 + random(3)));
      } else {
        AddAttribute(static_cast<GXAttr>(attr), static_cast<GXCompCnt>(random(2)),
                     static_cast<GXCompType>(random(5)), static_cast<GXAttrType>(1 + random(3)));
      }
    }
    // Up to 15 coordinates and 7 indirect stages, more than the console's 8 and 4, because the
    // register fields can hold such counts.
    state.numTexGens = static_cast<u8>(random(16));
    state.numIndStages = static_cast<u8>(random(8));
    state.numTevStages = static_cast<u8>(1 + random(8));
    state.dualTexReg = matrixPerVertex ? 0 : random(2);
    for (gx::TcgConfig& tcg : state.tcgs) {
      tcg.type = random(11);
      tcg.src = std::array{0u, 1u, 2u, 3u, 4u, 7u, 11u, 19u}[random(8)];
      // Some types go with certain sources only, so these two lines replace the source drawn
      // above: SRTG takes a colour channel, and a bump type takes one of the coordinates 0 to 6.
      if (tcg.type == GX_TG_SRTG) tcg.src = GX_TG_COLOR0 + random(2);
      if (tcg.type >= GX_TG_BUMP0 && tcg.type <= GX_TG_BUMP7) tcg.src = GX_TG_TEXCOORD0 + random(7);
      tcg.mtx = random(64);
      // Post-transform matrices are numbered from 64, which is GX_PTTEXMTX0.
      tcg.postMtx = 64 + random(64);
      tcg.normalize = random(2) != 0;
      tcg.inputAB11 = random(2) != 0;
    }
    for (gx::IndStage& stage : state.indStages)
      stage = {random(8), random(8), random(9), random(9)};
    for (gx::TevStage& stage : state.tevStages) {
      for (u32* arg : {&stage.colorA, &stage.colorB, &stage.colorC, &stage.colorD})
        *arg = random(16);
      for (u32* arg : {&stage.alphaA, &stage.alphaB, &stage.alphaC, &stage.alphaD})
        *arg = random(8);
      stage.alphaOp.op = std::array{0u, 1u, 8u, 11u, 12u, 15u}[random(6)];
      stage.colorOp.outReg = random(4);
      stage.alphaOp.outReg = random(4);
      stage.texCoordId = random(8);
      // One stage in four has no texture, which 0xFF stands for.
      stage.texMapId = random(4) == 0 ? 0xFF : random(8);
      stage.channelId = std::array{4u, 5u, 6u, 7u, 8u, 0xFFu}[random(6)];
      // The other half of the stages keep the indirect settings of the fresh state.
      if (random(2) != 0) continue;
      stage.indTexStage = random(4);
      stage.indTexFormat = random(4);
      stage.indTexBiasSel = random(8);
      stage.indTexAlphaSel = random(4);
      stage.indTexMtxId = random(16);
      stage.indTexWrapS = random(8);
      stage.indTexWrapT = random(8);
      stage.indTexAddPrev = random(2) != 0;
    }
    for (gx::ColorChannelConfig& channel : state.colorChannelConfig) {
      channel = {random(2), random(2), random(3), random(3), random(2) != 0, {}};
    }
    state.zTexOp = random(3);
    state.zTexFormat = random(4);
    state.fog.type = std::array{0u, 2u, 7u, 13u}[random(4)];
    state.fogRange[0] = random(2) << 10;
    state.alphaCompare = {random(8), random(256), random(4), random(8), random(256)};
    state.dstAlpha = random(2) != 0 ? 7 : -1;
    // Not part of g_gxState, so ResetState leaves it alone and it has to be switched off again
    // after the last round.
    gx::g_perPixelLighting = random(2) != 0;

    const GXPrimitive primitive =
        std::array{GX_QUADS, GX_LINES, GX_LINESTRIP, GX_POINTS}[random(4)];
    gx::PipelineConfig config;
    gx::populate_pipeline_config(config, primitive, GX_VTXFMT0);
    // All zeros: every index then points at the start of the array, and every matrix index is 0.
    // The picture isn't looked at, only whether the device complains.
    const std::vector<u8> vertices(4 * config.shaderConfig.vtxSize), array(4096);
    Render({.primitive = primitive, .vertices = vertices, .array = array});
    // Stops at the first bad round and prints its shader, as the device's message alone doesn't
    // show the state behind it.
    if (HasFailure())
      FAIL() << "round " << round << "\n" << gx::build_shader_text(config.shaderConfig);
  }
  gx::g_perPixelLighting = false;
}

// Turns on many features together so that the uniform block gets large, then draws a single line
// with it.
TEST(Generator, DrawsWithEverythingAtOnce) {
  ResetState();
  gx::GXState& state = g_gxState;
  AddAttribute(GX_VA_PNMTXIDX, GXCompCnt{0}, GX_U8);
  AddAttribute(GX_VA_TEX0MTXIDX, GXCompCnt{0}, GX_U8);
  state.numTexGens = 8;
  state.numTevStages = 16;
  state.numIndStages = 1;
  state.dualTexReg = 1;
  for (u32 i = 0; i < 8; ++i) state.tcgs[i].postMtx = GX_PTTEXMTX0;
  for (u32 i = 0; i < 16; ++i) {
    gx::TevStage& stage = state.tevStages[i];
    stage.colorA = GX_CC_KONST;
    stage.colorB = GX_CC_TEXC;
    stage.colorC = GX_CC_RASC;
    // The first four stages read 0, 2, 4 and 6, the colours of the four registers in turn.
    // Meanwhile outReg runs 3, 2, 1, 0 and repeats, so each register is written four times in 16
    // stages.
    stage.colorD = i < 4 ? 2 * i : u32{GX_CC_ZERO};
    stage.colorOp.outReg = 3 - i % 4;
    // Sixteen stages over eight maps: each map and its coordinate serve two stages.
    stage.texCoordId = stage.texMapId = i % 8;
    stage.channelId = GX_COLOR0A0 + i % 2;
    stage.indTexMtxId = GX_ITM_0;
  }
  for (gx::ColorChannelConfig& channel : state.colorChannelConfig) channel.lightingEnabled = true;
  state.fog.type = GX_FOG_PERSP_LIN;
  state.dstAlpha = 7;
  gx::PipelineConfig config;
  gx::populate_pipeline_config(config, GX_LINES, GX_VTXFMT0);
  // Guards the test itself: with a smaller block the draw would no longer show that a large one
  // works.
  EXPECT_GT(gx::build_shader_info(config.shaderConfig).uniformSize, 3840);
  const std::vector<u8> vertices(2 * config.shaderConfig.vtxSize);
  Render({.primitive = GX_LINES, .vertices = vertices, .count = 2});
}

TEST(Generator, TheUniformBlockHoldsOnlyWhatIsRead) {
  struct Case {
    const char* name;
    void (*setUp)(gx::ShaderConfig&);
    u32 size;
  };
  // The first case adds up to 240 bytes, and the sums that start with 240 add to it what the
  // feature needs. With a matrix index in the vertex, 20 matrices of 48 bytes take the place of
  // the two single ones: 144 + 960 = 1104. A register costs 16 bytes only if its starting value
  // can be read.
  const Case kCases[] = {
      {"nothing but a position", [](gx::ShaderConfig&) {}, 80 + 64 + 48 + 48},
      {"a texture",
       [](gx::ShaderConfig& config) {
         config.numTexGens = 1;
         config.tevStages[0].colorD = GX_CC_TEXC;
         config.tevStages[0].texMapId = config.tevStages[0].texCoordId = 0;
       },
       240 + 16 + 16},
      {"a register that is read before it is written",
       [](gx::ShaderConfig& config) {
         config.tevStages[0].colorD = GX_CC_CPREV;
         config.numTevStages = 2;
         config.tevStages[1].colorD = GX_CC_CPREV;
       },
       240 + 16},
      {"a register that is written first",
       [](gx::ShaderConfig& config) {
         config.numTevStages = 2;
         config.tevStages[1].colorD = GX_CC_CPREV;
       },
       240},
      {"all position matrices",
       [](gx::ShaderConfig& config) { config.attrs[GX_VA_PNMTXIDX].type = GX_DIRECT; },
       80 + 64 + 20 * 48},
      {"a lit channel",
       [](gx::ShaderConfig& config) {
         config.tevStages[0].colorD = GX_CC_RASC;
         config.tevStages[0].channelId = GX_COLOR0A0;
         config.colorChannels[0].lightingEnabled = true;
       },
       240 + 656 + 3 * 16},
  };
  for (const Case& c : kCases) {
    // Each case starts from a new config with one stage and a direct position. Neither g_gxState
    // nor the device is involved.
    gx::ShaderConfig config;
    config.numTevStages = 1;
    config.attrs[GX_VA_POS].type = GX_DIRECT;
    c.setUp(config);
    const gx::ShaderInfo info = gx::build_shader_info(config);
    EXPECT_EQ(info.uniformSize, c.size) << c.name;
  }
}

// The selectors change between draws while the rest of the state stays, so a constant kept from
// the draw before would show up as a wrong colour.
TEST(Generator, KonstantsComeFromTheLiveSelectors) {
  ResetState();
  g_gxState.kcolors[2] = {0.2f, 0.4f, 0.6f, 0.8f};
  g_gxState.tevStages[0].colorD = GX_CC_KONST;
  g_gxState.tevStages[0].alphaD = GX_CA_KONST;
  struct Case {
    u32 color, alpha;
    Rgba expected;
  };
  // Low selectors are fractions in eighths, falling from 1 at 0 to 1/8 at 7: colour 3 is 5/8 of
  // 255, or 159, and alpha 7 is 32. Colour 14 is the whole of constant 2, alpha 18 its red (51),
  // and 30 its alpha (204). Selector 8 is expected to give 0.
  constexpr Case kCases[] = {
      {0, 7, {255, 255, 255, 32}},    {3, 4, {159, 159, 159, 128}}, {14, 18, {51, 102, 153, 51}},
      {30, 30, {204, 204, 204, 204}}, {8, 8, {0, 0, 0, 0}},
  };
  for (const Case& c : kCases) {
    g_gxState.tevStages[0].kcSel = c.color;
    g_gxState.tevStages[0].kaSel = c.alpha;
    EXPECT_EQ(RenderQuad().Middle(), c.expected) << c.color << " " << c.alpha;
  }
}

TEST(ShaderLights, AreRepairedNotRejected) {
  struct Case {
    gx::Vec4 dir, distAtt, expectedDir, expectedDistAtt;
  };
  // A direction without length can't be normalised and stays as it is, w included, while an
  // attenuation of all zeros gets a tiny constant term so that dividing by it stays finite. In the
  // second case (0, 3, 4) has length 5 and becomes (0, 0.6, 0.8); its attenuation has a term
  // already and isn't touched.
  constexpr Case kCases[] = {
      {{0, 0, 0, 5}, {0, 0, 0, 0}, {0, 0, 0, 5}, {1e-5f, 0, 0, 0}},
      {{0, 3, 4, 0}, {0, 1, 0, 0}, {0, 0.6f, 0.8f, 0}, {0, 1, 0, 0}},
  };
  for (const Case& c : kCases) {
    gx::Light light;
    light.dir = c.dir;
    light.distAtt = c.distAtt;
    light = gx::prepare_shader_light(light);
    EXPECT_EQ(light.dir, c.expectedDir);
    EXPECT_EQ(light.distAtt, c.expectedDistAtt);
  }
}

}  // namespace
}  // namespace ochre::test
