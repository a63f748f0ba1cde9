/*
 * Passes the picture's settings to the renderer and keeps those in line that limit each other.
 * FollowPictureSettings applies the stored values and ties later changes to renderer calls, while
 * the Choose functions take what the player picks. StoreDisplayMode notices modes that changed by
 * another way; for that it compares with g_lastDisplayMode, which FollowPictureSettings must have
 * set to what the start got.
 */
#include "overlay/picture_settings.h"

#include <array>
#include <utility>

#include "calls/game_graphics_options.h"
#include "config/user_config.h"
#include "ochre.h"

namespace settings_overlay {
namespace {

// The index is the renderer's number of the mode, the text is what the file holds. Reordering
// would give stored names another meaning.
constexpr std::array kDisplayModeConfigNames = {"windowed", "borderless", "exclusive"};
constexpr f32 kLargestInterpolated = 4;

u32 ConfiguredDisplayMode() {
  const std::string name = RuntimeConfigFile::Get().display_mode.Value();
  for (u32 mode = 0; mode < kDisplayModeConfigNames.size(); ++mode) {
    if (name == kDisplayModeConfigNames[mode]) return mode;
  }
  // A name that is none of the three means a window.
  return OCHRE_DISPLAY_WINDOWED;
}

// In the last drawing pass, and at first what the start got. That may be another mode than the
// player's, who wants his again on the next screen.
u32 g_lastDisplayMode = OCHRE_DISPLAY_WINDOWED;

void KeepDisplayMode(u32 mode) {
  // Without a name for it a mode can't be stored, and an unchanged one needs no writing.
  if (mode == ConfiguredDisplayMode() || mode >= kDisplayModeConfigNames.size()) return;
  RuntimeConfigFile::Get().display_mode.Set(kDisplayModeConfigNames[mode]);
}

void ApplyTextureUpscale() {
  const RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  // The renderer takes all three values in one call, so a change of one sends the others again.
  ochre_set_texture_upscale(settings.texture_upscale.Value(),
                            settings.texture_upscale_max_size.Value(),
                            settings.texture_upscale_sharpen.Value());
}

}  // namespace

void ChooseDisplayMode(u32 mode) {
  ochre_set_display_mode(mode);
  // Asks for the mode again, because the request may have been refused; then the file keeps the
  // old one.
  if (ochre_get_display_mode() == mode) KeepDisplayMode(mode);
}

void StoreDisplayMode() {
  const u32 mode = ochre_get_display_mode();
  // Remembers and compares in one step. If the file says borderless but the start got a window,
  // both sides are windowed here and borderless stays in the file.
  if (std::exchange(g_lastDisplayMode, mode) != mode) KeepDisplayMode(mode);
}

void ChooseInterpolation(u32 imagesPerSecond) {
  RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  // Set before the check below, which reads this setting. Choosing 180 images at 6x brings the
  // size down to 4x; turning them off leaves it at 6x.
  settings.frame_interpolation_fps.Set(imagesPerSecond);
  if (!SizeFitsInterpolation(settings.resolution_multiplier.Value())) {
    settings.resolution_multiplier.Set(kLargestInterpolated);
  }
  // The screen's rate follows the images'.
  if (ochre_get_display_mode() == OCHRE_DISPLAY_EXCLUSIVE) {
    // The same mode once more, which makes the renderer choose the screen's rate anew.
    ochre_set_display_mode(OCHRE_DISPLAY_EXCLUSIVE);
  }
}

bool SizeFitsInterpolation(f32 multiplier) {
  return RuntimeConfigFile::Get().frame_interpolation_fps.Value() == 0 ||
         multiplier <= kLargestInterpolated;
}

const char* BackendName() {
  constexpr const char* kNames[] = {"Automatic", "Direct3D 11", "Direct3D 12", "Metal", "Vulkan",
                                    "OpenGL",    "OpenGL ES",   "WebGPU",      "Null"};
  const u32 backend = ochre_get_backend();
  return backend < std::size(kNames) ? kNames[backend] : "Unknown";
}

void FollowPictureSettings() {
  RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  settings.disabled_post_processing_paths.Follow([](const u32& mask) {
    RuntimeGameGraphicsOptions::DisabledPostProcessingPathsState() = mask;
  });
  // Before the size is followed, so that the renderer doesn't first get one that is too large for
  // the stored rate.
  if (!SizeFitsInterpolation(settings.resolution_multiplier.Value())) {
    settings.resolution_multiplier.Set(kLargestInterpolated);
  }
  settings.resolution_multiplier.Follow([](const f32& scale) { VISetFrameBufferScale(scale); });
  settings.frame_interpolation_fps.Follow(
      [](const u32& fps) { ochre_set_frame_interpolation_fps(fps); });
  ochre_set_display_mode(ConfiguredDisplayMode());
  // Read back and not copied from the setting: a refused mode would otherwise look like a change
  // in the next pass and overwrite the player's choice.
  g_lastDisplayMode = ochre_get_display_mode();
  settings.disable_copy_filter.Follow([](const bool& off) { ochre_set_disable_copy_filter(off); });
  settings.skip_unready_pipelines.Follow(
      [](const bool& skip) { ochre_set_skip_unready_pipelines(skip); });
  settings.anisotropic_filtering.Follow(
      [](const u32& level) { ochre_set_texture_anisotropy(static_cast<u16>(level)); });
  settings.per_pixel_lighting.Follow([](const bool& on) { ochre_set_per_pixel_lighting(on); });
  settings.parallel_texture_decode.Follow(
      [](const bool& on) { ochre_set_parallel_texture_decode(on); });
  settings.gpu_texture_decode.Follow([](const bool& on) { ochre_set_gpu_cmpr_decode(on); });
  // The value handed over is ignored in these three, since ApplyTextureUpscale() reads them all
  // itself.
  settings.texture_upscale.Follow([](const u32&) { ApplyTextureUpscale(); });
  settings.texture_upscale_max_size.Follow([](const u32&) { ApplyTextureUpscale(); });
  settings.texture_upscale_sharpen.Follow([](const f32&) { ApplyTextureUpscale(); });
}

}  // namespace settings_overlay
