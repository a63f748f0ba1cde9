/*
 * Draws the settings' menu bar, and a dimmed picture with a hint behind it, while g_topBarVisible
 * is set. DrawSettingsBar fills the bar from left to right; each menu's function builds its title
 * and returns if the menu is closed, so the lines inside run only while it is open. Menus with
 * setting lines hold a RowWidth for as long as they draw. Changes go straight to the settings of
 * RuntimeConfigFile, while the items at the right end only set flags.
 */
#include "overlay/settings_bar.h"

#include <fmt/format.h>
#include <imgui_internal.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "audio/music_attenuation.h"
#include "embedded_image.h"
#include "input/key_bindings.h"
#include "ochre.h"
#include "overlay/appearance.h"
#include "overlay/controller_panel.h"
#include "overlay/notices.h"
#include "overlay/overlay_windows.h"
#include "overlay/picture_rows.h"
#include "overlay/picture_settings.h"
#include "overlay/rebind_capture.h"
#include "overlay/rows.h"

namespace settings_overlay {
namespace {

// 30 em, or on a narrow display what is left after 3 em.
f32 MenuWidth() { return std::min(Em(30), ImGui::GetIO().DisplaySize.x - Em(3)); }

void DrawHint() {
  const ImGuiViewport& viewport = *ImGui::GetMainViewport();
  // The background list lies behind all ImGui windows. An alpha of 0x46, or 70 of 255, darkens the
  // picture by about 27 percent.
  ImGui::GetBackgroundDrawList()->AddRectFilled(
      viewport.Pos, {viewport.Pos.x + viewport.Size.x, viewport.Pos.y + viewport.Size.y},
      0x46000000);
  // An open menu lies where the hint does.
  if (ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopupId | ImGuiPopupFlags_AnyPopupLevel)) return;
  const NoticeWindow window(
      "Settings input hint",
      {viewport.Pos.x + viewport.Size.x / 2, viewport.Pos.y + ImGui::GetFrameHeight() + 10},
      {0.5f, 0}, 0.55f);
  constexpr const char* kLines[] = {"Settings open - game controls disabled.",
                                    "Press F10 to return to the game."};
  // The first line gives the width in which each line is centred, so it should remain the longest.
  const f32 width = ImGui::CalcTextSize(kLines[0]).x;
  const f32 left = ImGui::GetCursorPosX();
  for (const char* line : kLines) {
    ImGui::SetCursorPosX(left + (width - ImGui::CalcTextSize(line).x) / 2);
    ImGui::TextUnformatted(line);
  }
}

void DrawResolutionMenu() {
  const Resolution* current = CurrentResolution();
  // Without a current entry the size is called Custom. The part from "###" alone makes the ID, so
  // the menu stays open when a choice changes its title.
  const std::string title =
      std::string("Resolution: ") + (current ? current->menuLabel : "Custom") + "###ResolutionMenu";
  if (!ImGui::BeginMenu(title.c_str())) return;
  for (const Resolution& resolution : kResolutions) {
    // The tick compares addresses, so `current` has to point into kResolutions. The last argument
    // greys out sizes that don't fit the interpolation.
    if (ImGui::MenuItem(resolution.menuLabel, nullptr, &resolution == current,
                        SizeFitsInterpolation(resolution.multiplier))) {
      RuntimeConfigFile::Get().resolution_multiplier.Set(resolution.multiplier);
    }
  }
  ImGui::EndMenu();
}

void DrawGraphicsMenu() {
  if (!ImGui::BeginMenu("Graphics")) return;
  const RowWidth width(MenuWidth());
  Draw(Switch{.label = "Force 16:9",
              .setting = &RuntimeUserConfig::force_16_9,
              .note = "Keep a 16:9 image with black bars when the window has another shape."});
  ImGui::Separator();
  constexpr u32 kBloom = 0x10;
  Setting<u32>& disabled = RuntimeConfigFile::Get().disabled_post_processing_paths;
  // The setting holds the paths that are disabled, so the switch is on while the bit is set.
  if (SwitchRow({"Disable bloom", nullptr, WhenNoticed(disabled)},
                (disabled.Value() & kBloom) != 0)) {
    // Flips this bit alone and keeps the others: 0x11 becomes 0x01, and the next press makes it
    // 0x11 again.
    disabled.Set(disabled.Value() ^ kBloom);
  }
  // The note would promise too much for a setting that never takes effect.
  if (disabled.Effect() != TakesEffect::Never) {
    Note("Applied when the next scene renderer is created.");
  }
  ImGui::Separator();
  DrawDisplayMode();
  if (ochre_get_display_mode() == OCHRE_DISPLAY_EXCLUSIVE) {
    Note(
        "Requests the closest native-resolution display mode to the output frame rate (60 Hz, or "
        "the frame interpolation target).");
  }
  DrawInterpolation("Race frame interpolation (experimental)", &ImageRate::menuLabel);
  Note("Frame interpolation is experimental, you might find visual artifacts");
  Draw(Switch{.label = "Disable copy filter", .setting = &RuntimeUserConfig::disable_copy_filter});
  Draw(Switch{.label = "Skip draws while shaders compile",
              .setting = &RuntimeUserConfig::skip_unready_pipelines});
  Draw(Switch{.label = "Show FPS", .setting = &RuntimeUserConfig::show_fps});
  ImGui::Separator();
  ImGui::Text("Graphics API: %s", BackendName());
  ImGui::EndMenu();
}

void DrawControllerMenu() {
  if (!ImGui::BeginMenu("Controller settings")) return;
  const RowWidth width(MenuWidth());
  DrawControllerSettings();
  // Belongs in the same menu as the lines that start a capture, since it also polls the inputs.
  // Coming after them, it can show a capture that was started in this very pass.
  DrawRebindPrompt();
  ImGui::EndMenu();
}

const char* ExternalMediaStatus() {
  // Media that plays is reported first, whatever the state of the media controls. Availability is
  // asked only once their initialization is complete.
  if (MusicAttenuation::IsExternalMediaPlaying()) {
    const auto effect = RuntimeConfigFile::Get().attenuate_music_when_media_plays.Effect();
    // Muting is mentioned only if the setting can take effect.
    return effect == TakesEffect::Never ? "External media is playing."
                                        : "External media is playing; game music is muted.";
  }
  if (!MusicAttenuation::IsMediaControlInitializationComplete())
    return "Checking external audio...";
  return MusicAttenuation::IsMediaControlAvailable() ? "No external media is currently playing."
                                                     : "Media controls are unavailable.";
}

// One press would do both.
void WarnOfSharedMuteKey() {
  const s32 key = RuntimeConfigFile::Get().mute_key.Value();
  // Each action has two controls, and i runs through both: 5 is the second control of action 2.
  // Only keys above 0 are compared, since -1 for none and the negative mouse codes would become
  // huge numbers in the cast.
  for (u32 i = 0; key > 0 && i < KelvaneKeyBindings::ActionCount() * 2; ++i) {
    if (KelvaneKeyBindings::Binding(i / 2, i % 2) != static_cast<u32>(key)) continue;
    Warning(fmt::format("{} is also the game's key for \"{}\".",
                        KelvaneKeyBindings::BindingName(static_cast<u32>(key)),
                        KelvaneKeyBindings::Action(i / 2).label));
  }
}

void DrawAudioMenu() {
  const RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  // Built before BeginMenu, because the closed menu shows the state in the bar. The volume is
  // rounded, not cut: 0.556 gives 56%.
  const std::string state = settings.muted.Value()
                                ? "Muted"
                                : fmt::format("{}%", std::lround(settings.volume.Value() * 100));
  if (!ImGui::BeginMenu(("Audio: " + state + "###AudioSettingsMenu").c_str())) return;
  const RowWidth width(MenuWidth());
  constexpr std::pair<const char*, Member<f32>> kVolumes[] = {
      {"Master", &RuntimeUserConfig::volume},
      {"Music", &RuntimeUserConfig::music_volume},
      {"Sound Effects", &RuntimeUserConfig::sound_effects_volume},
      {"UI", &RuntimeUserConfig::ui_volume},
      {"Voices", &RuntimeUserConfig::voices_volume}};
  for (const auto& [label, setting] : kVolumes) {
    // The settings hold 0 to 1 and the sliders show percent.
    Draw(Amount{.label = label,
                .setting = setting,
                .low = 0,
                .high = 100,
                .format = "%.0f%%",
                .factor = 100});
  }
  Draw(Switch{.label = "Mute", .setting = &RuntimeUserConfig::muted});
  DrawKeyBinding("Mute shortcut", settings.mute_key.Value(), RebindKind::MuteShortcut, 0);
  WarnOfSharedMuteKey();
  ImGui::Separator();
  Draw(Switch{.label = "Mix audio on a worker thread",
              .setting = &RuntimeUserConfig::mix_worker,
              .tooltip = "Runs the AX/DSP voice mix off the game thread. Turn this off if you "
                         "suspect an audio problem; the mix then runs inline as it used to."});
  ImGui::Separator();
  Draw(Switch{.label = "Mute game music while external media is playing",
              .setting = &RuntimeUserConfig::attenuate_music_when_media_plays});
  if (settings.attenuate_music_when_media_plays.Value()) Note(ExternalMediaStatus());
  DrawRebindPrompt();
  ImGui::EndMenu();
}

// Without the menu that was open when the bar was hidden. Arrows and gamepads choose among the
// menus at once.
void StartAnew() {
  // Must run between BeginMainMenuBar and the first menu, while the bar is the current window.
  ImGuiWindow* bar = ImGui::GetCurrentWindow();
  ImGui::ClosePopupsOverWindow(nullptr, false);
  ImGui::FocusWindow(bar);
  // FocusWindow goes back to the main layer, but the bar's items are in the menu layer.
  // NavInitWindow starts in the layer set here, so this stands between the two.
  ImGui::GetCurrentContext()->NavLayer = ImGuiNavLayer_Menu;
  ImGui::NavInitWindow(bar, true);
}

void DrawRightEnd() {
  constexpr const char* kHide = "Hide (F10)";
  const ImGuiStyle& style = ImGui::GetStyle();
  // Room for both items: their texts, padding on both sides of each, the gap between them and 8
  // pixels at the edge.
  const f32 start = ImGui::GetWindowWidth() - ImGui::CalcTextSize(kHide).x -
                    ImGui::CalcTextSize("X").x - 4 * style.FramePadding.x - style.ItemSpacing.x - 8;
  // In a narrow bar the items follow the menus instead of covering them.
  ImGui::SetCursorPosX(std::max(ImGui::GetCursorPosX(), start));
  // The bar is still drawn to its end in this pass and is missing from the next.
  if (ImGui::MenuItem(kHide)) g_topBarVisible = false;
  if (ImGui::MenuItem("X")) g_exitPromptOpen = true;
}

}  // namespace

void DrawSettingsBar() {
  if (!g_topBarVisible) return;
  DrawHint();
  if (!ImGui::BeginMainMenuBar()) return;
  // True in the first pass after the bar was hidden. It comes before the menus, so that one left
  // open is closed before it could be drawn again.
  if (ImGui::IsWindowAppearing()) StartAnew();
  ImGui::TextUnformatted(std::string(RuntimeProduct::Active().displayName).c_str());
  ImGui::Separator();
  DrawResolutionMenu();
  DrawGraphicsMenu();
  DrawControllerMenu();
  DrawAudioMenu();
  DrawRightEnd();
  ImGui::EndMainMenuBar();
}

}  // namespace settings_overlay
