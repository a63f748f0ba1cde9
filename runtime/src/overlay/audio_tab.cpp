/*
 * Lists the sound settings as rows, in the order the player sees them. Each row hands Draw a
 * pointer to its field of RuntimeUserConfig, so the tab keeps no value itself.
 */
#include "overlay/options_panel.h"
#include "overlay/rows.h"

namespace settings_overlay {

void DrawAudioTab() {
  // Range and format are in percent; factor ties them to the stored volume, so 0.5 there reads as
  // 50%.
  Draw(Amount{.label = "Master volume",
              .setting = &RuntimeUserConfig::volume,
              .low = 0,
              .high = 100,
              .format = "%.0f%%",
              .factor = 100});
  Draw(Switch{.label = "Mute", .setting = &RuntimeUserConfig::muted});
  ImGui::Separator();
  // In each pair the first text is shown and the second is the setting's value, which saved
  // settings must go on matching.
  Draw(Choice<std::string>{
      "Console sound mode",
      &RuntimeUserConfig::sound_mode,
      {{"Stereo", "stereo"}, {"Surround (Dolby Pro Logic II)", "surround"}, {"Mono", "mono"}},
      "Surround is matrix-encoded: only useful with a Pro Logic II decoder."});
  Draw(Switch{.label = "High-quality resampling (recommended)",
              .setting = &RuntimeUserConfig::host_audio_resampler,
              .tooltip = "Converts the game's 32 kHz to your sound card's rate with a 128-tap "
                         "polyphase filter. Off uses SDL's converter."});
  Draw(Switch{.label = "Mix audio on its own thread (like the Wii's DSP)",
              .setting = &RuntimeUserConfig::mix_worker,
              .tooltip = "Mixes voices and effects in parallel with the game, like the Wii's sound "
                         "chip, and notifies the game only when done. Frees the game thread. Same "
                         "result; turn it off if you notice any sound problem. Applies "
                         "immediately."});
}

}  // namespace settings_overlay
