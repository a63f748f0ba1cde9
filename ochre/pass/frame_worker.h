// Encodes sealed frames on a thread of its own while the next frame is being recorded.
//
// It never takes the GPU mutex: whoever waits for it may hold that.
#pragma once

#include <memory>
#include <vector>

#include "ochre/pass/frame_record.h"
#include "ochre/present/presentation.h"
#include "ochre/staging/staging_set.h"

namespace ochre::gfx {

// Everything that encoding one frame needs.
struct SealedFrame {
  u32 number = 0;
  std::vector<RenderPass> passes;
  std::unique_ptr<StagingSet> staging;
  present::ImageRequest image;
  u64 targetNanos = 0;  // when it should be shown; 0: at once
  u64 startNanos = 0;
};

// Uploads, encodes, submits and publishes.
void encode_sealed_frame(SealedFrame frame, bool threaded);

void start_frame_worker();
void stop_frame_worker();  // after the frame it has
bool frame_worker_running();
void hand_to_frame_worker(SealedFrame frame);  // it must be idle
u32 frame_worker_thread_id();                  // 0: never started

void set_frame_wait_callback(void (*callback)());
// In 1 ms slices. Between them the host's callback may run guest code, which may record, end or
// abort frames: only where the caller holds nothing and reads its state anew.
void wait_worker_idle(bool runCallback);

}  // namespace ochre::gfx
