/*
 * Maps WebGPU enum values to constant text with one overload per enum, so a caller writes
 * NameOf(value) and the argument's type picks the table. The results are string literals: the
 * pointers stay valid for the whole run and nobody frees them. Every switch ends in a default, so
 * a value without a case of its own still yields text and never null.
 */
#include "ochre/device/names.h"

namespace ochre::webgpu {

const char* NameOf(wgpu::BackendType value) {
  switch (value) {
    case wgpu::BackendType::Null: return "Null";
    case wgpu::BackendType::WebGPU: return "WebGPU";
    case wgpu::BackendType::D3D11: return "D3D11";
    case wgpu::BackendType::D3D12: return "D3D12";
    case wgpu::BackendType::Metal: return "Metal";
    case wgpu::BackendType::Vulkan: return "Vulkan";
    case wgpu::BackendType::OpenGL: return "OpenGL";
    case wgpu::BackendType::OpenGLES: return "OpenGLES";
    // BackendType::Undefined lands here, together with backends that have no case above.
    default: return "Undefined";
  }
}

const char* NameOf(wgpu::AdapterType value) {
  switch (value) {
    case wgpu::AdapterType::DiscreteGPU: return "DiscreteGPU";
    case wgpu::AdapterType::IntegratedGPU: return "IntegratedGPU";
    case wgpu::AdapterType::CPU: return "CPU";
    default: return "Unknown";
  }
}

const char* NameOf(wgpu::PresentMode value) {
  switch (value) {
    case wgpu::PresentMode::Fifo: return "Fifo";
    case wgpu::PresentMode::FifoRelaxed: return "FifoRelaxed";
    case wgpu::PresentMode::Immediate: return "Immediate";
    case wgpu::PresentMode::Mailbox: return "Mailbox";
    default: return "Undefined";
  }
}

const char* NameOf(wgpu::WaitStatus value) {
  switch (value) {
    case wgpu::WaitStatus::Success: return "Success";
    case wgpu::WaitStatus::TimedOut: return "TimedOut";
    // Any status other than success and timeout, so the warning in WaitForQueue has a word for
    // those too.
    default: return "Error";
  }
}

const char* NameOf(wgpu::DeviceLostReason value) {
  switch (value) {
    case wgpu::DeviceLostReason::Destroyed: return "Destroyed";
    case wgpu::DeviceLostReason::CallbackCancelled: return "CallbackCancelled";
    case wgpu::DeviceLostReason::FailedCreation: return "FailedCreation";
    default: return "Unknown";
  }
}

const char* NameOf(wgpu::TextureFormat value) {
  switch (value) {
    // Has its own case because the default says "Unknown": a log can tell an undefined format from
    // a real one that isn't listed.
    case wgpu::TextureFormat::Undefined: return "Undefined";
    case wgpu::TextureFormat::RGBA8Unorm: return "RGBA8Unorm";
    case wgpu::TextureFormat::RGBA8UnormSrgb: return "RGBA8UnormSrgb";
    case wgpu::TextureFormat::BGRA8Unorm: return "BGRA8Unorm";
    case wgpu::TextureFormat::BGRA8UnormSrgb: return "BGRA8UnormSrgb";
    case wgpu::TextureFormat::RGB10A2Unorm: return "RGB10A2Unorm";
    case wgpu::TextureFormat::RGBA16Float: return "RGBA16Float";
    default: return "Unknown";
  }
}

}  // namespace ochre::webgpu
