// What the video library keeps between retraces, on the host and in the game's memory.
//
// Threads: main thread.
#pragma once

#include "drifmoor/guest_field.h"

struct VideoSettings {
  u32 format = 0;  // 1: 50 retraces a second instead of 60
  u32 displayWidth = 640, displayHeight = 480;
  u32 frameBufferWidth = 640, frameBufferHeight = 480;

  s64 PeriodMicros() const { return format == 1 ? 20'000 : 16'666; }
};

struct VideoState {
  VideoSettings settings, pending;
  u32 nextFrameBuffer = 0;  // by its guest address
  bool flushRequested = false;
  u32 field = 0;                                        // alternates with each retrace
  u32 preRetraceCallback = 0, postRetraceCallback = 0;  // guest functions; 0: none
};

// The one state. The first call starts the retrace clock and takes part in it.
VideoState& Video();

// Where the game's code keeps the frame buffer to show next.
inline constexpr Field<u32> kFrameBufferWords[] = {{0x80386BA0}, {0x80350890}};

// Stores what the game's own code may look up.
void PublishVideoState();
