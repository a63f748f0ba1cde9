// A small console for each test of a suite.
//
// Run with and without the consumer thread: the pictures are the same.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "guest_memory.h"
#include "small_console.h"
#include "tests/ochre/support/textured_commands.h"

class BridgeFixture : public testing::Test {
 protected:
  static constexpr u32 kFrameBuffer = 0x80800000;

  void SetUp() override { small_console::Reset(); }

  // Of everything stored, what the renderer's frame buffer holds.
  test::Picture Picture() {
    small_console::Finish();
    small_console::EndFrame();
    return renderer.FrameBuffer();
  }

  // In the middle of the window, as soon as it is this colour or five seconds are over.
  test::Color WindowColor(const test::Color& expected) {
    test::Color color;
    for (int i = 0; i < 250 && color != expected; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      color = renderer.Window().At(320, 264);
    }
    return color;
  }

  test::TestRenderer& renderer = small_console::Start();
};
