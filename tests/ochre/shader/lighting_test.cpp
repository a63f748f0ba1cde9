// The rasterised colour channels against the same arithmetic in doubles, per vertex and per pixel.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "tests/ochre/shader/draw_bench.h"

namespace ochre::test {
namespace {

using gx::g_gxState;
using Vec3 = std::array<f64, 3>;

// Already of unit length (0.36 + 0.64 = 1), so the model uses it in dot products without
// normalizing it.
constexpr Vec3 kNormal{0, 0.6, 0.8};

f64 Dot(const Vec3& a, const Vec3& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
Vec3 Scaled(const Vec3& a, f64 by) { return {a[0] * by, a[1] * by, a[2] * by}; }
Vec3 Normalized(const Vec3& a) { return Scaled(a, 1 / std::sqrt(Dot(a, a))); }
Vec3 ToVec3(const gx::Vec4& v) { return {v[0], v[1], v[2]}; }

// Everything is drawn at the origin, so a light's position is also its direction.
f64 LightTerm(const gx::ColorChannelConfig& channel, const gx::Light& light) {
  const Vec3 toLight = Normalized(ToVec3(light.pos));
  const Vec3 direction = Normalized(ToVec3(light.dir));
  const f64 distance = std::sqrt(Dot(ToVec3(light.pos), ToVec3(light.pos)));
  f64 attenuation = 1;
  // The cone polynomial in the cosine is divided by the falloff polynomial in the distance. A
  // negative quotient counts as no light.
  if (channel.attnFn == GX_AF_SPOT) {
    const f64 cosine = std::max(0.0, Dot(toLight, direction));
    attenuation = std::max(0.0, Dot(ToVec3(light.cosAtt), {1, cosine, cosine * cosine}) /
                                    Dot(ToVec3(light.distAtt), {1, distance, distance * distance}));
  } else if (channel.attnFn == GX_AF_SPEC) {
    // Here dir takes part as a half-angle vector against the normal, and the position only decides
    // whether the light is in front of the surface. Behind it the cosine drops to 0, which leaves
    // the constant terms of both polynomials.
    const f64 cosine = Dot(kNormal, toLight) >= 0 ? std::max(0.0, Dot(kNormal, direction)) : 0;
    const Vec3 powers{1, cosine, cosine * cosine};
    // With a diffuse function in use, the three denominator coefficients are scaled to unit length
    // first; without one they are taken as given.
    const Vec3 distAtt =
        channel.diffFn == GX_DF_NONE ? ToVec3(light.distAtt) : Normalized(ToVec3(light.distAtt));
    // Unlike the spot case, the same powers of the cosine feed both numerator and denominator; the
    // distance plays no part.
    attenuation = std::max(0.0, Dot(ToVec3(light.cosAtt), powers) / Dot(distAtt, powers));
  }
  const f64 diffuse = Dot(toLight, kNormal);
  if (channel.diffFn == GX_DF_NONE) return attenuation;
  // GX_DF_SIGN keeps a negative cosine, so a light behind the surface takes light away from the
  // sum in Expected.
  return attenuation * (channel.diffFn == GX_DF_SIGN ? diffuse : std::max(0.0, diffuse));
}

// The callers ask for red, green and blue from part 0 and for alpha from part 2, since colour and
// alpha are configured apart.
s32 Expected(u32 part, u32 component) {
  const gx::ColorChannelConfig& channel = g_gxState.colorChannelConfig[part];
  const gx::ColorChannelState& state = g_gxState.colorChannelState[part];
  const s32 material = static_cast<s32>(std::lround(state.matColor[component] * 255));
  if (!channel.lightingEnabled) return material;
  s32 light = static_cast<s32>(std::lround(state.ambColor[component] * 255));
  for (u32 i = 0; i < 8; ++i) {
    if (state.lightMask >> i & 1) {
      // Each light is rounded to a whole step before it is added, and the sum is clamped only
      // after the loop. A negative term can therefore still cancel a bright one: 200 + 100 - 60
      // gives 240, not 195.
      light += static_cast<s32>(std::lround(LightTerm(channel, g_gxState.lights[i]) *
                                            g_gxState.lights[i].color[component] * 255));
    }
  }
  light = std::clamp(light, 0, 255);
  // Adding the top bit stretches 255 to 256, so full light returns the material unchanged: 255 *
  // 256 >> 8 = 255.
  return material * (light + (light >> 7)) >> 8;
}

// Register colours only, shown as they are.
void ShowChannel() {
  // The reset wipes everything, so a test must set its channels and lights after this call.
  ResetState();
  AddAttribute(GX_VA_NRM, GX_NRM_XYZ, GX_F32);
  g_gxState.tevStages[0].colorD = GX_CC_RASC;
  g_gxState.tevStages[0].alphaD = GX_CA_RASA;
  g_gxState.tevStages[0].channelId = GX_COLOR0A0;
  // Shrinks the quad to a point for the lights, and back for the picture.
  for (u32 i = 0; i < 3; ++i) {
    g_gxState.pnMtx[0].pos[i][i] = 1e-5f;
    g_gxState.proj[i][i] = 1e5f;
  }
}

// Needs ShowChannel first: the three floats written per vertex are the normal attribute that it
// declares.
Rgba Shown() {
  return RenderQuad(-0.5f,
                    [](VertexBytes& vertex, f32, f32) {
                      vertex.F32({static_cast<f32>(kNormal[0]), static_cast<f32>(kNormal[1]),
                                  static_cast<f32>(kNormal[2])});
                    })
      .Middle();
}

// The lighting mode is a global outside the graphics state, so it is set before each test and put
// back to false afterwards, or later tests would inherit it.
class Lighting : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override { gx::g_perPixelLighting = GetParam(); }
  void TearDown() override { gx::g_perPixelLighting = false; }
};

TEST_P(Lighting, MatchesTheModel) {
  std::mt19937 random(5);
  // Both ends are reachable: 0 / 999 is 0 and 999 / 999 is 1.
  const auto unit = [&] { return static_cast<f32>(random() % 1000) / 999; };
  const auto signedUnit = [&] { return unit() * 2 - 1; };
  for (u32 round = 0; round < 36; ++round) {
    ShowChannel();
    for (gx::Light& light : g_gxState.lights) {
      light.pos = {signedUnit() * 3, signedUnit() * 3, signedUnit() * 3 + 0.1f, 0};
      light.dir = {signedUnit(), signedUnit(), signedUnit() + 0.1f, 0};
      light.color = {unit(), unit(), unit(), unit()};
      light.cosAtt = {unit(), unit(), unit(), 0};
      // The constant term is at least 0.5 and the others are not negative, so the divisions in
      // LightTerm cannot hit zero.
      light.distAtt = {0.5f + unit(), unit(), unit(), 0};
    }
    for (const u32 part : {0, 2}) {
      gx::ColorChannelConfig& channel = g_gxState.colorChannelConfig[part];
      channel.lightingEnabled = true;
      // The two remainders walk through all nine pairs of diffuse and attenuation function, and 36
      // rounds visit each pair four times with new numbers.
      channel.diffFn = round % 3;
      channel.attnFn = round / 3 % 3;
      gx::ColorChannelState& state = g_gxState.colorChannelState[part];
      state.matColor = {unit(), unit(), unit(), unit()};
      // Ambient light stays at or below one half, which leaves room for the lights to show before
      // the sum clamps at 255.
      state.ambColor = {unit() / 2, unit() / 2, unit() / 2, unit() / 2};
      // Both draws may pick the same bit, so one or two lights are on.
      state.lightMask = 1 << random() % 8 | 1 << random() % 8;
    }
    const Rgba seen = Shown();
    // A light's term on the edge between two values may fall either way.
    EXPECT_NEAR(seen.r, Expected(0, 0), 1) << "round " << round;
    EXPECT_NEAR(seen.g, Expected(0, 1), 1) << "round " << round;
    EXPECT_NEAR(seen.b, Expected(0, 2), 1) << "round " << round;
    EXPECT_NEAR(seen.a, Expected(2, 3), 1) << "round " << round;
  }
}

TEST_P(Lighting, MaterialProductIsThatOfTheConsole) {
  struct Case {
    f32 ambient;
    bool lit;
    f32 material;
    u8 expected;
  };
  // The unlit 0.5 rounds from 127.5 to 128 and skips the product. Ambient 127 has no top bit, so
  // 255 * 127 >> 8 = 126; ambient 128 becomes 129, and 255 * 129 >> 8 = 128.
  constexpr Case kCases[] = {{0, false, 0.5f, 128},
                             {1, true, 1, 255},
                             {127 / 255.f, true, 1, 126},
                             {128 / 255.f, true, 1, 128}};
  for (const Case& c : kCases) {
    ShowChannel();
    for (const u32 part : {0, 2}) {
      g_gxState.colorChannelConfig[part].lightingEnabled = c.lit;
      g_gxState.colorChannelState[part].matColor.fill(c.material);
      g_gxState.colorChannelState[part].ambColor.fill(c.ambient);
    }
    // Compared exactly, because a tolerance of 1 would hide the difference between these
    // roundings.
    EXPECT_EQ(Shown(), (Rgba{c.expected, c.expected, c.expected, c.expected}))
        << c.ambient << " " << c.material;
  }
}

// Runs every Lighting test twice, with the parameter false and then true.
INSTANTIATE_TEST_SUITE_P(PerVertexAndPerPixel, Lighting, testing::Bool());

TEST(VertexColors, ASingleColourFeedsChannel0) {
  struct Case {
    std::vector<GXAttr> present;
    u32 channel;
    Rgba expected;
  };
  constexpr Rgba kFirst{10, 20, 30, 40}, kWhite{255, 255, 255, 255};
  // A lone second colour moves down to channel 0 and leaves channel 1 white. With both present
  // each channel gets its own, and with none the result is white.
  const Case kCases[] = {
      {{GX_VA_CLR0}, GX_COLOR0A0, kFirst},
      {{GX_VA_CLR1}, GX_COLOR0A0, kFirst},
      {{GX_VA_CLR1}, GX_COLOR1A1, kWhite},
      {{GX_VA_CLR0, GX_VA_CLR1}, GX_COLOR1A1, {11, 21, 31, 41}},
      {{}, GX_COLOR0A0, kWhite},
  };
  for (const Case& c : kCases) {
    ResetState();
    for (const GXAttr attr : c.present) AddAttribute(attr, GX_CLR_RGBA, GX_RGBA8);
    g_gxState.tevStages[0].colorD = GX_CC_RASC;
    g_gxState.tevStages[0].alphaD = GX_CA_RASA;
    g_gxState.tevStages[0].channelId = c.channel;
    for (gx::ColorChannelConfig& channel : g_gxState.colorChannelConfig)
      channel.matSrc = GX_SRC_VTX;
    const Picture picture = RenderQuad(-0.5f, [&](VertexBytes& vertex, f32, f32) {
      // One RGBA group per declared colour, in the order they were added. The second is one higher
      // in every component, so 11, 21, 31, 41 identifies it.
      for (u32 i = 0; i < c.present.size(); ++i) vertex.U8({10 + i, 20 + i, 30 + i, 40 + i});
    });
    EXPECT_EQ(picture.Middle(), c.expected)
        << c.present.size() << " colours, channel " << c.channel;
  }
}

}  // namespace
}  // namespace ochre::test
