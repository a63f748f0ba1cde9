// The renderer's WebGPU device, the window's surface and the targets that the game draws into.
//
// The globals are set by initialize and constant afterwards, except the surface and the targets,
// which a resize replaces under the GPU mutex. Creating objects and writing through the queue is
// allowed on any thread.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <atomic>
#include <mutex>

#include "ochre.h"
#include "ochre/core/geometry.h"

namespace ochre {

// Guards the surface and its configuration: held while an image is presented.
extern std::mutex g_surfaceMutex;
// Around every submission and present. Taken last.
extern std::mutex g_queueSubmitMutex;
// Set by whoever sees that the surface misbehaves; the next frame begin repairs it.
extern std::atomic<bool> g_surfaceReconfigurePending;
extern std::atomic<bool> g_surfaceRecreatePending;

}  // namespace ochre

namespace ochre::webgpu {

struct GraphicsConfig {
  // Its format is that of every render texture. Holds no device.
  wgpu::SurfaceConfiguration surfaceConfiguration;
  wgpu::TextureFormat depthFormat = wgpu::TextureFormat::Depth32Float;
  u32 msaaSamples = 1;
  u16 maxTextureAnisotropy = 0;
  u16 textureAnisotropy = 0;
  u32 maxTextureSize = 0;  // 0: not known yet
};

struct TextureWithSampler {
  wgpu::Texture texture;
  wgpu::TextureView view;
  wgpu::Extent3D size{0, 1, 1};
  wgpu::TextureFormat format = wgpu::TextureFormat::Undefined;
  wgpu::Sampler sampler;
};

// What is shown in the window: a texture, with a bind group of the copy pipeline over it.
struct PresentSource {
  wgpu::BindGroup bindGroup;
  wgpu::Texture texture;
  wgpu::Extent3D size{0, 1, 1};
  wgpu::TextureFormat format = wgpu::TextureFormat::Undefined;
};

extern wgpu::Instance g_instance;
extern wgpu::Adapter g_adapter;
extern wgpu::Device g_device;
extern wgpu::Queue g_queue;
extern wgpu::Surface g_surface;
extern wgpu::BackendType g_backendType;
extern wgpu::AdapterInfo g_adapterInfo;
extern GraphicsConfig g_graphicsConfig;
extern bool g_bcTexturesSupported;

extern TextureWithSampler g_frameBuffer;          // the EFB's colour
extern TextureWithSampler g_frameBufferResolved;  // the same with one sample
extern TextureWithSampler g_depthBuffer;          // reversed: 0 is far

// The copy pipeline draws a texture over the whole viewport; group 0 = sampler, texture.
extern wgpu::BindGroupLayout g_CopyBindGroupLayout;
extern wgpu::RenderPipeline g_CopyPipeline;
extern wgpu::BindGroup g_CopyBindGroup;

// One attempt with one back end, after its window exists. False: try another. Main thread.
bool initialize(OchreBackend backend);
void shutdown();
// No graphics card: the processor draws, and some calls that are free elsewhere cost dearly.
bool draws_in_software();
// Fatal when the device is gone; the one place where a loss is acted on.
void fail_if_device_lost();
// Lets the driver store its compiled pipelines. Any thread.
void serialize_pipeline_caches();

// ---- Surface: callers hold g_surfaceMutex, except during initialize ----

bool create_surface();
void release_surface();
bool refresh_surface(bool recreate);
void resize_swapchain(u32 fbWidth, u32 fbHeight, u32 surfaceWidth, u32 surfaceHeight, bool force);
// Shrinks a texture, keeping its shape, to what the device can make. 0: not known.
gfx::Size limit_texture_size(gfx::Size size, u32 maximum);
// The same for the EFB, which also has a budget of its own.
gfx::Size limit_render_size(gfx::Size wanted, u32 maxTextureSize);
wgpu::TextureFormat best_surface_format(const wgpu::SurfaceCapabilities& capabilities);
wgpu::PresentMode best_present_mode(const wgpu::SurfaceCapabilities& capabilities);

// ---- Render textures and what is presented ----

// Sees to it that the game is drawn into targets of this size. Without a graphics card that takes
// some frames more: its driver makes textures only between two pictures, and the game would be
// heard to wait.
void follow_render_size(gfx::Size size);
void use_finished_targets();  // every frame begin
void release_targets();
TextureWithSampler create_render_texture(u32 width, u32 height, bool multisampled);
TextureWithSampler create_depth_texture(gfx::Size size, u32 samples);
void create_copy_pipeline();
wgpu::BindGroup create_copy_bind_group(const wgpu::TextureView& view, const wgpu::Sampler& sampler);
wgpu::BindGroup create_copy_bind_group(const TextureWithSampler& texture);
// The EFB's colour with one sample.
const TextureWithSampler& present_source();
// The override when there is one, else the EFB.
PresentSource current_present_source();
// Until the next frame begins, this texture is shown instead of the EFB.
void set_present_source_override(wgpu::BindGroup bindGroup, wgpu::Texture texture,
                                 wgpu::Extent3D size, wgpu::TextureFormat format);
void clear_present_source_override();

// The largest centred rectangle of that shape; all zero when there is none.
Viewport calculate_present_viewport_for_aspect(u32 surfaceWidth, u32 surfaceHeight, f32 aspect);
Viewport calculate_present_viewport(u32 surfaceWidth, u32 surfaceHeight, u32 width, u32 height);

}  // namespace ochre::webgpu
