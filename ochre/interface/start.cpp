// Starts and stops the whole renderer.
#include <SDL3/SDL_error.h>
#include <SDL3/SDL_filesystem.h>
#include <SDL3/SDL_stdinc.h>
#include <fmt/format.h>

#include <string>
#include <utility>

#include "ochre/core/config.h"
#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "ochre/frame/frame.h"
#include "ochre/input/input.h"
#include "ochre/interface/events.h"
#include "ochre/overlay/imgui_overlay.h"
#include "ochre/overlay/system_information.h"
#include "ochre/pass/frame_worker.h"
#include "ochre/present/presentation.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/upscale/texture_upscale.h"
#include "ochre/window/window.h"
#include "platform/environment.h"

namespace ochre {
namespace {

constexpr Module Log{"ochre"};

// The texts that g_config and the start's result point to.
struct OwnedTexts {
  // Assigning to one of these may move its characters, so pointers taken from an earlier start end
  // with the next one.
  std::string appName, configPath, cachePath, basePath, pipelineCachePath, error;
};
OwnedTexts& Texts() {
  // Allocated once and not freed, so the pointers stay valid even while static objects are being
  // destroyed at exit.
  static OwnedTexts& texts = *new OwnedTexts;
  return texts;
}

bool g_windowStarted = false;
bool g_inputStarted = false;

// Returns a pointer into the copy, which holds until the same string is assigned again. Null
// becomes an empty text, so the result is never null.
const char* Keep(std::string& owned, const char* text) {
  owned = text != nullptr ? text : "";
  return owned.c_str();
}

std::string PreferencesFolder(const char* appName) {
  char* folder = SDL_GetPrefPath(nullptr, appName);
  std::string path = folder != nullptr ? folder : ".";
  // SDL leaves freeing the path to the caller. SDL_free accepts null, so the failed case, which
  // falls back to the current directory, needs no branch.
  SDL_free(folder);
  return path;
}

void CopyConfiguration(const OchreConfig& config) {
  OwnedTexts& texts = Texts();
  // This copies the caller's pointers too. The steps below replace them with pointers to owned
  // copies; a null basePath stays null.
  g_config = config;
  g_config.appName = Keep(texts.appName, config.appName);
  // The paths fall back in a chain, so their order matters: configPath to the preferences folder,
  // cachePath to configPath, pipelineCachePath to cachePath. If the host gives only the configPath
  // "/a", all three become "/a".
  texts.configPath =
      config.configPath != nullptr ? config.configPath : PreferencesFolder(g_config.appName);
  g_config.configPath = texts.configPath.c_str();
  g_config.cachePath =
      Keep(texts.cachePath, config.cachePath != nullptr ? config.cachePath : g_config.configPath);
  if (config.basePath != nullptr) g_config.basePath = Keep(texts.basePath, config.basePath);
  g_config.pipelineCachePath =
      Keep(texts.pipelineCachePath,
           config.pipelineCachePath != nullptr ? config.pipelineCachePath : g_config.cachePath);
  gx::g_perPixelLighting = config.perPixelLighting;
  gfx::texture_upscale::set_config(config.textureUpscaleFactor, config.textureUpscaleMaxSource,
                                   config.textureUpscaleSharpen);
  // Read back from the module, so the log shows the values it holds and not those that were asked
  // for.
  const gfx::texture_upscale::Config upscale = gfx::texture_upscale::config();
  Log.report(OCHRE_LOG_INFO,
             "render options: per_pixel_lighting={} texture_upscale={}x (sources up to {}px, "
             "sharpen {:.2f})",
             config.perPixelLighting, upscale.factor, upscale.maxSourceSize, upscale.sharpen);
}

// Each attempt gets a window of its own: what a window can do is settled when it is made.
bool TryBackend(OchreBackend backend) {
  // Evaluated from left to right, stopping at the first failure: the window, the device made for
  // it, and for the null back end also a renderer.
  if (window::create_window(backend) && webgpu::initialize(backend) &&
      (backend != OCHRE_BACKEND_NULL || window::create_renderer())) {
    return true;
  }
  // Without this the next attempt would find the window of the failed one.
  window::destroy_window();
  return false;
}

// Vulkan is what this system has. The null back end shows nothing, so only who asks for it gets it.
bool StartBackend(OchreBackend wanted) {
  // AUTO and VULKAN go straight to the last line, so Vulkan is not tried twice.
  if (wanted != OCHRE_BACKEND_AUTO && wanted != OCHRE_BACKEND_VULKAN) {
    if (TryBackend(wanted)) return true;
    Log.report(OCHRE_LOG_WARNING,
               "Requested graphics backend {} is unavailable on this system; falling back to "
               "automatic selection",
               static_cast<u32>(wanted));
  }
  return TryBackend(OCHRE_BACKEND_VULKAN);
}

bool WantsFrameWorker() { return platform::IsSwitchedOn("OXBARROW_OCHRE_OVERLAP_ENCODE"); }

// The text has to be copied: callers pass the characters of a temporary string or of an exception,
// and both are gone before the host reads the result.
OchreInfo Failed(const char* error) {
  OchreInfo info{};
  info.failed = 1;
  info.errorMessage = Keep(Texts().error, error);
  return info;
}

OchreInfo Start(const OchreConfig& config) {
  CopyConfiguration(config);
  // Set before the first step that can fail, so that ochre_shutdown also does its work after a
  // start that broke off halfway.
  g_windowStarted = true;
  if (!window::initialize() || !window::initialize_event_watch())
    return Failed(fmt::format("No window can be opened here: {}.", SDL_GetError()).c_str());
  if (!StartBackend(static_cast<OchreBackend>(config.desiredBackend))) {
    return Failed(fmt::format("No Vulkan driver that can draw into a window was found.\n\nPlease "
                              "install the driver of your graphics card. On Debian and Ubuntu it "
                              "is in the package mesa-vulkan-drivers, for cards by NVIDIA in "
                              "nvidia-driver.\n\nThe system says: {}.",
                              SDL_GetError())
                      .c_str());
  }
  window::show_window();
  gfx::initialize();
  const OchreWindowSize size = window::get_window_size();
  imgui::create_context();
  // The host's callback sits between the two ImGui steps: the context already exists, and what the
  // callback sets up is there when imgui::initialize runs.
  if (config.imGuiInitCallback != nullptr) config.imGuiInitCallback(&size);
  imgui::initialize();
  log_system_information();
  if (WantsFrameWorker()) gfx::start_frame_worker();

  OchreInfo info{};
  info.backend = ochre_get_backend();
  // These point into the owned texts, not into the caller's configuration, which may go away after
  // the call.
  info.configPath = g_config.configPath;
  info.cachePath = g_config.cachePath;
  info.window = window::get_sdl_window();
  info.windowSize = size;
  return info;
}

}  // namespace
}  // namespace ochre

using namespace ochre;

// The configuration must not be null. Exceptions derived from std::exception end here and become a
// failed result.
OchreInfo ochre_initialize(int, char**, OchreConfig* config) {
  try {
    return Start(*config);
  } catch (const std::exception& error) {
    return Failed(error.what());
  }
}

const OchreEvent* ochre_update() {
  // Input starts with the first update. The exchange returns the old value, so this happens once
  // until ochre_shutdown clears the flag.
  if (!std::exchange(g_inputStarted, true)) input::initialize();
  return poll_events();
}

void ochre_shutdown() {
  // A second call, or one without a start before it, does nothing.
  if (!std::exchange(g_windowStarted, false)) return;
  gfx::abort_frame();
  gfx::stop_frame_worker();
  // With a presenter that hangs, the device must live until the process ends.
  if (!present::stop_presenter()) return;
  present::release_images();
  // What uses the device goes before webgpu::shutdown, and the window goes last.
  imgui::shutdown();
  gfx::shutdown();
  webgpu::shutdown();
  if (std::exchange(g_inputStarted, false)) input::shutdown();
  window::shutdown();
}
