/*
 * Draws the tab for playing with keyboard and mouse. DrawControlsTab goes from top to bottom in
 * each pass: modes, mouse settings, the motion panel's switch and last the table of keys. Most
 * rows only name a member of RuntimeUserConfig and leave showing and storing it to Draw. The
 * switches for mouse look and the motion panel have their state elsewhere, so they pass SwitchRow
 * the present value and flip it here when it returns true. Nothing is remembered here between
 * passes.
 */
#include <fmt/format.h>

#include "config/user_config.h"
#include "input/mouse_look.h"
#include "overlay/action_keys.h"
#include "overlay/appearance.h"
#include "overlay/controller_panel.h"
#include "overlay/mouse_look_hint.h"
#include "overlay/options_panel.h"
#include "overlay/overlay_windows.h"
#include "overlay/rows.h"

namespace settings_overlay {
namespace {

void DrawModes() {
  Draw(Switch{.label = "Keyboard and mouse mode (virtual Wii Remote + Nunchuk)",
              .setting = &RuntimeUserConfig::keyboard_mouse});
  // The first match wins: keyboard mode is named even when pads are heard, and "nothing" is left
  // for a game that has neither.
  const char* active = RuntimeConfigFile::KelvaneKeyboardMouseMode() ? "keyboard and mouse"
                       : GameHearsPads()                             ? "Wii Remote"
                                                                     : "nothing";
  if (GameHearsPads()) {
    Note(fmt::format(
        "Off: play with a real Wii Remote paired over Bluetooth (F10 > Controller settings). "
        "Active now: {}.",
        active));
  } else {
    // The text is the same, its weight is not: while the switch is on it merely says what turning
    // it off would mean; while it is off it describes the player's actual state, so it becomes a
    // warning.
    const bool on = RuntimeConfigFile::Get().keyboard_mouse.Configured();
    (on ? Note : Warning)(
        fmt::format("Off: play with a real Wii Remote {}, so the game has no controls at all. "
                    "Active now: {}.",
                    kNotInThisVersion, active));
  }
  // HidesCursor reads this setting in each pass. Off doesn't mean that the cursor stays: it still
  // goes after five seconds without mouse activity.
  Draw(Switch{.label = "Hide the mouse cursor while playing",
              .setting = &RuntimeUserConfig::hide_cursor,
              .note = "It comes back while F1 or F10 is open."});
  Draw(Switch{.label = "Wii Remote battery always full (no low-battery warning)",
              .setting = &RuntimeUserConfig::wiimote_battery_full,
              .note = "The game polls the remote every few seconds; it is answered 4/4 right "
                      "away."});
  Draw(Switch{.label = "Keyboard and mouse icons in the game's prompts",
              .setting = &RuntimeUserConfig::keyboard_icons,
              .tooltip =
                  "Replaces the Wii Remote and Nunchuk button textures (A, B, Z, C, +, -, 1, 2, "
                  "D-pad, stick, gestures) with key caps showing the primary binding of this tab. "
                  "Generated at startup in UserData/texture_replacements/keyboard_icons; key names "
                  "follow the keyboard's layout. The game's text still says 'button'."});
  Heading("Aiming sensitivity");
  ImGui::TextWrapped(
      "This is the game's own option, saved in your save file: game menu > Options > Controls > "
      "Sensitivity (Basic / Standard / Advanced). Advanced has the smallest dead zone and the "
      "fastest turn.");
}

// The hint shows itself while it is being placed.
void DrawHintPlace() {
  RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  ImGui::TextUnformatted("Mouse look hint (top of the screen)");
  // The group makes one item of the three sliders and the button, so the two questions after
  // EndGroup cover them all. An item drawn in between would take the group's place.
  ImGui::BeginGroup();
  Draw(Amount{.label = "Hint size",
              .setting = &RuntimeUserConfig::mouse_look_hint_scale,
              .low = 0.4f,
              .high = 2,
              .format = "%.2fx"});
  Draw(Amount{.label = "Hint position X",
              .setting = &RuntimeUserConfig::mouse_look_hint_x,
              .low = 0,
              .high = 100,
              .format = "%.1f %%",
              .factor = 100});
  // Y is the panel's top edge, so the range ends at 95: at 100 the panel would start at the
  // screen's lower border and be out of sight.
  Draw(Amount{.label = "Hint position Y",
              .setting = &RuntimeUserConfig::mouse_look_hint_y,
              .low = 0,
              .high = 95,
              .format = "%.1f %%",
              .factor = 100});
  if (ButtonRow("Reset hint size and position")) {
    // Each setting brings its own fallback in its terms, so no default has to be repeated here.
    for (Setting<f32>* setting : {&settings.mouse_look_hint_scale, &settings.mouse_look_hint_x,
                                  &settings.mouse_look_hint_y}) {
      setting->Set(setting->Terms().fallback);
    }
  }
  ImGui::EndGroup();
  // Active counts as well as hovered, because a drag goes on when the mouse leaves the slider. The
  // preview is asked for again in each pass while this holds.
  if (ImGui::IsItemActive() || ImGui::IsItemHovered()) PreviewMouseLookHint();
  Note(
      "X = centre of the panel across the screen, Y = its top edge from the top. The panel is "
      "shown while you hover or drag these sliders. \"Mouse look on/off\" below is the key that "
      "switches it.");
}

void DrawMouse() {
  Heading("Keyboard and mouse");
  const bool enabled = KelvaneMouseLook::Enabled();
  if (SwitchRow({"Camera follows the mouse in first person (mouse look)",
                 "Moving the mouse turns the camera like a PC game, while the game's pointer stays "
                 "centred. It acts only while aiming in first person without a lock-on; in menus, "
                 "on the map, in the player's sphere form and in cutscenes the cursor is absolute "
                 "again. F1 releases the mouse."},
                enabled)) {
    KelvaneMouseLook::SetEnabled(!enabled);
  }
  DrawHintPlace();
  // The range begins above 0, where the mouse would turn nothing. At 0.10, a movement of 100
  // pixels stands for 10 degrees.
  Draw(Amount{.label = "Mouse sensitivity",
              .setting = &RuntimeUserConfig::mouse_look_sensitivity,
              .low = 0.02f,
              .high = 1,
              .format = "%.2f degrees per pixel"});
  Draw(Amount{.label = "Mouse smoothing",
              .setting = &RuntimeUserConfig::mouse_look_smoothing,
              .low = 0,
              .high = 0.9f,
              .format = "%.2f",
              .tooltip = "0 = none: the camera follows the mouse instantly on both axes (the "
                         "game's own smoothing is bypassed). Higher values spread each movement "
                         "over several frames."});
  Draw(Switch{.label = "Invert the mouse's vertical axis",
              .setting = &RuntimeUserConfig::mouse_look_invert_y,
              .note = "The maximum turn rate is the game's own (Sensitivity option above)."});
  Draw(Switch{.label = "Pointer without the game's smoothing (less latency)",
              .setting = &RuntimeUserConfig::raw_pointer,
              .tooltip = "The game averages the Wii Remote pointer position to remove jitter; with "
                         "a mouse it only adds delay. Affects the pointer in menus, the map and "
                         "first person."});
}

}  // namespace

void DrawControlsTab() {
  DrawModes();
  DrawMouse();
  Heading("Motion and keys");
  // HasSomethingToShow looks at the same flag, so the panel keeps the overlay drawing after the
  // menu has closed.
  if (SwitchRow({"Wii Remote and Nunchuk motion panel (F6)"}, g_showRemoteMotion)) {
    g_showRemoteMotion = !g_showRemoteMotion;
  }
  Note(
      "Keyboard and mouse mode only: roll, depth, IR camera and accelerometers.\n"
      "The mouse moves the pointer. Click a cell, then press the key, or the mouse button on the "
      "cell. Escape is bound, too; F1 leaves without a change.\n"
      "Right-click a cell to clear it. Changes apply immediately.");
  DrawActionKeys();
}

}  // namespace settings_overlay
