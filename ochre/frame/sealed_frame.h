// A finished frame on its way from the thread that ended it to the window.
#pragma once

#include <memory>
#include <vector>

#include "ochre/pass/frame_record.h"
#include "ochre/present/presentation.h"
#include "ochre/staging/staging_set.h"

namespace ochre::gfx {

// Everything that encoding it needs.
struct SealedFrame {
  u32 number = 0;
  std::vector<RenderPass> passes;
  std::unique_ptr<StagingSet> staging;
  present::ImageRequest image;
  // Images between the frame before and this one, and whether they are drawn or repeat this one.
  u32 between = 0;
  bool replays = false;
  std::vector<u64> targetNanos;  // when each image should be shown, the real one last; 0: at once,
  u64 spacingNanos = 0;          // but so long after the one before
  u64 startNanos = 0;
};

// Uploads, encodes, submits and publishes. Encoding thread. `threaded`: it has no time to present.
void encode_sealed_frame(SealedFrame& frame, bool threaded);

}  // namespace ochre::gfx
