// Copies of the frame buffer into textures, and the clears that follow them.
#include <gtest/gtest.h>

#include "ochre/pass/recording.h"
#include "ochre/texture/texture_factory.h"
#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

using ochre::gfx::ResolveRequest;
using test::Color;
using test::CommandBytes;
using test::Picture;
using test::TestRenderer;

// Bit 0 turns the depth test on, the comparison follows from bit 1, and bit 4 lets depth be
// written.
constexpr u32 kDepthAlwaysWritten = 1 | GX_ALWAYS << 1 | 1 << 4;

// Upper half orange at a quarter of the depth, lower half blue at three quarters.
CommandBytes TwoHalves() {
  CommandBytes commands;
  commands.FlatState().Bp(0x40, kDepthAlwaysWritten);
  commands.FlatRectangle(0, 0, 640, 264, 0.25, 0xC86432FF);
  commands.FlatRectangle(0, 264, 640, 264, 0.75, 0x0000FF80);
  return commands;
}

struct CopyCase {
  const char* name;
  u32 format;
  std::array<f32, 4> source;
  u32 width, height;
  bool half;
  // Weights in 64ths for the row above, the row itself and the row below; without a value no
  // filter is applied.
  std::optional<std::array<u32, 3>> taps;
  bool opaque;
  Color upper, lower;  // in the middle of the target's halves
};

const CopyCase kCases[] = {
    {"direct",
     GX_TF_RGBA8,
     {0, 0, 640, 528},
     640,
     528,
     false,
     {},
     false,
     {200, 100, 50, 255},
     {0, 0, 255, 128}},
    {"part",
     GX_TF_RGBA8,
     {16, 200, 64, 128},
     64,
     128,
     false,
     {},
     false,
     {200, 100, 50, 255},
     {0, 0, 255, 128}},
    {"scaled",
     GX_TF_RGBA8,
     {0, 0, 640, 528},
     100,
     50,
     false,
     {},
     false,
     {200, 100, 50, 255},
     {0, 0, 255, 128}},
    {"half",
     GX_TF_RGBA8,
     {0, 0, 640, 528},
     320,
     264,
     true,
     {},
     false,
     {200, 100, 50, 255},
     {0, 0, 255, 128}},
    {"opaque",
     GX_TF_RGBA8,
     {0, 0, 640, 528},
     640,
     528,
     false,
     {},
     true,
     {200, 100, 50, 255},
     {0, 0, 255, 255}},
    {"darkened",
     GX_TF_RGBA8,
     {0, 0, 640, 528},
     640,
     528,
     false,
     {{0, 32, 0}},
     false,
     {100, 50, 25, 255},
     {0, 0, 127, 128}},
    {"red",
     GX_CTF_R8,
     {0, 0, 640, 528},
     640,
     528,
     false,
     {},
     false,
     {200, 200, 200, 200},
     {0, 0, 0, 0}},
    {"alpha",
     GX_CTF_A8,
     {0, 0, 640, 528},
     640,
     528,
     false,
     {},
     false,
     {255, 255, 255, 255},
     {128, 128, 128, 128}},
    {"depth",
     GX_TF_Z24X8,
     {0, 0, 640, 528},
     640,
     528,
     false,
     {},
     false,
     {64, 0, 0, 255},
     {192, 0, 0, 255}},
};

class CopyPass : public testing::TestWithParam<u32> {};  // samples

TEST_P(CopyPass, PutsThePictureIntoATexture) {
  TestRenderer renderer({.msaa = GetParam()});
  for (const CopyCase& c : kCases) {
    SCOPED_TRACE(c.name);
    renderer.BeginFrame();
    renderer.Decode(TwoHalves());
    // Formats other than RGBA8 need a target made for conversion, so the kind of texture has to
    // agree with the format in the request.
    const bool converted = c.format != GX_TF_RGBA8;
    ResolveRequest request;
    request.target = converted
                         ? ochre::gfx::new_conv_texture(c.width, c.height, c.format, c.name)
                         : ochre::gfx::new_render_texture(c.width, c.height, c.format, c.name);
    request.rect = {0, 0, 640, 528};
    request.format = c.format;
    request.source = c.source;
    request.half = c.half;
    request.taps = c.taps;
    request.opaque = c.opaque;
    ochre::gfx::resolve_pass(request);
    renderer.EndFrame();
    const Picture copy = test::ReadTexture(request.target->texture);
    const auto near = [&](const Color& seen, const Color& wanted) {
      // The bytes are widened to int before subtracting, so a difference may be negative and both
      // directions are tested.
      const auto close = [](u8 a, u8 b) { return a - b <= 1 && b - a <= 1; };
      return close(seen.r, wanted.r) && close(seen.g, wanted.g) && close(seen.b, wanted.b) &&
             close(seen.a, wanted.a);
    };
    // Where a triangle's depth ends up in the low bytes is the GPU's affair.
    Color upper = copy.At(c.width / 2, c.height / 4);
    Color lower = copy.At(c.width / 2, c.height * 3 / 4);
    if (c.format == GX_TF_Z24X8) upper.g = upper.b = lower.g = lower.b = 0;
    EXPECT_TRUE(near(upper, c.upper)) << upper;
    EXPECT_TRUE(near(lower, c.lower)) << lower;
  }
}

TEST_P(CopyPass, ClearsOnlyWhatWasAskedInsideTheRectangle) {
  struct ClearCase {
    bool color, alpha, depth;
    Color inside;
  };
  const ClearCase cases[] = {
      {true, false, false, {255, 255, 0, 255}},
      {false, true, false, {200, 100, 50, 64}},
      {true, true, false, {255, 255, 0, 64}},
      // Behind the orange half, but in front of what was cleared to far away.
      {false, false, true, {0, 255, 0, 255}}};
  TestRenderer renderer({.msaa = GetParam()});
  for (const ClearCase& c : cases) {
    renderer.BeginFrame();
    renderer.Decode(TwoHalves());
    ResolveRequest request;
    request.target = ochre::gfx::new_render_texture(640, 528, GX_TF_RGBA8, "copy");
    // Covers columns 100 to 149. The height of 1000 goes beyond the 528 rows and has to be cut to
    // the frame buffer.
    request.rect = {100, 0, 50, 1000};
    request.source = {{0, 0, 640, 528}};
    request.clearColor = c.color;
    request.clearAlpha = c.alpha;
    request.clearDepth = c.depth;
    request.color = {1, 1, 0, 64.0f / 255};
    // Depth is stored reversed here, so 0 is the far end.
    request.depth = 0;
    ochre::gfx::resolve_pass(request);
    CommandBytes behind;
    // Green at depth 0.5 is behind the orange at 0.25 and fails the test there. It can show only
    // where the clear moved the depth to the far end, which makes a cleared depth visible as
    // colour.
    behind.Bp(0x40, 1 | GX_LEQUAL << 1 | 1 << 4).FlatRectangle(0, 0, 640, 100, 0.5, 0x00FF00FF);
    renderer.Decode(behind);
    renderer.EndFrame();
    const Picture picture = renderer.FrameBuffer();
    EXPECT_EQ(picture.At(125, 50), c.inside);
    // Not the pixel at the edge: the software driver cuts some of its four samples.
    EXPECT_EQ(picture.At(98, 50), (Color{200, 100, 50, 255}));
    EXPECT_EQ(picture.At(150, 50), (Color{200, 100, 50, 255}));
    // The copy is made before the clear, so it still has the orange that the frame buffer lost.
    EXPECT_EQ(test::ReadTexture(request.target->texture).At(125, 50), (Color{200, 100, 50, 255}));
  }
}

TEST_P(CopyPass, CopiesEveryBitOfTheDepth) {
  TestRenderer renderer({.msaa = GetParam()});
  for (const u32 depth : {0u, 1u, 0x7FFFFFu, 0x800001u, 0xABCDEFu, 0xFFFFFFu}) {
    renderer.BeginFrame();
    ResolveRequest clear;
    clear.target = ochre::gfx::new_render_texture(640, 528, GX_TF_RGBA8, "picture");
    clear.rect = {0, 0, 640, 528};
    clear.clearDepth = true;
    // Turns the wanted value into the reversed depth. Dividing by 2 to the 24th and subtracting
    // from 1 are both exact in a 32-bit float for these values, so a wrong bit can't come from
    // rounding here.
    clear.depth = 1 - static_cast<f32>(depth) / 16777216;
    // Only the clear matters in this first request. It must come before the second one, which
    // reads the depth that it left.
    ochre::gfx::resolve_pass(clear);
    ResolveRequest copy;
    copy.target = ochre::gfx::new_conv_texture(640, 528, GX_TF_Z24X8, "depth");
    copy.rect = clear.rect;
    copy.format = GX_TF_Z24X8;
    ochre::gfx::resolve_pass(copy);
    renderer.EndFrame();
    const Color seen = test::ReadTexture(copy.target->texture).At(320, 264);
    // Red has the high byte, green the middle and blue the low one: 0x800001 is read back as 0x80,
    // 0 and 1.
    EXPECT_EQ(u32{seen.r} << 16 | u32{seen.g} << 8 | seen.b, depth);
  }
}

INSTANTIATE_TEST_SUITE_P(Samples, CopyPass, testing::Values(1, 4));

}  // namespace
