// The window's surface: creation, configuration, and how large the game is drawn.
#include <SDL3/SDL_video.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string_view>

#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/core/video_mode.h"
#include "ochre/device/device.h"
#include "ochre/device/names.h"
#include "ochre/window/window.h"

namespace ochre::webgpu {

namespace {

constexpr Module Log{"ochre::gpu"};

// Limits for the frame buffer, whatever the adapter allows. Both apply: 8192x8192 respects the
// first but has too many pixels.
constexpr u32 kMaxFramebufferDimension = 8192;
constexpr u64 kMaxFramebufferPixels = 33'177'600;  // 7680 x 4320

// Reads the X11 handles from SDL's window properties. Under another video driver they are missing
// and the defaults apply, which create_surface() recognises by the null display.
wgpu::SurfaceSourceXlibWindow SurfaceSourceOf(SDL_Window* sdlWindow) {
  const SDL_PropertiesID properties = SDL_GetWindowProperties(sdlWindow);
  wgpu::SurfaceSourceXlibWindow source;
  source.display = SDL_GetPointerProperty(properties, SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr);
  source.window =
      static_cast<u64>(SDL_GetNumberProperty(properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0));
  return source;
}

// Waits up to one second for submitted work. A timeout only leads to a warning, so a hanging GPU
// can't block the release for good.
void WaitForQueue() {
  // The callback does nothing, as only the future matters. WaitAnyOnly means that it runs within
  // WaitAny and not at some other time.
  const wgpu::Future done = g_queue.OnSubmittedWorkDone(
      wgpu::CallbackMode::WaitAnyOnly, [](wgpu::QueueWorkDoneStatus, wgpu::StringView) {});
  const wgpu::WaitStatus wait = g_instance.WaitAny(done, 1'000'000'000);
  if (wait != wgpu::WaitStatus::Success) {
    Log.report(OCHRE_LOG_WARNING, "Timed out waiting for queue idle on surface release: {}",
               NameOf(wait));
  }
  g_device.Tick();
}

}  // namespace

// Everything that can be checked is checked before the old surface is released, so a missing
// window or display leaves it in place. If CreateSurface itself fails, there is no surface
// afterwards.
bool create_surface() {
  SDL_Window* sdlWindow = window::get_sdl_window();
  if (sdlWindow == nullptr) {
    Log.report(OCHRE_LOG_ERROR, "Failed to create surface: no window");
    return false;
  }
  wgpu::SurfaceSourceXlibWindow source = SurfaceSourceOf(sdlWindow);
  if (source.display == nullptr) {  // SDL draws without a display
    Log.report(OCHRE_LOG_ERROR, "Failed to create surface descriptor for current window");
    return false;
  }
  wgpu::SurfaceDescriptor descriptor;
  descriptor.label = "Surface";
  // The descriptor only points to "source", which must therefore live until CreateSurface returns.
  descriptor.nextInChain = &source;
  // The old surface goes first because a window can't serve two swapchains at once under Vulkan.
  release_surface();
  g_surface = g_instance.CreateSurface(&descriptor);
  if (!g_surface) Log.report(OCHRE_LOG_ERROR, "Failed to create surface");
  return static_cast<bool>(g_surface);
}

void release_surface() {
  if (!g_surface) return;
  g_surface.Unconfigure();
  g_surface = nullptr;
  // Waits after the reference is dropped. During start or teardown one of the three may be
  // missing, and then there is nothing to wait with.
  if (g_instance && g_device && g_queue) WaitForQueue();
}

// Takes the first 8-bit format in the surface's own order and answers with its plain variant, so
// that writes aren't converted to sRGB. {RGBA16Float, BGRA8UnormSrgb} gives BGRA8Unorm. Without an
// 8-bit format the first one offered is used, and an empty list gives Undefined.
wgpu::TextureFormat best_surface_format(const wgpu::SurfaceCapabilities& capabilities) {
  for (size_t i = 0; i < capabilities.formatCount; ++i) {
    switch (capabilities.formats[i]) {
      case wgpu::TextureFormat::RGBA8Unorm:
      case wgpu::TextureFormat::RGBA8UnormSrgb: return wgpu::TextureFormat::RGBA8Unorm;
      case wgpu::TextureFormat::BGRA8Unorm:
      case wgpu::TextureFormat::BGRA8UnormSrgb: return wgpu::TextureFormat::BGRA8Unorm;
      default: break;
    }
  }
  return capabilities.formatCount == 0 ? wgpu::TextureFormat::Undefined : capabilities.formats[0];
}

wgpu::PresentMode best_present_mode(const wgpu::SurfaceCapabilities& capabilities) {
  const auto offered = [&](wgpu::PresentMode mode) {
    const wgpu::PresentMode* end = capabilities.presentModes + capabilities.presentModeCount;
    return std::find(capabilities.presentModes, end, mode) != end;
  };
  if (const char* value = std::getenv("OXBARROW_OCHRE_PRESENT_MODE")) {
    const std::string_view name = value;
    // Any text other than "fifo" and "mailbox" asks for Immediate. A mode that isn't offered leads
    // to a warning and then to the usual choice below.
    const wgpu::PresentMode mode = name == "fifo"      ? wgpu::PresentMode::Fifo
                                   : name == "mailbox" ? wgpu::PresentMode::Mailbox
                                                       : wgpu::PresentMode::Immediate;
    if (offered(mode)) return mode;
    Log.report(OCHRE_LOG_WARNING, "Requested present mode {} is not offered by this surface", name);
  }
  if (g_backendType == wgpu::BackendType::Vulkan && offered(wgpu::PresentMode::Mailbox)) {
    return wgpu::PresentMode::Mailbox;
  }
  if (offered(wgpu::PresentMode::Immediate)) return wgpu::PresentMode::Immediate;
  // Vulkan has already had its chance at Mailbox above, so this concerns the backends other than
  // Vulkan and Metal.
  if (g_backendType != wgpu::BackendType::Metal && offered(wgpu::PresentMode::Mailbox)) {
    return wgpu::PresentMode::Mailbox;
  }
  Log.report(OCHRE_LOG_WARNING,
             "Surface supports neither Immediate nor Mailbox; falling back to Fifo. Presentation "
             "is capped at the display "
             "refresh rate, so the game may run slower than its own pace and frame interpolation "
             "cannot exceed the "
             "refresh rate.");
  return wgpu::PresentMode::Fifo;
}

// Shrinks to the maximum side and keeps the aspect. 10000x20000 with 8192 becomes 8192x16384 in
// the first step and 4096x8192 in the second, so both tests are needed, in sequence. A maximum of
// 0 or kLimitU32Undefined means that the limit is unknown, and the size is returned as it is.
gfx::Size limit_texture_size(gfx::Size size, u32 maximum) {
  if (maximum == 0 || maximum == wgpu::kLimitU32Undefined) return size;
  if (size.width > maximum) {
    // Multiplied in 64 bits, as the product can exceed 32. The lower bound of 1 keeps a very flat
    // size from becoming empty.
    size.height = std::max<u32>(static_cast<u32>(u64{size.height} * maximum / size.width), 1);
    size.width = maximum;
  }
  if (size.height > maximum) {
    size.width = std::max<u32>(static_cast<u32>(u64{size.width} * maximum / size.height), 1);
    size.height = maximum;
  }
  return size;
}

// Applies the strictest of the side and pixel limits as one scale for both axes. 8192x8192 on an
// adapter that allows 16384 passes the side limit, but its 67,108,864 pixels give a scale of
// 0.703125 and so 5760x5760.
gfx::Size limit_render_size(gfx::Size wanted, u32 maxTextureSize) {
  gfx::Size size = limit_texture_size(wanted, maxTextureSize);
  const bool known = maxTextureSize != 0 && maxTextureSize != wgpu::kLimitU32Undefined;
  const f64 dimension =
      known ? std::min(maxTextureSize, kMaxFramebufferDimension) : kMaxFramebufferDimension;
  f64 scale = std::min({1.0, dimension / size.width, dimension / size.height});
  const u64 pixels = u64{size.width} * size.height;
  if (pixels > kMaxFramebufferPixels) {
    // The root, because the scale acts on both sides and thus twice on the pixel count.
    scale = std::min(scale,
                     std::sqrt(static_cast<f64>(kMaxFramebufferPixels) / static_cast<f64>(pixels)));
  }
  if (scale < 1.0) {
    size.width = std::max(static_cast<u32>(std::floor(size.width * scale)), 1u);
    size.height = std::max(static_cast<u32>(std::floor(size.height * scale)), 1u);
  }
  // Compared with the size first asked for, so a cut made by limit_texture_size() is reported too.
  if (size != wanted) {
    Log.report(OCHRE_LOG_WARNING,
               "Render target {}x{} exceeds the safe framebuffer budget (adapter max {}, practical "
               "max {} / {} pixels); "
               "clamping to {}x{}",
               wanted.width, wanted.height, maxTextureSize, kMaxFramebufferDimension,
               kMaxFramebufferPixels, size.width, size.height);
  }
  return size;
}

void resize_swapchain(u32 fbWidth, u32 fbHeight, u32 surfaceWidth, u32 surfaceHeight, bool force) {
  if (!g_surface || !g_device) {
    // Nothing is drawn, but sizes are still asked for.
    gfx::set_frame_buffer({fbWidth, fbHeight}, g_graphicsConfig.msaaSamples);
    return;
  }
  // A window without area changes nothing; the last targets and configuration stay.
  if (fbWidth == 0 || fbHeight == 0 || surfaceWidth == 0 || surfaceHeight == 0) return;
  const gfx::Size configured = vi::configured_fb_size();
  // The larger value on each axis: a 1280x720 window with 1920x1080 configured still draws at
  // 1920x1080.
  const gfx::Size size = limit_render_size(
      {std::max(fbWidth, configured.width), std::max(fbHeight, configured.height)},
      g_graphicsConfig.maxTextureSize);

  wgpu::SurfaceConfiguration& surface = g_graphicsConfig.surfaceConfiguration;
  // A window that the player drags larger often changes only the surface.
  follow_render_size(size);
  if (surface.width == surfaceWidth && surface.height == surfaceHeight && !force) return;
  surface.width = surfaceWidth;
  surface.height = surfaceHeight;
  // The device goes into a copy, so the kept configuration holds no reference to it.
  wgpu::SurfaceConfiguration configuration = surface;
  configuration.device = g_device;
  g_surface.Configure(&configuration);
}

// Makes the surface usable again, or releases it while the window can't show anything. A later
// call then finds no surface and creates one, even without "recreate".
bool refresh_surface(bool recreate) {
  if (!g_instance || !g_device) return false;
  if (!window::is_presentable()) {
    release_surface();
    return false;
  }
  if ((recreate || !g_surface) && !create_surface()) return false;
  const OchreWindowSize size = window::get_window_size();
  if (size.fbWidth != 0 && size.fbHeight != 0) {
    // Forced, since a new or outdated surface must be configured even when its size hasn't
    // changed.
    resize_swapchain(size.fbWidth, size.fbHeight, size.nativeFbWidth, size.nativeFbHeight, true);
  }
  return true;
}

}  // namespace ochre::webgpu
