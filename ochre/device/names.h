// Names of WebGPU values in log messages.
#pragma once

#include <webgpu/webgpu_cpp.h>

namespace ochre::webgpu {

const char* NameOf(wgpu::BackendType value);
const char* NameOf(wgpu::AdapterType value);
const char* NameOf(wgpu::PresentMode value);
const char* NameOf(wgpu::WaitStatus value);
const char* NameOf(wgpu::DeviceLostReason value);
// The formats that the renderer meets; "Unknown" for others.
const char* NameOf(wgpu::TextureFormat value);

}  // namespace ochre::webgpu
