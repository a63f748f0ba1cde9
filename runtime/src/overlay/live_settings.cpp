// What each setting changes in the running system, from the start on and whenever the player
// changes it.
#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_timer.h>
#include <fmt/format.h>
#include <fmt/ranges.h>

#include "audio/audio_backend.h"
#include "audio/ax_dsp_hle.h"
#include "audio/music_attenuation.h"
#include "config/config_file.h"
#include "config/user_config.h"
#include "input/input_blocked.h"
#include "input/pad_bindings.h"
#include "input/pad_rumble.h"
#include "overlay/configured_buttons.h"
#include "overlay/gamepad_database.h"
#include "overlay/key_icons.h"
#include "overlay/notices.h"
#include "overlay/options_panel.h"
#include "overlay/picture_settings.h"
#include "overlay/settings_overlay.h"
#include "pad.h"

namespace settings_overlay {
namespace {

// Each port gets its own command in a single call. The hard stop brakes a motor instead of letting
// it run down.
void StopAllMotors() {
  constexpr u32 kStop[kPadPorts] = {PAD_MOTOR_STOP_HARD, PAD_MOTOR_STOP_HARD, PAD_MOTOR_STOP_HARD,
                                    PAD_MOTOR_STOP_HARD};
  PADControlAllMotors(kStop);
}

// The key lies beside Return, and a slip would last for all later starts.
void SayWhetherMuted(bool muted) {
  // A value of 0 or below means that no key is bound; the notice then names the way through the
  // menu, so it still says how to get the sound back.
  const s32 key = RuntimeConfigFile::Get().mute_key.Value();
  if (muted) {
    ShowNotice(NoticeAbout::Sound,
               fmt::format("Sound off: {} turns it on",
                           key > 0 ? KelvaneKeyIcons::KeyLabel(static_cast<u32>(key))
                                   : "F1 > Audio > Mute"));
  } else {
    EndNotice(NoticeAbout::Sound);
  }
}

// Ties each sound setting to the part that carries it out. The backend's setters need its
// instance, hence the lambdas; the others are passed as they stand.
void FollowSoundSettings() {
  RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  settings.volume.Follow(
      [](const f32& volume) { AudioBackend::Instance().SetMasterVolume(volume); });
  // One callback serves both the backend and the notice, so the two agree, also when the program
  // starts with the sound off.
  settings.muted.Follow([](const bool& muted) {
    AudioBackend::Instance().SetMuted(muted);
    SayWhetherMuted(muted);
  });
  settings.music_volume.Follow(MusicAttenuation::SetMusicVolume);
  settings.sound_effects_volume.Follow(MusicAttenuation::SetSoundEffectsVolume);
  settings.ui_volume.Follow(MusicAttenuation::SetUiVolume);
  settings.voices_volume.Follow(MusicAttenuation::SetVoicesVolume);
  settings.attenuate_music_when_media_plays.Follow(MusicAttenuation::SetEnabled);
  settings.mix_worker.Follow(AxDspHle::SetMixWorkerEnabled);
}

void ReportConfigFile() {
  const std::string& error = RuntimeConfigFile::ErrorInConfigFile();
  if (!error.empty()) {
    ShowProblem(NoticeAbout::ConfigFile,
                "Config.toml has an error: the defaults hold, and changes are not kept.\n" + error);
  }
  const std::vector<std::string>& refused = RuntimeConfigFile::Get().refused;
  if (!refused.empty()) {
    ShowProblem(NoticeAbout::ConfigFile,
                fmt::format("Config.toml sets these to something that can't be used, so their "
                            "defaults hold: {}",
                            fmt::join(refused, ", ")));
  }
}

}  // namespace

void InitializeRuntimeSettings() {
  RuntimeConfigFile::Get().rumble.Follow([](const bool& enabled) {
    PAD_HLE_SetRumbleEnabled(enabled);
    // A motor may be turning when the player switches rumble off, so each port gets a stop as
    // well.
    if (!enabled) StopAllMotors();
  });
  InputBindings::Reload();
  controller_mapping_wizard::LoadPersistedMappings();
  // They hold for the controllers of all ports.
  for (Setting<std::string>& button : RuntimeConfigFile::Get().controller_buttons) {
    button.Follow([](const std::string&) { ForgetConfiguredControllers(); });
  }
  ApplyConfiguredMappings();
  FollowSoundSettings();
  FollowPictureSettings();
  OpenRequestedTab();
  ReportConfigFile();
  // Input is let through last, when bindings, mappings and settings are in place, so that no press
  // meets half of them.
  PADBlockInput(false);
  InputBindings::SetInputBlocked(false);
}

void ReleaseControllers() {
  bool lightChanged = false;
  for (s32 port = 0; port < static_cast<s32>(kPadPorts); ++port) {
    const s32 index = PADGetIndexForPort(port);
    // A negative index means that the port has no controller. It must be caught before the cast,
    // which would turn -1 into 4294967295.
    SDL_Gamepad* gamepad = index < 0 ? nullptr : PADGetSDLGamepadForIndex(static_cast<u32>(index));
    // SDL returns false where the light can't be set, so the wait below is spent only if at least
    // one gamepad accepted the color. With |= the call runs for each gamepad, whatever the flag
    // already holds.
    if (gamepad) lightChanged |= SDL_SetGamepadLED(gamepad, 0, 0, 0);
  }
  StopAllMotors();
  // The process ends next, and the commands must have left by then.
  if (lightChanged) SDL_Delay(120);
}

}  // namespace settings_overlay
