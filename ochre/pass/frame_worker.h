// Encodes sealed frames on a thread of its own while the next frame is being recorded.
//
// It never takes the GPU mutex: whoever waits for it may hold that.
#pragma once

#include <functional>

#include "platform/types.h"

namespace ochre::gfx {

void start_frame_worker();
void stop_frame_worker();  // after the frame it has
bool frame_worker_running();
void hand_to_frame_worker(std::function<void()> encodeFrame);  // it must be idle
u32 frame_worker_thread_id();                                  // 0: never started

void set_frame_wait_callback(void (*callback)());
// In 1 ms slices. Between them the host's callback may run guest code, which may record, end or
// abort frames: only where the caller holds nothing and reads its state anew.
void wait_worker_idle(bool runCallback);

}  // namespace ochre::gfx
