// Pure arithmetic of sizes: how large the game is drawn and where its picture lies in the window.
#include <gtest/gtest.h>

#include "ochre/device/device.h"
#include "ochre/window/frame_buffer_size.h"

namespace {

using ochre::gfx::Size;
using ochre::webgpu::Viewport;

TEST(Sizes, FrameBufferFollowsWindowGameAndPlayer) {
  struct Case {
    const char* name;
    // In the order of the cases: a multiple of the game's size, where 0 follows the window;
    // whether the picture's shape is kept apart from the window's; and whether that shape is 16:9.
    ochre::window::FrameBufferRules rules;
    Size window, configured, expected;
  };
  // Fitting 640 by 528 into 1080 lines gives 1080 * 640 / 528 = 1309. Twice the size at 16:9 gives
  // 1056 lines and 1877 columns. A game 1280 wide keeps its width and grows to 720 lines instead.
  // At 100 by 1000, a width of 640 would ask for 6400 lines, but the result stops at 2160.
  const Case cases[] = {
      {"fits the window", {0, true, false}, {1920, 1080}, {640, 528}, {1309, 1080}},
      {"never smaller than the game's", {0, true, false}, {320, 240}, {640, 528}, {640, 528}},
      {"three times", {3, true, false}, {1920, 1080}, {640, 528}, {1920, 1584}},
      {"wide, scaled", {2, true, true}, {1920, 1080}, {640, 528}, {1877, 1056}},
      {"wide game, scaled", {1, true, true}, {1920, 1080}, {1280, 528}, {1280, 720}},
      {"wide in a square window", {0, true, true}, {1000, 1000}, {640, 528}, {1000, 563}},
      {"the window's shape", {1, false, false}, {1920, 1080}, {640, 528}, {939, 528}},
      {"a narrow window's shape", {1, false, false}, {100, 1000}, {640, 528}, {640, 2160}},
      {"the window itself", {0, false, false}, {801, 603}, {640, 528}, {801, 603}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(frame_buffer_size(c.rules, c.window, c.configured), c.expected) << c.name;
  }
}

TEST(Sizes, RenderTargetsStayWithinTheBudget) {
  struct Case {
    Size wanted;
    u32 maximum;
    Size expected;
  };
  // A side of 16384 is halved to 8192 although the maximum allows it. The second and third results
  // keep their shape and end just below 33.2 million pixels. With a maximum of 0 the size passes
  // unchanged.
  const Case cases[] = {{{16384, 4000}, 16384, {8192, 2000}},
                        {{8000, 5000}, 8192, {7285, 4553}},
                        {{10000, 5000}, 16384, {8145, 4072}},
                        {{4096, 1024}, 2048, {2048, 512}},
                        {{1280, 1056}, 0, {1280, 1056}}};
  for (const Case& c : cases)
    EXPECT_EQ(ochre::webgpu::limit_render_size(c.wanted, c.maximum), c.expected);
}

TEST(Sizes, PictureKeepsItsShapeInTheWindow) {
  struct Case {
    u32 width, height;
    f32 aspect;
    Viewport expected;
  };
  // At 4:3, 1080 lines take 1440 columns, which leaves (1920 - 1440) / 2 = 240 on the left. An
  // empty window or a negative aspect gives a viewport of zeros, depth range included.
  const Case cases[] = {{1920, 1080, 4.0f / 3, {240, 0, 1440, 1080, 0, 1}},
                        {1280, 1024, 16.0f / 9, {0, 152, 1280, 720, 0, 1}},
                        {0, 1080, 1, {0, 0, 0, 0, 0, 0}},
                        {1920, 1080, -1, {0, 0, 0, 0, 0, 0}}};
  for (const Case& c : cases) {
    EXPECT_EQ(ochre::webgpu::calculate_present_viewport_for_aspect(c.width, c.height, c.aspect),
              c.expected)
        << c.width;
  }
}

TEST(Sizes, SurfaceFormatLosesItsGamma) {
  // The vector is a parameter and so outlives the call that reads its memory. The cast relies on
  // the C struct and its C++ counterpart having the same layout.
  const auto best = [](std::vector<WGPUTextureFormat> formats) {
    WGPUSurfaceCapabilities offered{};
    offered.formatCount = formats.size();
    offered.formats = formats.data();
    return ochre::webgpu::best_surface_format(
        reinterpret_cast<const wgpu::SurfaceCapabilities&>(offered));
  };
  // The first format wins and loses its sRGB suffix, even though a plain one is offered second.
  EXPECT_EQ(best({WGPUTextureFormat_BGRA8UnormSrgb, WGPUTextureFormat_RGBA8Unorm}),
            wgpu::TextureFormat::BGRA8Unorm);
  EXPECT_EQ(best({WGPUTextureFormat_RGBA16Float}), wgpu::TextureFormat::RGBA16Float);
  EXPECT_EQ(best({}), wgpu::TextureFormat::Undefined);
}

}  // namespace
