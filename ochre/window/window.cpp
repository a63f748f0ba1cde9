/*
 * Opens, measures and closes the application's window through SDL, and works out from its pixel
 * size how large and in what shape the game is drawn. A size read on the main thread is kept in
 * g_state.seenSize under a mutex, and other threads get that copy. take_new_size compares the
 * current size with syncedSize, so that each change is handed out once. initialize comes before
 * create_window, and create_renderer needs the window to exist.
 */
#include "ochre/window/window.h"

#include <SDL3/SDL.h>

#include <algorithm>

#include "ochre/core/config.h"
#include "ochre/core/video_mode.h"
#include "ochre/window/frame_buffer_size.h"
#include "ochre/window/window_state.h"
#include "platform/window_system.h"

namespace ochre::window {

WindowState g_state;

namespace {

constexpr int kMinimumWidth = 640;
constexpr int kMinimumHeight = 480;
constexpr int kUsualWidth = 1280;
constexpr int kUsualHeight = 960;

// SDL also refuses a hint that an environment variable overrides, so false need not mean a bad
// name or value.
bool SetHint(const char* name, const char* value) {
  if (SDL_SetHint(name, value)) return true;
  Log.report(OCHRE_LOG_ERROR, "Error setting {}: {}", name, SDL_GetError());
  return false;
}

// Undoes itself: a failed attempt with one back end leaves no properties behind.
class Properties {
 public:
  ~Properties() { SDL_DestroyProperties(id_); }
  SDL_PropertiesID id() const { return id_; }
  bool Set(const char* name, const char* value) {
    return Check(name, SDL_SetStringProperty(id_, name, value));
  }
  // Callers pass exactly s64: a plain 0 would convert equally well to a number or a pointer, and
  // the call would not compile.
  bool Set(const char* name, s64 value) {
    return Check(name, SDL_SetNumberProperty(id_, name, value));
  }
  bool Set(const char* name, void* value) {
    return Check(name, SDL_SetPointerProperty(id_, name, value));
  }

 private:
  static bool Check(const char* name, bool done) {
    if (!done) Log.report(OCHRE_LOG_ERROR, "Failed to set {}: {}", name, SDL_GetError());
    return done;
  }
  // 0 when SDL can't create the set. Each Set then fails and logs it, and destroying 0 does
  // nothing.
  SDL_PropertiesID id_ = SDL_CreateProperties();
};

void SetIcon(SDL_Window* window) {
  if (g_config.iconRGBA8 == nullptr || g_config.iconWidth == 0 || g_config.iconHeight == 0) return;
  // The surface borrows the pixels instead of copying them. Rows are tightly packed: an icon 48
  // pixels wide has a pitch of 192 bytes.
  SDL_Surface* icon = SDL_CreateSurfaceFrom(
      static_cast<int>(g_config.iconWidth), static_cast<int>(g_config.iconHeight),
      SDL_PIXELFORMAT_RGBA32, const_cast<u8*>(g_config.iconRGBA8),
      static_cast<int>(4 * g_config.iconWidth));
  if (icon == nullptr) Log.fatal("Failed to create icon surface: {}", SDL_GetError());
  if (!SDL_SetWindowIcon(window, icon)) {
    Log.report(OCHRE_LOG_WARNING, "Failed to set window icon: {}", SDL_GetError());
  }
  // The window keeps its own copy of the icon, so the surface can go at once.
  SDL_DestroySurface(icon);
}

// What a window can have of the display it will open on. The player may have a smaller one now than
// when he chose the size.
SDL_Rect UsableDisplay() {
  const SDL_Point place{g_config.windowPosX, g_config.windowPosY};
  const SDL_DisplayID display =
      g_config.windowPositionSet ? SDL_GetDisplayForPoint(&place) : SDL_GetPrimaryDisplay();
  SDL_Rect area{};
  // Without bounds the result is all zeros, which FitLength takes as no limit.
  return SDL_GetDisplayUsableBounds(display, &area) ? area : SDL_Rect{};
}

// Whether the player could grip a window there. The display that it was on may be gone.
bool IsReachable(int x, int y, s64 width) {
  constexpr int kGrip = 80;
  // Only the window's top row of pixels counts. With a usable area from 0 to 1920, a window at x =
  // 1800 shows 120 pixels and is reachable; at x = 1850 it shows 70 and is not. When the bounds
  // can't be read, the position is accepted.
  const SDL_Rect title{x, y, static_cast<int>(width), 1};
  SDL_Rect area{}, visible{};
  return !SDL_GetDisplayUsableBounds(SDL_GetDisplayForRect(&title), &area) ||
         (SDL_GetRectIntersection(&title, &area, &visible) && visible.w >= kGrip);
}

// `largest` is 0 when unknown.
s64 FitLength(s64 wanted, s64 smallest, s64 largest) {
  // The minimum wins over the display: with a smallest of 640, a wish for 2560 becomes 1920 on a
  // display of 1920, but 640 on one of 600.
  return std::max(smallest, largest > 0 ? std::min(wanted, largest) : wanted);
}

// Window units and pixels can differ: on a high-density display a window 1280 units wide may have
// 2560 pixels. The fb sizes stay 0 here; get_window_size fills them in.
OchreWindowSize ReadNativeSize(SDL_Window* window) {
  int width = 0, height = 0, pixelWidth = 0, pixelHeight = 0;
  if (!SDL_GetWindowSize(window, &width, &height))
    Log.fatal("Failed to get window size: {}", SDL_GetError());
  if (!SDL_GetWindowSizeInPixels(window, &pixelWidth, &pixelHeight)) {
    Log.fatal("Failed to get window size in pixels: {}", SDL_GetError());
  }
  OchreWindowSize size{};
  size.width = static_cast<u32>(width);
  size.height = static_cast<u32>(height);
  size.nativeFbWidth = static_cast<u32>(pixelWidth);
  size.nativeFbHeight = static_cast<u32>(pixelHeight);
  size.scale = SDL_GetWindowDisplayScale(window);
  return size;
}

// Includes the frame buffer's size and the scale, so a changed setting counts as a new size even
// when the window itself stays as it was.
bool SameSize(const OchreWindowSize& a, const OchreWindowSize& b) {
  return a.width == b.width && a.height == b.height && a.fbWidth == b.fbWidth &&
         a.fbHeight == b.fbHeight && a.nativeFbWidth == b.nativeFbWidth &&
         a.nativeFbHeight == b.nativeFbHeight && a.scale == b.scale;
}

}  // namespace

// The order matters: SDL wants the orientations and the metadata before it starts, while the
// screen saver can only be disabled once video runs, and after the hint that names the activity. A
// failure returns at once and leaves the earlier steps in place.
bool initialize() {
  if (!SetHint(SDL_HINT_ORIENTATIONS, "LandscapeLeft LandscapeRight")) return false;
  SDL_SetAppMetadata(g_config.appName, nullptr, nullptr);  // what sound settings list the game as
  if (!platform::StartVideo()) {
    Log.report(OCHRE_LOG_ERROR, "Error initializing SDL: {}", SDL_GetError());
    return false;
  }
  if (!SetHint(SDL_HINT_SCREENSAVER_INHIBIT_ACTIVITY_NAME, g_config.appName)) return false;
  if (!SetHint(SDL_HINT_JOYSTICK_HIDAPI_GAMECUBE_RUMBLE_BRAKE, "1")) return false;
  if (!SDL_DisableScreenSaver()) {
    Log.report(OCHRE_LOG_ERROR, "Error disabling screensaver: {}", SDL_GetError());
    return false;
  }
  return !g_config.allowJoystickBackgroundEvents ||
         SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
}

bool create_window(OchreBackend backend) {
  // One zero drops both lengths: 1920 x 0 opens at 1280 x 960.
  const bool sized = g_config.windowWidth != 0 && g_config.windowHeight != 0;
  const SDL_Rect largest = UsableDisplay();
  const s64 width = sized ? FitLength(g_config.windowWidth, kMinimumWidth, largest.w) : kUsualWidth;
  const s64 height =
      sized ? FitLength(g_config.windowHeight, kMinimumHeight, largest.h) : kUsualHeight;
  // Uses the fitted width, since that is how far the title will really stretch. An unreachable
  // place drops both coordinates and centers the window.
  const bool placed =
      g_config.windowPositionSet && IsReachable(g_config.windowPosX, g_config.windowPosY, width);
  const s64 x = placed ? g_config.windowPosX : s64{SDL_WINDOWPOS_CENTERED};
  const s64 y = placed ? g_config.windowPosY : s64{SDL_WINDOWPOS_CENTERED};
  SDL_WindowFlags flags = SDL_WINDOW_HIDDEN | SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIGH_PIXEL_DENSITY;
  if (g_config.startFullscreen) flags |= SDL_WINDOW_FULLSCREEN;
  // SDL must know at creation that a Vulkan surface will be made for the window.
  if (backend == OCHRE_BACKEND_VULKAN) flags |= SDL_WINDOW_VULKAN;

  Properties properties;
  if (!properties.Set(SDL_PROP_WINDOW_CREATE_TITLE_STRING, g_config.appName) ||
      !properties.Set(SDL_PROP_WINDOW_CREATE_X_NUMBER, x) ||
      !properties.Set(SDL_PROP_WINDOW_CREATE_Y_NUMBER, y) ||
      !properties.Set(SDL_PROP_WINDOW_CREATE_WIDTH_NUMBER, width) ||
      !properties.Set(SDL_PROP_WINDOW_CREATE_HEIGHT_NUMBER, height) ||
      !properties.Set(SDL_PROP_WINDOW_CREATE_FLAGS_NUMBER, static_cast<s64>(flags))) {
    return false;
  }
  SDL_Window* window = SDL_CreateWindowWithProperties(properties.id());
  if (window == nullptr) {
    Log.report(OCHRE_LOG_ERROR, "Failed to create window: {}", SDL_GetError());
    return false;
  }
  SDL_SetWindowMinimumSize(window, kMinimumWidth, kMinimumHeight);
  g_state.fullscreen = g_config.startFullscreen;
  // Forgets the sizes of an earlier window. The next take_new_size then reports a size even if the
  // new window is exactly as large as the old one.
  g_state.nativeSize = 0;
  g_state.syncedSize = {};
  SetIcon(window);
  // Published last, so that a thread that sees the window also sees the state reset above.
  g_state.window = window;
  return true;
}

bool create_renderer() {
  Properties properties;
  if (!properties.Set(SDL_PROP_RENDERER_CREATE_WINDOW_POINTER,
                      static_cast<void*>(get_sdl_window())) ||
      !properties.Set(SDL_PROP_RENDERER_CREATE_PRESENT_VSYNC_NUMBER, s64{0})) {
    return false;
  }
  g_state.renderer = SDL_CreateRendererWithProperties(properties.id());
  if (g_state.renderer == nullptr)
    Log.report(OCHRE_LOG_ERROR, "Failed to create renderer: {}", SDL_GetError());
  return g_state.renderer != nullptr;
}

void show_window() {
  if (!platform::ShowWindow(get_sdl_window())) {
    Log.report(OCHRE_LOG_WARNING, "Failed to show window: {}", SDL_GetError());
  }
}

// May be called again: the exchange hands the pointer out once, and a second call finds nothing to
// destroy. The renderer goes before the window it draws into. Holding eventMutex keeps the window
// alive while another thread is looking at its events.
void destroy_window() {
  g_state.nativeSize = 0;
  if (g_state.renderer != nullptr) SDL_DestroyRenderer(g_state.renderer);
  g_state.renderer = nullptr;
  const std::lock_guard lock(g_state.eventMutex);
  if (SDL_Window* window = g_state.window.exchange(nullptr)) SDL_DestroyWindow(window);
}

SDL_Window* get_sdl_window() { return g_state.window; }
SDL_Renderer* get_sdl_renderer() { return g_state.renderer; }
void set_surface_ready(bool ready) { g_state.surfaceReady = ready; }
bool is_presentable() { return get_sdl_window() != nullptr && g_state.surfaceReady; }
bool native_resize_pending() { return g_state.nativeResizePending; }

OchreWindowSize get_window_size() {
  SDL_Window* window = get_sdl_window();
  OchreWindowSize size{};
  // SDL lets only the main thread ask for the size. Other threads, and the main thread once the
  // window is gone, get the last reading, which is all zeros before the first one.
  if (window != nullptr && SDL_IsMainThread()) {
    size = ReadNativeSize(window);
    const std::lock_guard lock(g_state.mutex);
    g_state.seenSize = size;
  } else {
    const std::lock_guard lock(g_state.mutex);
    size = g_state.seenSize;
  }
  // Worked out anew on each call from the current settings, so every thread sees a changed scale
  // without waiting for the main thread to read the window again.
  const gfx::Size frameBuffer =
      frame_buffer_size({g_state.frameBufferScale, g_state.aspectFit, g_state.force169},
                        {size.nativeFbWidth, size.nativeFbHeight}, vi::configured_fb_size());
  size.fbWidth = frameBuffer.width;
  size.fbHeight = frameBuffer.height;
  return size;
}

bool native_window_size_matches(u32 width, u32 height) {
  // With nothing to compare, the answer is true, so that the caller sees no mismatch.
  if (width == 0 || height == 0 || get_sdl_window() == nullptr) return true;
  // Both lengths sit in one atomic value and so belong to the same moment: 1920 x 1080 is 1920 <<
  // 32 | 1080. 0 means not known, and the size is then looked up.
  if (const u64 native = g_state.nativeSize) return native == (u64{width} << 32 | height);
  const OchreWindowSize size = get_window_size();
  return size.nativeFbWidth == width && size.nativeFbHeight == height;
}

std::optional<OchreWindowSize> take_new_size() {
  // Cleared before the size is read: a resize flagged during the reading stays pending for the
  // next call instead of being lost.
  g_state.nativeResizePending = false;
  const OchreWindowSize size = get_window_size();
  if (SameSize(size, g_state.syncedSize)) return std::nullopt;
  // The synced scale is 0 until the first size is taken, so a new window logs no change.
  if (size.scale != g_state.syncedSize.scale && g_state.syncedSize.scale > 0) {
    Log.report(OCHRE_LOG_INFO, "Display scale changed to {}", size.scale);
  }
  g_state.syncedSize = size;
  if (g_state.renderer != nullptr) {
    SDL_SetRenderLogicalPresentation(g_state.renderer, static_cast<int>(size.nativeFbWidth),
                                     static_cast<int>(size.nativeFbHeight),
                                     SDL_LOGICAL_PRESENTATION_DISABLED);
    // With logical presentation off, this scale alone maps coordinates to pixels: at scale 2, x =
    // 100 lands on pixel 200.
    SDL_SetRenderScale(g_state.renderer, size.scale, size.scale);
  }
  return size;
}

// The forced 16:9 comes first, then the window's own shape if the surface is to be filled, then
// the locked ratio. Without any of them it returns false and sets the aspect to 0.
bool get_present_aspect_ratio(f32& aspect) {
  if (g_state.force169) {
    aspect = 16.0f / 9.0f;
    return true;
  }
  if (g_state.surfaceFill && get_sdl_window() != nullptr) {
    const OchreWindowSize size = get_window_size();
    if (size.nativeFbWidth != 0 && size.nativeFbHeight != 0) {
      aspect = static_cast<f32>(size.nativeFbWidth) / static_cast<f32>(size.nativeFbHeight);
      return true;
    }
  }
  // Taken only now, because get_window_size above locks the same mutex, which is not recursive.
  const std::lock_guard lock(g_state.mutex);
  aspect = 0;
  if (g_state.presentAspectWidth > 0) {
    // The height can't be 0 here: lock_present_aspect_ratio stores two positive numbers or two
    // zeros.
    aspect = vi::present_aspect_correction() * static_cast<f32>(g_state.presentAspectWidth) /
             static_cast<f32>(g_state.presentAspectHeight);
  }
  return aspect > 0;
}

void lock_present_aspect_ratio(int width, int height) {
  // One bad number clears both: 4 x 0 is stored as 0 x 0, which means not locked.
  const bool valid = width > 0 && height > 0;
  const std::lock_guard lock(g_state.mutex);
  g_state.presentAspectWidth = valid ? width : 0;
  g_state.presentAspectHeight = valid ? height : 0;
}

void unlock_present_aspect_ratio() { lock_present_aspect_ratio(0, 0); }

}  // namespace ochre::window
