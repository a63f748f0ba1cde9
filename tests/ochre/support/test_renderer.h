// The whole renderer in a window on a virtual display, with the GPU library's checks on: every
// mistake in using the GPU ends the test.
//
//   test::TestRenderer renderer;                     // 640 x 528 pixels, one for each of the game
//   const test::Picture picture = renderer.Render(commands);
//   EXPECT_EQ(picture.At(320, 264), (test::Color{255, 0, 0, 255}));
//
// One may exist at a time; starting one takes some tenths of a second, so share it in a suite.
#pragma once

#include <span>
#include <string>

#include "ochre.h"
#include "tests/ochre/support/picture.h"

namespace test {

class TestRenderer {
 public:
  struct Options {
    u32 msaa = 1;
    f32 scale = 1;         // render pixels for each of the game's
    bool overlap = false;  // encode on the frame worker
    u32 windowWidth = 640;
    u32 windowHeight = 528;
    u32 backend = OCHRE_BACKEND_VULKAN;
    bool validate = true;  // off: as the player runs it
    // Of configuration and caches; empty: one that goes away with the renderer.
    std::string folder;
    bool textureReplacements = false;  // and dumps of the others
  };
  TestRenderer() : TestRenderer(Options()) {}
  explicit TestRenderer(const Options& options);
  ~TestRenderer();
  TestRenderer(const TestRenderer&) = delete;

  // One frame: opens it, decodes the commands and ends it. What the frame buffer then holds.
  Picture Render(std::span<const u8> commands);

  // The same in steps, for tests that do something in between.
  void BeginFrame();  // also polls the window's events
  void Decode(std::span<const u8> commands);
  void EndFrame();
  Picture FrameBuffer();  // of the frame that ended last
  Picture Shown();        // what the window shows: a display copy, or the frame buffer

  Picture Window();  // what the X server really shows

  const OchreInfo& info() const { return info_; }

 private:
  OchreInfo info_;
};

}  // namespace test
