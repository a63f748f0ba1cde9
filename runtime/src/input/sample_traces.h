// What the log and the capture file keep of the samples that the game has read. Main thread.
#pragma once

#include "input/kpad_sample.h"
#include "input/virtual_remote.h"

struct ProducedSample {
  u32 retrace;
  u32 address;  // of the game's record, complete by now
  bool pointerValid;
  f32 pointer[2];
  const KelvaneKeyboardMouse::Reading& reading;
  const WiiRemoteInput::KpadSample& sample;
};

// Throws std::runtime_error when the capture file that was asked for can't be written.
void TraceProducedSample(const ProducedSample& produced);

// With OXBARROW_KELVANE_PERFORMANCE_TRACE: how evenly frames appear, every five seconds.
void TraceFramePace();
