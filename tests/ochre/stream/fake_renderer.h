// Stands in for everything behind the command stream, so that it runs without a GPU: what the
// decoder records is kept for the test to look at.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "ochre/core/geometry.h"
#include "ochre/pipeline/draw_data.h"
#include "ochre/staging/staging.h"

namespace test {

// The renderer's fatal path ends the process; here it ends the call.
struct FatalError {
  std::string text;
};

struct FakeRenderer {
  std::vector<ochre::gx::DrawData> draws;  // of the open pass
  std::vector<u8> vertices;                // of the open batch
  std::vector<u16> indices;
  std::vector<ochre::webgpu::Viewport> viewports;
  std::vector<ochre::gfx::ClipRect> scissors;
  std::vector<const void*> evictedCopies;
  std::vector<std::string> log;
  u32 storagePushes = 0;
  u64 storageBytes = 0;
  u32 textureInvalidations = 0;
  u32 splits = 0;
  u32 pipelineRequests = 0;

  // To be set by the test.
  ochre::gfx::Size renderTarget{640, 528};
  ochre::gfx::Size frameBuffer{640, 528};
  bool offscreen = false;
  u64 vertexCapacity = ~u64{0};
  std::function<void()> onSplit;
  bool keepsDraws = true;  // off for measurements

  bool Logged(std::string_view part) const;
  std::vector<u16> IndicesOf(const ochre::gx::DrawData& draw) const;
};
extern FakeRenderer g_renderer;

// Default state everywhere and an empty renderer.
void ResetRenderer();

class StreamTest : public testing::Test {
 public:
  StreamTest() { ResetRenderer(); }
};

// Decodes big-endian bytes on their own; returns how far it came.
u32 Decode(std::span<const u8> bytes);

}  // namespace test
