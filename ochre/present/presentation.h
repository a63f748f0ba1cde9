// From a finished frame to the window: composing its image, and showing images in time.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <memory>
#include <string>

#include "ochre/device/device.h"
#include "ochre/overlay/imgui_overlay.h"

namespace ochre::present {

// An image of the window's size, ready to be shown. Only the pool refers to a free one.
struct PresentationImage {
  webgpu::TextureWithSampler texture;
  wgpu::BindGroup copyBindGroup;
};

// What composing needs of a frame, taken when it is sealed.
struct ImageRequest {
  webgpu::PresentSource source;
  gfx::Size surface;
  webgpu::Viewport letterbox;
  std::shared_ptr<const imgui::FrameDrawData> overlay;  // null: none
};
ImageRequest request_image();  // the thread that seals, with the GPU mutex

// Encodes the game's picture in its letterbox with the overlay on top. Encoding thread.
std::shared_ptr<PresentationImage> compose(const wgpu::CommandEncoder& encoder,
                                           const ImageRequest& request);

struct PresentationJob {
  std::shared_ptr<PresentationImage> image;
  u64 frame = 0;
  u64 targetNanos = 0;    // steady clock; 0: at once,
  u64 spacingNanos = 0;   // but this long after the image before
  bool extra = false;     // an image between two frames
  bool repeated = false;  // an extra one that shows the frame again
  u64 publishNanos = 0;
};

// When frames are due; (0, 0): at once. Any thread.
void set_schedule(u64 baseNanos, u64 intervalNanos);
// For one image of a frame: `between` images come first, then the real one.
u64 target_nanos(u32 image, u32 between);

// Hands an image to the presenter thread, which it starts when needed. Without `threaded` the
// caller shows it itself, unless the presenter already runs.
void publish_presentation(PresentationJob job, u32 imagesPerFrame, bool threaded);
// After it has shown what is queued. False: it hangs in the window system, so the device must stay.
bool stop_presenter();
u32 presenter_thread_id();  // 0: never started

// The player's last letterbox as fractions of the window; false before the first.
bool present_viewport_fraction(f32 (&rect)[4]);

void release_images();

}  // namespace ochre::present
