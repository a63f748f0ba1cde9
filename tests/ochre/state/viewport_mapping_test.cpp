// From the game's viewport and scissor to the render target's.
#include "ochre/pass/viewport_mapping.h"

#include "ochre/state/gx_state.h"
#include "tests/ochre/stream/fake_renderer.h"

namespace test {
namespace {

using namespace ochre::gx;
using ochre::gfx::ClipRect;
using ochre::webgpu::Viewport;

// The render target is twice the game's frame buffer in both directions, so each mapped edge and
// size is double the logical one, unless it is clamped or wrapped.
class ViewportMappingTest : public StreamTest {
 public:
  ViewportMappingTest() {
    g_renderer.frameBuffer = {640, 480};
    g_renderer.renderTarget = {1280, 960};
  }
};

TEST_F(ViewportMappingTest, MapsScissors) {
  struct Case {
    const char* name;
    ClipRect logical;
    s32 offsetX, offsetY;
    Viewport viewport;
    ClipRect expected;
    f32 left;  // of the mapped viewport
  };
  constexpr Viewport kWhole{0, 0, 640, 480, 0, 1};
  // Offsets are subtracted before scaling: in "moved", x 100 - 100 gives 0 and the viewport's left
  // edge (0 - 100) * 2 gives -200. With offset 400 the scissor covers -400 to 240, or 624 to 1264
  // when wrapped by 1024. An empty viewport takes the larger visible part, 240 wide and 480 in the
  // target; a viewport ten wide starts at 624, so the 16 columns up to 640 are kept, which makes x
  // 1248 and width 32.
  const Case cases[] = {
      {"plain", {10, 20, 100, 50}, 0, 0, kWhole, {20, 40, 200, 100}, 0},
      {"empty", {10, 20, 0, 50}, 0, 0, kWhole, {1280, 960, 0, 0}, 0},
      {"beyond the frame buffer", {-50, -50, 5000, 5000}, 0, 0, kWhole, {0, 0, 1280, 960}, 0},
      {"moved", {100, 0, 100, 50}, 100, 0, kWhole, {0, 0, 200, 100}, -200},
      {"wrapped: the larger part",
       {0, 0, 640, 480},
       400,
       0,
       {0, 0, 0, 0, 0, 1},
       {0, 0, 480, 960},
       -800},
      {"wrapped: what the viewport shows",
       {0, 0, 640, 480},
       400,
       0,
       {0, 0, 10, 480, 0, 1},
       {1248, 0, 32, 960},
       1248},
  };
  for (const Case& c : cases) {
    g_gxState.logicalViewport = c.viewport;
    g_gxState.logicalScissor = c.logical;
    g_gxState.scissorOffsetX = c.offsetX;
    g_gxState.scissorOffsetY = c.offsetY;
    const RenderState state = map_logical_render_state();
    EXPECT_EQ(state.scissor, c.expected)
        << c.name << ": " << state.scissor.x << " " << state.scissor.width;
    EXPECT_EQ(state.viewport.left, c.left) << c.name;
  }
}

TEST_F(ViewportMappingTest, RecordsWhatChanged) {
  const Viewport whole{0, 0, 640, 480, 0, 1};
  set_logical_viewport(whole);
  ASSERT_EQ(g_renderer.viewports.size(), 1);
  EXPECT_EQ(g_renderer.viewports[0], (Viewport{0, 0, 1280, 960, 0, 1}));
  // Repeating the same viewport records no second one, but the scissor is recorded on both calls.
  set_logical_viewport(whole);
  EXPECT_EQ(g_renderer.viewports.size(), 1);
  EXPECT_EQ(g_renderer.scissors.size(), 2);

  g_gxState.viewportPolicy = kViewportPassThrough;
  set_logical_viewport(whole);
  EXPECT_EQ(g_renderer.viewports.back(), whole);
  EXPECT_EQ(map_logical_scissor({1, 2, 3, 4}), (ClipRect{1, 2, 3, 4}));
  g_gxState.viewportPolicy = 0;
  // A target without width gives no usable scale, so the rectangle comes back as it went in, not
  // doubled to {2, 4, 6, 8}.
  g_renderer.renderTarget = {0, 960};
  EXPECT_EQ(map_logical_scissor({1, 2, 3, 4}), (ClipRect{1, 2, 3, 4}));
}

}  // namespace
}  // namespace test
