// What happens between the combiner and the frame buffer: alpha test, fog, depth textures,
// blending.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "tests/ochre/shader/draw_bench.h"

namespace ochre::test {
namespace {

using gx::g_gxState;

// The alpha test uses a pixel's index as its alpha, which works only while this count does not
// exceed the 256 values of a u8.
constexpr u32 kPixels = kTargetSize * kTargetSize;

// The stage passes register 0.
void DrawRegister(const gx::Vec4& color) {
  g_gxState.tevStages[0].colorD = GX_CC_C0;
  g_gxState.tevStages[0].alphaD = GX_CA_A0;
  // Index 1 holds register 0, because index 0 belongs to the register that carries the previous
  // stage's result.
  g_gxState.colorRegs[1] = color;
}

// The stage passes texture 0, one texel a pixel.
void DrawTexture(std::span<const Rgba> texels) {
  AddAttribute(GX_VA_TEX0, GX_TEX_ST, GX_F32);
  g_gxState.numTexGens = 1;
  // The scale fields hold the size less one.
  g_gxState.texCoordScales[0].sizeS = g_gxState.texCoordScales[0].sizeT = kTargetSize - 1;
  g_gxState.tevStages[0].colorD = GX_CC_TEXC;
  g_gxState.tevStages[0].alphaD = GX_CA_TEXA;
  g_gxState.tevStages[0].texCoordId = g_gxState.tevStages[0].texMapId = 0;
  SetTexture(0, kTargetSize, kTargetSize, texels);
}

// Call DrawTexture first: the two floats per vertex fill the coordinate attribute that it adds.
Picture RenderTextured(f32 z = -0.5f) {
  return RenderQuad(z, [](VertexBytes& vertex, f32 u, f32 v) { vertex.F32({u, v}); });
}

bool Compare(u32 comparison, u32 alpha, u32 ref) {
  // Ordered by the GX comparison codes, from GX_NEVER at 0 to GX_ALWAYS at 7, so the code is the
  // index.
  const bool outcomes[] = {false, alpha<ref, alpha == ref, alpha <= ref, alpha> ref, alpha != ref,
                           alpha >= ref, true};
  return outcomes[comparison];
}

TEST(PixelOutput, AlphaTestKeepsExactlyThePassingAlphas) {
  std::array<Rgba, kPixels> texels;
  // White texels whose alpha is their own index, so a single picture tries the whole range and a
  // red of 255 marks a pixel that passed.
  for (u32 i = 0; i < kPixels; ++i) texels[i] = {255, 255, 255, static_cast<u8>(i)};
  std::mt19937 engine(9);
  const auto random = [&engine] { return static_cast<u32>(engine()); };
  // Both ends of the range, and two neighbours that expose a comparison off by one.
  constexpr u32 kRefs[] = {0, 255, 100, 101};
  for (u32 round = 0; round < 48; ++round) {
    ResetState();
    DrawTexture(texels);
    // The operator follows the round, so each of the four is tried 12 times while the comparisons
    // and references are drawn at random.
    const gx::AlphaCompare test{random() % 8, kRefs[random() % 4], round % 4, random() % 8,
                                kRefs[random() % 4]};
    g_gxState.alphaCompare = test;
    const Picture picture = RenderTextured();
    for (u32 alpha = 0; alpha < kPixels; ++alpha) {
      const bool first = Compare(test.comp0, alpha, test.ref0),
                 second = Compare(test.comp1, alpha, test.ref1);
      // In the order of the operator codes: and, or, exclusive or, and its inverse.
      const bool outcomes[] = {first && second, first || second, first != second, first == second};
      ASSERT_EQ(picture.color[alpha].r == 255, outcomes[test.op])
          << "alpha " << alpha << ": " << test.comp0 << " " << test.ref0 << ", op " << test.op
          << ", " << test.comp1 << " " << test.ref1;
    }
  }
}

TEST(PixelOutput, AlphaTestSeesTheWrappedAlpha) {
  ResetState();
  // As an 8-bit value 256 wraps to 0, which fails "greater than 0", so the pixel keeps the empty
  // background. Clamped to 255 it would have passed.
  DrawRegister({1, 1, 1, 256 / 255.f});
  g_gxState.tevStages[0].alphaOp.clamp = false;
  g_gxState.alphaCompare = {GX_GREATER, 0, GX_AOP_AND, GX_ALWAYS, 0};
  EXPECT_EQ(RenderQuad().Middle(), (Rgba{0, 0, 0, 0}));
}

// The low three bits choose the curve, and bit 3 tells the projection. At f = 0.5 the types 4 to 7
// give 0.9375, 0.75, 0.0625 and 0.25; type 2 falls to the default and stays linear.
f64 Curve(u32 type, f64 f) {
  switch (type & 7) {
    case 4: return 1 - std::exp2(-8 * f);
    case 5: return 1 - std::exp2(-8 * f * f);
    case 6: return std::exp2(-8 * (1 - f));
    case 7: return std::exp2(-8 * (1 - f) * (1 - f));
    default: return f;
  }
}

TEST(PixelOutput, FogFollowsItsCurves) {
  // Black fades to white, so a pixel shows the share of the fog.
  for (const u32 type : {2, 4, 5, 6, 7, 10, 12, 13, 14, 15}) {
    for (const f32 depth : {0.25f, 0.5f, 0.75f}) {
      ResetState();
      DrawRegister({0, 0, 0, 1});
      gx::FogState& fog = g_gxState.fog;
      fog.type = type;
      fog.color = {1, 1, 1, 1};
      const bool orthographic = (type & 8) != 0;
      fog.aBits = std::bit_cast<u32>(orthographic ? 1.f : 0.25f);
      fog.bMagnitude = 9'000'000;
      fog.bShift = 1;
      fog.c = 0.125f;
      const f64 z = depth * 16777216.0;
      // An orthographic depth is used directly, since A is 1. In perspective, depth 0.5 gives z =
      // 8388608, halved by the shift to 4194304, and 4194304 / (9000000 - 4194304) is about 0.873.
      // Subtracting C leaves 0.748. At depth 0.75 the result passes 1 and is clamped.
      const f64 eye = orthographic ? depth : 0.25 * 16777216.0 / (9'000'000 - std::floor(z / 2));
      const f64 share = Curve(type, std::clamp(eye - 0.125, 0.0, 1.0));
      // The quad's z is the game's depth minus 1, so depth 0.25 is drawn at -0.75.
      EXPECT_NEAR(RenderQuad(depth - 1).Middle().r, share * 255, 1)
          << "type " << type << " depth " << depth;
    }
  }
}

TEST(PixelOutput, FogRangeGrowsTowardsTheEdges) {
  ResetState();
  DrawRegister({0, 0, 0, 1});
  gx::FogState& fog = g_gxState.fog;
  fog.type = GX_FOG_ORTHO_LIN;
  fog.color = {1, 1, 1, 1};
  // Depth 0.5 times an A of 0.5 gives the share of 0.25 that the range factor then enlarges.
  fog.aBits = std::bit_cast<u32>(0.5f);
  g_gxState.xfViewport[0] = kTargetSize / 2;
  // Bit 10 switches the range adjustment on, and the low bits hold the centre column offset by
  // 342.
  g_gxState.fogRange[0] = 1 << 10 | (342 + kTargetSize / 2);          // the middle of the screen
  // Two K values share each register, 12 bits apart, and 64 stands for 1.
  for (u32 i = 1; i < 6; ++i) g_gxState.fogRange[i] = 64 << 12 | 64;  // every K is 1
  const Picture picture = RenderQuad(-0.5f);
  for (const u32 x : {0u, 4u, 8u, 15u}) {
    // Measured at the pixel's centre, from -1 to 1 across the target. On a target 16 pixels wide,
    // column 0 lies at -0.9375 and its fog grows by a factor of about 1.37.
    const f64 offset = 2 * (x + 0.5) / kTargetSize - 1;
    EXPECT_NEAR(picture.At(x, 8).r, 0.25 * std::sqrt(offset * offset + 1) * 255, 1) << x;
  }
}

TEST(PixelOutput, TexelsReplaceOrMoveTheDepth) {
  constexpr Rgba kTexel{0x12, 0x34, 0x56, 0x78};
  struct Case {
    u32 op, format, bias;
    u32 depth;  // of 24 bits, with the quad at 0.5
  };
  // Format 0 reads the alpha byte, format 1 puts alpha above red, and format 2 reads red, green
  // and blue. Sums wrap at 24 bits: 0x78 + 0xFFFFFF gives 0x77, and 0x800000 + 0x123456 + 0x800000
  // gives 0x123456.
  constexpr Case kCases[] = {
      {GX_ZT_REPLACE, 0, 0, 0x78},        {GX_ZT_REPLACE, 1, 0, 0x7812},
      {GX_ZT_REPLACE, 2, 0, 0x123456},    {GX_ZT_REPLACE, 2, 1, 0x123457},
      {GX_ZT_REPLACE, 0, 0xFFFFFF, 0x77}, {GX_ZT_ADD, 2, 0, 0x923456},
      {GX_ZT_ADD, 2, 0x800000, 0x123456},
  };
  std::array<Rgba, kPixels> texels;
  texels.fill(kTexel);
  for (const Case& c : kCases) {
    ResetState();
    DrawTexture(texels);
    g_gxState.zTexOp = c.op;
    g_gxState.zTexFormat = c.format;
    g_gxState.zTexBias = c.bias;
    const Picture picture = RenderTextured();
    // The buffer is reversed, so the game's depth is 1 minus the stored value, scaled to 24 bits.
    EXPECT_EQ(static_cast<u32>(std::lround((1 - f64{picture.MiddleDepth()}) * 16777216)), c.depth)
        << c.op << " " << c.format << " " << c.bias;
    EXPECT_EQ(picture.Middle(), kTexel);

    // Blending with the texel's alpha while another is stored.
    g_gxState.blendMode = GX_BM_BLEND;
    g_gxState.blendFacSrc = GX_BL_SRCALPHA;
    g_gxState.blendFacDst = GX_BL_ZERO;
    g_gxState.dstAlpha = 0;
    const Picture blended = RenderTextured();
    // The blended draw must write the same depth, even though its alpha is now handled in two
    // ways.
    EXPECT_EQ(blended.MiddleDepth(), picture.MiddleDepth());
    // The factor is the texel's alpha: 86 * 120 / 255 is about 40. Had the stored alpha of 0 been
    // used, blue would be 0.
    EXPECT_NEAR(blended.Middle().b, kTexel.b * kTexel.a / 255.0, 1);
    EXPECT_EQ(blended.Middle().a, 0);
  }
}

TEST(PixelOutput, BlendsWithTheFrameBuffer) {
  constexpr Rgba kBackground{200, 100, 40, 51};
  const gx::Vec4 kSource{100 / 255.f, 50 / 255.f, 1, 102 / 255.f};  // alpha 0.4 over alpha 0.2
  struct Case {
    const char* name;
    u32 mode, source, target, logic, pixelFormat;
    s32 dstAlpha;
    Rgba expected;
  };
  ResetState();  // the device must be there to say what it can do
  // For "alpha", red is 100 * 0.4 + 200 * 0.6 = 160 and alpha is 102 * 0.4 + 51 * 0.6, about 71.
  // "Subtract" takes the source from the target and stops at 0, as blue shows with 40 - 255. With
  // GX_PF_RGB8_Z24 a target alpha factor counts as 1, and the buffer's 51 stays. Where two colours
  // cannot be blended, the constant 60 ends up as 60 * 0.4 = 24.
  const Case kCases[] = {
      {"replace", GX_BM_NONE, 0, 0, 0, GX_PF_RGBA6_Z24, -1, {100, 50, 255, 102}},
      {"alpha",
       GX_BM_BLEND,
       GX_BL_SRCALPHA,
       GX_BL_INVSRCALPHA,
       0,
       GX_PF_RGBA6_Z24,
       -1,
       {160, 80, 126, 71}},
      {"modulate", GX_BM_BLEND, GX_BL_DSTCLR, GX_BL_ZERO, 0, GX_PF_RGBA6_Z24, -1, {78, 20, 40, 20}},
      {"stored alpha",
       GX_BM_BLEND,
       GX_BL_DSTALPHA,
       GX_BL_ZERO,
       0,
       GX_PF_RGBA6_Z24,
       -1,
       {20, 10, 51, 20}},
      {"no stored alpha",
       GX_BM_BLEND,
       GX_BL_DSTALPHA,
       GX_BL_ZERO,
       0,
       GX_PF_RGB8_Z24,
       -1,
       {100, 50, 255, 51}},
      {"subtract", GX_BM_SUBTRACT, 0, 0, 0, GX_PF_RGB8_Z24, -1, {100, 50, 0, 51}},
      {"clear", GX_BM_LOGIC, 0, 0, GX_LO_CLEAR, GX_PF_RGB8_Z24, -1, {0, 0, 0, 51}},
      {"keep", GX_BM_LOGIC, 0, 0, GX_LO_NOOP, GX_PF_RGB8_Z24, -1, {200, 100, 40, 51}},
      {"or", GX_BM_LOGIC, 0, 0, GX_LO_OR, GX_PF_RGB8_Z24, -1, {200, 100, 255, 51}},
      {"constant alpha, from the shader",
       GX_BM_NONE,
       0,
       0,
       0,
       GX_PF_RGBA6_Z24,
       128,
       {100, 50, 255, 128}},
      {"constant alpha while blending with the computed one",
       GX_BM_BLEND,
       GX_BL_SRCALPHA,
       GX_BL_INVSRCALPHA,
       0,
       GX_PF_RGBA6_Z24,
       60,
       {160, 80, 126, gx::g_blendsTwoColors ? u8{60} : u8{24}}},
      {"constant alpha 0, by blending",
       GX_BM_BLEND,
       GX_BL_SRCALPHA,
       GX_BL_ZERO,
       0,
       GX_PF_RGBA6_Z24,
       0,
       {40, 20, 102, 0}},
  };
  for (const Case& c : kCases) {
    ResetState();
    DrawRegister(kSource);
    g_gxState.blendMode = c.mode;
    g_gxState.blendFacSrc = c.source;
    g_gxState.blendFacDst = c.target;
    g_gxState.blendOp = c.logic;
    g_gxState.pixelFormat = c.pixelFormat;
    g_gxState.dstAlpha = c.dstAlpha;
    // No attributes are added, so the vertex callback has nothing to write. The background is what
    // the blend reads as its target.
    const Rgba seen = RenderQuad(
                          -0.5f, [](VertexBytes&, f32, f32) {}, kBackground)
                          .Middle();
    EXPECT_NEAR(seen.r, c.expected.r, 1) << c.name;
    EXPECT_NEAR(seen.g, c.expected.g, 1) << c.name;
    EXPECT_NEAR(seen.b, c.expected.b, 1) << c.name;
    EXPECT_NEAR(seen.a, c.expected.a, 1) << c.name;
  }
}

TEST(PixelOutput, DepthComparesAgainstTheReversedBuffer) {
  // The buffer holds the far plane, which is depth 1 for the game.
  constexpr bool kPasses[] = {false, true, false, true, false, true, false, true};
  for (u32 function = GX_NEVER; function <= GX_ALWAYS; ++function) {
    ResetState();
    DrawRegister({1, 1, 1, 1});
    g_gxState.depthFunc = function;
    const Picture picture = RenderQuad(-0.75f);
    EXPECT_EQ(picture.Middle().r == 255, kPasses[function]) << function;
    // A pass stores 1 - 0.25 = 0.75, and a failure leaves the far plane's 0.
    EXPECT_FLOAT_EQ(picture.MiddleDepth(), kPasses[function] ? 0.75f : 0.f) << function;
  }
  // The function is still GX_ALWAYS from the last round, so only this switch can account for the
  // missing depth write.
  g_gxState.depthCompare = false;  // a comparison that is off writes nothing either
  const Picture uncompared = RenderQuad(-0.75f);
  EXPECT_EQ(uncompared.Middle().r, 255);
  EXPECT_EQ(uncompared.MiddleDepth(), 0);
}

}  // namespace
}  // namespace ochre::test
