// Lets the processor read how deep the picture is, as the game counts it: 24 bits a pixel of the
// game's own frame buffer, 0 near, however large the picture is drawn.
//
//   request_snapshot();             // one of the next frames takes it
//   poll();                         // between frames, to learn sooner that it has arrived
//   if (read_latest(x, y, z)) ...   // of the last that arrived, which may be some frames old
//
// A frame costs nothing but a test while nobody asks. Any thread, unless a line says otherwise.
#pragma once

#include <vector>

#include <webgpu/webgpu_cpp.h>

#include "ochre/core/geometry.h"

namespace ochre::gfx {
struct PassTarget;
}

namespace ochre::gfx::depth_peek {

void request_snapshot();
// False outside the snapshot and before there is one; z is then left alone.
bool read_latest(u16 x, u16 y, u32& z);
void poll();

// ---- For the renderer ----

// How the game's frame buffer lies in the render target. It may change before a frame is encoded.
struct FrameMapping {
  Size frameBuffer;
  u32 viewportPolicy = 0;
};
FrameMapping capture_frame_mapping();  // who seals the frame

// Takes the snapshot that was asked for, at most 30 in a second; a request that comes too soon
// waits for a later frame. Encoding thread.
void encode_frame_snapshot(const wgpu::CommandEncoder& encoder, const PassTarget& target,
                           const FrameMapping& mapping);
void after_submit();  // encoding thread; callbacks run when the GPU's events are processed
void shutdown();

namespace testing {
void reset();  // forgets requests, snapshots and the limit
bool snapshot_requested();
void set_latest(u32 width, u32 height, const std::vector<u32>& values);
}  // namespace testing

}  // namespace ochre::gfx::depth_peek
