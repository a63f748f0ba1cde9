// Reads a finished frame back and writes it as a picture, or the start of its staging buffers as
// raw bytes. Requested by the host, by a marker file or by the environment.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <memory>
#include <string>

#include "ochre/device/device.h"

namespace ochre::present {

// A readback in flight.
struct PendingFrameCapture {
  wgpu::Buffer buffer;
  u32 width = 0;
  u32 height = 0;
  u32 bytesPerRow = 0;
  u64 size = 0;
  bool swapRedBlue = false;
  bool rawBuffers = false;
  std::string path;
  std::unique_ptr<PendingFrameCapture> next;
};

// Any thread. 0: the next frame that is encoded.
void request_frame_capture(u32 frame, const char* path);

// Encoding thread, into the frame's own commands; null when nothing is to be captured.
std::unique_ptr<PendingFrameCapture> encode_frame_capture(const wgpu::CommandEncoder& encoder,
                                                          const webgpu::PresentSource& source,
                                                          u32 frame);
// After the submission; waits for the GPU.
void complete_frame_capture(const PendingFrameCapture& capture);

}  // namespace ochre::present
