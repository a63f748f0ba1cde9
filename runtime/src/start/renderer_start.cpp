/*
 * Brings up the renderer from the player's settings. StartRenderer condenses the picture settings,
 * fills an OchreConfig from them, makes the calls that belong before initialisation and then opens
 * the window. A failure there is thrown as NoPicture; otherwise the window's placement is noted,
 * the callbacks and hooks are installed and the outcome is logged. The order matters, since the
 * later steps use the window and backend that initialisation returns.
 */
#include "start/renderer_start.h"

#include <SDL3/SDL_video.h>

#include <algorithm>
#include <iostream>
#include <stdexcept>
#include <string>
#include <utility>

#include "bridge/guest_write_generations.h"
#include "bridge/renderer_frame.h"
#include "config/config_places.h"
#include "config/user_config.h"
#include "config/window_placement.h"
#include "embedded_image.h"
#include "input/wii_remote_input.h"
#include "ochre.h"
#include "overlay/key_icons.h"
#include "overlay/settings_overlay.h"
#include "start/host_options.h"
#include "start/renderer_callbacks.h"
#include "start/window_icon.h"
#include "vi.h"
#include "video/frame_presentation.h"

namespace fs = std::filesystem;

namespace {

struct GraphicsBackend {
  const char* name;
  u32 backend;
};
// Both lookups walk this table, so a further backend needs just a row here to be selectable and to
// have a name in the log.
constexpr GraphicsBackend kGraphicsBackends[] = {
    {"auto", OCHRE_BACKEND_AUTO}, {"d3d12", OCHRE_BACKEND_D3D12}, {"vulkan", OCHRE_BACKEND_VULKAN}};

const char* BackendName(u32 backend) {
  for (const GraphicsBackend& row : kGraphicsBackends) {
    if (row.backend == backend) return row.name;
  }
  return "unknown";
}

u32 BackendNumber(const std::string& name) {
  for (const GraphicsBackend& row : kGraphicsBackends) {
    if (name == row.name) return row.backend;
  }
  // An unknown or misspelt name leads to the automatic choice rather than an error.
  return OCHRE_BACKEND_AUTO;
}

// What several settings together say about the picture.
struct Picture {
  bool widescreen;
  // True when either setting asks for 16:9. With widescreen off and force_16_9 on, this is true
  // while the field above stays false.
  bool wide;
  f32 resolutionMultiplier;
};

Picture ReadPicture(const RuntimeUserConfig& config) {
  const bool widescreen = config.widescreen.Value();
  // A negative multiplier becomes 0; there is no upper limit here.
  return {widescreen, widescreen || config.force_16_9.Value(),
          std::max(config.resolution_multiplier.Value(), 0.0f)};
}

fs::path CreateCacheFolder() {
  const fs::path folder = RuntimeConfigFile::ApplicationDataDirectory() / "Cache";
  std::error_code error;
  fs::create_directories(folder, error);
  // A failure is logged and no more. The path is returned all the same, so the renderer is still
  // given a cache folder.
  if (error) {
    std::cerr << "[runtime] Unable to create renderer cache directory "
              << RuntimeConfigFile::PathToUtf8(folder) << ": " << error.message() << std::endl;
  }
  return folder;
}

void FillFromSettings(OchreConfig& out, const RuntimeUserConfig& config, const Picture& picture) {
  out.desiredBackend = BackendNumber(config.graphics_api.Value());
  out.msaa = config.msaa.Value();
  out.textureAnisotropy = static_cast<u16>(config.anisotropic_filtering.Value());
  out.allowJoystickBackgroundEvents = true;
  out.textureReplacements = config.texture_replacements.Value();
  // Dumps need replacements to be on as well. StartRenderer may switch replacements on later for
  // the key icons, which leaves this value as it was.
  out.textureDumps = out.textureReplacements && config.texture_dumps.Value();
  out.disableCopyFilter = config.disable_copy_filter.Value();
  out.perPixelLighting = config.per_pixel_lighting.Value();
  out.textureUpscaleFactor = config.texture_upscale.Value();
  out.textureUpscaleMaxSource = config.texture_upscale_max_size.Value();
  out.textureUpscaleSharpen = config.texture_upscale_sharpen.Value();
  // A position counts only as a pair: with one half stored, the flag stays false, though both
  // values are still copied.
  out.windowPositionSet = config.window_x.Stored() && config.window_y.Stored();
  out.windowPosX = config.window_x.Value();
  out.windowPosY = config.window_y.Value();
  // Without a stored width the shape decides: 854 for a wide picture, 640 otherwise.
  out.windowWidth = config.window_width.Stored().value_or(picture.wide ? 854 : 640);
  out.windowHeight = config.window_height.Value();
}

void FillIcon(OchreConfig& out) {
  // The renderer keeps the pointer until the process ends.
  static const auto& icon = *new WindowIcon(
      LoadWindowIcon(RuntimeConfigFile::ExecutableDirectory().value_or(fs::path()) / "icon.png"));
  // Without an icon the three fields keep the values that the caller's OchreConfig already has.
  if (icon.size == 0) return;
  out.iconRGBA8 = icon.rgba.data();
  out.iconWidth = icon.size;
  out.iconHeight = icon.size;
}

void LogBackend(const RuntimeUserConfig& config, u32 desired, u32 actual) {
  // The automatic choice can't be missed, so the fallback message needs a named backend that
  // differs from the one in use.
  if (desired != OCHRE_BACKEND_AUTO && actual != desired) {
    std::cerr << "[runtime] graphics_api=\"" << config.graphics_api.Value()
              << "\" is not available on this system; ochre fell back to \"" << BackendName(actual)
              << "\". See the [ochre::gpu] lines above for the reason." << std::endl;
  } else {
    std::cerr << "[runtime] graphics backend: " << BackendName(actual) << std::endl;
  }
}

void LogSummary(const Picture& picture, const OchreWindowSize& size) {
  const auto truth = [](bool value) { return value ? "true" : "false"; };
  std::cerr << "[runtime-config] video.widescreen=" << truth(picture.widescreen)
            << " force_16_9=" << truth(picture.wide) << " SCGetAspectRatio=" << picture.wide
            << " resolutionMultiplier=" << picture.resolutionMultiplier << " window=" << size.width
            << "x" << size.height << " native=" << size.nativeFbWidth << "x" << size.nativeFbHeight
            << " viewportPolicy=" << (picture.wide ? "16:9" : "fit")
            << " presentAspect=" << (picture.wide ? "16:9" : "4:3") << std::endl;
}

// Settings of the player's that nothing follows yet. Without a word he would look for his
// own mistake.
void LogSettingsWithoutEffect(const RuntimeUserConfig& config) {
  for (const AnySetting* setting : config.all) {
    // Settings that do have an effect, or that the player hasn't touched, stay out of the log.
    if (!setting->IsSetInVain()) continue;
    std::cerr << "[runtime-config] " << setting->section << '.' << setting->key
              << " has no effect in this version" << std::endl;
  }
}

// A queue of finished frames would only add to the time between a button and its picture.
void LimitPresentQueue() {
  if (!RuntimeConfigFile::Get().present_queue_limit.Value()) {
    return;
  }
  constexpr u32 kFrames = 1;
  InstallDxgiFrameLatencyLimit(kFrames);
  std::cerr << "[runtime] [frame-latency] presentation queue limited to " << kFrames << " frame(s)"
            << std::endl;
}

}  // namespace

void StartRenderer() {
  const RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  const Picture picture = ReadPicture(settings);
  // OchreConfig takes bare pointers into this string and the path strings below. They are named
  // locals so that the pointers stay valid throughout ochre_initialize; a temporary would be gone
  // before the call.
  const std::string appName(RuntimeProduct::Active().displayName);
  const fs::path dataFolder = RuntimeConfigFile::ApplicationDataDirectory();
  const std::string configPath = RuntimeConfigFile::PathToUtf8(dataFolder);
  const std::string cachePath = RuntimeConfigFile::PathToUtf8(CreateCacheFolder());

  OchreConfig config{};
  config.appName = appName.c_str();
  config.configPath = configPath.c_str();
  config.cachePath = cachePath.c_str();
  const std::string programFolder =
      RuntimeConfigFile::PathToUtf8(RuntimeConfigFile::ExecutableDirectory().value_or(fs::path()));
  config.basePath = programFolder.c_str();
  FillFromSettings(config, settings, picture);
  FillIcon(config);
  config.logCallback = RuntimeOchreLogCallback;
  config.logLevel = OCHRE_LOG_DEBUG;
  config.imGuiInitCallback = [](const OchreWindowSize* size) { settings_overlay::ImGuiInit(size); };

  VISetFrameBufferScale(picture.resolutionMultiplier);
  WiiRemoteInput::ConfigureSdlHints(settings.wii_remotes.Value());
  ochre_set_efb_persistence(true);
  std::cerr << "[gx] [kelvane-efb-persistence] hardware EFB survives host presentation boundaries"
            << std::endl;
  LimitPresentQueue();
  // Generate runs only with the setting on. Its success turns replacements on even if the player
  // has them off; when it fails, the player's choice stands.
  if (RuntimeConfigFile::Get().keyboard_icons.Value() && KelvaneKeyIcons::Generate(dataFolder)) {
    config.textureReplacements = true;
  }

  SetWindowService(ServiceWindow);
  const OchreInfo info = ochre_initialize(0, nullptr, &config);
  // Checked before anything below uses the window, which a failed start need not provide.
  if (info.failed != 0) {
    throw NoPicture(info.errorMessage);
  }
  int x = 0, y = 0;
  SDL_GetWindowPosition(info.window, &x, &y);
  WindowPlacementPersistence::NoteOpened(x, y, info.windowSize.width, info.windowSize.height);
  LogBackend(settings, config.desiredBackend, info.backend);
  ochre_set_frame_worker_wait_callback(ServiceGuestTimingDuringOchreFrameWait);
  GxGuestWrite::InstallOchreHooks();
  settings_overlay::InitializeRuntimeSettings();
  // Registered once the renderer is up, since ApplyPresentation sets the renderer's viewport
  // policy. A later change of the setting then reaches the picture without a restart.
  RuntimeConfigFile::Get().widescreen.Follow(KelvaneHostOptions::ApplyPresentation);
  LogSummary(picture, info.windowSize);
  LogSettingsWithoutEffect(settings);
}
