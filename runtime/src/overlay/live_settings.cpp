// What each setting changes in the running system, from the start on and whenever the player
// changes it.
#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_timer.h>

#include "audio/audio_backend.h"
#include "audio/ax_dsp_hle.h"
#include "audio/music_attenuation.h"
#include "config/user_config.h"
#include "input/input_blocked.h"
#include "input/pad_bindings.h"
#include "input/pad_rumble.h"
#include "overlay/configured_buttons.h"
#include "overlay/gamepad_database.h"
#include "overlay/options_panel.h"
#include "overlay/picture_settings.h"
#include "overlay/settings_overlay.h"
#include "pad.h"

namespace settings_overlay {
namespace {

void StopAllMotors() {
  constexpr u32 kStop[kPadPorts] = {PAD_MOTOR_STOP_HARD, PAD_MOTOR_STOP_HARD, PAD_MOTOR_STOP_HARD,
                                    PAD_MOTOR_STOP_HARD};
  PADControlAllMotors(kStop);
}

void FollowSoundSettings() {
  RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  settings.volume.Follow(
      [](const f32& volume) { AudioBackend::Instance().SetMasterVolume(volume); });
  settings.muted.Follow([](const bool& muted) { AudioBackend::Instance().SetMuted(muted); });
  settings.music_volume.Follow(MusicAttenuation::SetMusicVolume);
  settings.sound_effects_volume.Follow(MusicAttenuation::SetSoundEffectsVolume);
  settings.ui_volume.Follow(MusicAttenuation::SetUiVolume);
  settings.voices_volume.Follow(MusicAttenuation::SetVoicesVolume);
  settings.attenuate_music_when_media_plays.Follow(MusicAttenuation::SetEnabled);
  settings.mix_worker.Follow(AxDspHle::SetMixWorkerEnabled);
}

}  // namespace

void InitializeRuntimeSettings() {
  RuntimeConfigFile::Get().rumble.Follow([](const bool& enabled) {
    PAD_HLE_SetRumbleEnabled(enabled);
    if (!enabled) StopAllMotors();
  });
  InputBindings::Reload();
  controller_mapping_wizard::LoadPersistedMappings();
  ApplyConfiguredMappings();
  FollowSoundSettings();
  FollowPictureSettings();
  OpenRequestedTab();
  PADBlockInput(false);
  InputBindings::SetInputBlocked(false);
}

void ReleaseControllers() {
  bool lightChanged = false;
  for (s32 port = 0; port < static_cast<s32>(kPadPorts); ++port) {
    const s32 index = PADGetIndexForPort(port);
    SDL_Gamepad* gamepad = index < 0 ? nullptr : PADGetSDLGamepadForIndex(static_cast<u32>(index));
    if (gamepad) lightChanged |= SDL_SetGamepadLED(gamepad, 0, 0, 0);
  }
  StopAllMotors();
  // The process ends next, and the commands must have left by then.
  if (lightChanged) SDL_Delay(120);
}

}  // namespace settings_overlay
