// Remembers that the device was lost until a frame can act on it.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <string_view>

namespace ochre::webgpu {

// Any thread, also inside the GPU library: it only writes the record.
void note_device_lost(wgpu::DeviceLostReason reason, std::string_view message);
void forget_device_loss();  // before a new device is requested

}  // namespace ochre::webgpu
