/*
 * Draws the settings of the controllers for one port at a time, the one in g_controllerPort. A
 * port listens either to the keyboard or to a pad, and DrawControllerSettings shows the rows for
 * just one of them. Changes go to the pad library at once and are then serialized there; pad
 * buttons are also kept as texts in the config through Store, because ApplyConfiguredMappings puts
 * those texts back onto controllers later. Both places have to agree, or an old layout returns
 * when a controller changes. g_expanded remembers between frames which rows show a second control.
 */
#include "overlay/controller_panel.h"

#include <SDL3/SDL_scancode.h>
#include <fmt/format.h>

#include <array>
#include <span>
#include <string>

#include "input/wii_remote_input.h"
#include "overlay/appearance.h"
#include "overlay/configured_buttons.h"
#include "overlay/mapping_wizard.h"
#include "overlay/native_binding_text.h"
#include "overlay/rebind_capture.h"
#include "overlay/rows.h"
#include "pad.h"

namespace settings_overlay {
namespace {

using ControllerNames::kGameCubeButtons;

// Native names in the order of kGameCubeButtons.
using Preset = std::array<const char*, 12>;
// The two presets differ in the first four entries only, the face buttons: east and south are
// swapped, and so are north and west.
constexpr Preset kClassicProPreset = {"east",    "south",     "north",         "west",
                                      "start",   "back",      "left_shoulder", "right_shoulder",
                                      "dpad_up", "dpad_down", "dpad_left",     "dpad_right"};
constexpr Preset kPlayStationPreset = {"south",   "east",      "west",          "north",
                                       "start",   "back",      "left_shoulder", "right_shoulder",
                                       "dpad_up", "dpad_down", "dpad_left",     "dpad_right"};

// Mouse buttons share the field for keys with SDL's scancodes, which aren't negative. -1 is left
// out because it means that no key is bound.
constexpr s32 kMouseLeft = -2, kMouseMiddle = -3, kMouseRight = -4;

// Left Shift and the right mouse button occur in kWasdAxes too, so one press works a button and an
// axis together.
constexpr PADKeyButtonBinding kWasdButtons[] = {{kMouseLeft, PAD_BUTTON_A},
                                                {SDL_SCANCODE_SPACE, PAD_BUTTON_B},
                                                {SDL_SCANCODE_E, PAD_BUTTON_X},
                                                {SDL_SCANCODE_Q, PAD_BUTTON_Y},
                                                {SDL_SCANCODE_RETURN, PAD_BUTTON_START},
                                                {kMouseMiddle, PAD_TRIGGER_Z},
                                                {SDL_SCANCODE_LSHIFT, PAD_TRIGGER_L},
                                                {kMouseRight, PAD_TRIGGER_R},
                                                {SDL_SCANCODE_UP, PAD_BUTTON_UP},
                                                {SDL_SCANCODE_DOWN, PAD_BUTTON_DOWN},
                                                {SDL_SCANCODE_LEFT, PAD_BUTTON_LEFT},
                                                {SDL_SCANCODE_RIGHT, PAD_BUTTON_RIGHT}};
// In the order of PadAxis.
constexpr s32 kWasdAxes[] = {SDL_SCANCODE_D,      SDL_SCANCODE_A, SDL_SCANCODE_W, SDL_SCANCODE_S,
                             SDL_SCANCODE_L,      SDL_SCANCODE_J, SDL_SCANCODE_I, SDL_SCANCODE_K,
                             SDL_SCANCODE_LSHIFT, kMouseRight};

// The library's getters take the port as u32 or as s32, so there is an overload for each, and the
// type of the getter picks it. A null list becomes an empty span, which callers can loop over or
// measure without a check.
template <typename Slot>
std::span<Slot> Slots(Slot* (*get)(u32, u32*), int port) {
  u32 count = 0;
  Slot* slots = get(static_cast<u32>(port), &count);
  return slots ? std::span(slots, count) : std::span<Slot>();
}
template <typename Slot>
std::span<Slot> Slots(Slot* (*get)(s32, u32*), int port) {
  u32 count = 0;
  Slot* slots = get(port, &count);
  return slots ? std::span(slots, count) : std::span<Slot>();
}

// button is an index into kGameCubeButtons. The texts have no port: what is stored for one holds
// for all.
void Store(size_t button, const std::string& text) {
  RuntimeConfigFile::Get().controller_buttons[button].Set(text);
}

// ---- Keyboard and mouse

void ApplyWasdPreset(int port) {
  const u32 unsignedPort = static_cast<u32>(port);
  for (const PADKeyButtonBinding& binding : kWasdButtons) {
    PADSetKeyButtonBinding(unsignedPort, binding);
  }
  // kWasdAxes has ten entries and must have one for each axis slot, since the slot number is its
  // index.
  for (u16 axis = 0; axis < kPadAxisSlots; ++axis) {
    PADSetKeyAxisBinding(unsignedPort, {kWasdAxes[axis], axis});
  }
  PADSerializeMappings();
}

// True while the port listens to the keyboard.
bool DrawKeyboardSwitch(int port) {
  // A port without key bindings counts as switched off.
  const bool active = !Slots(PADGetKeyButtonBindings, port).empty();
  const char* label = GameHearsPads() ? "Keyboard and mouse" : "Keyboard and mouse as a pad";
  if (!SwitchRow({label, nullptr, WhetherHeard()}, active)) return active;
  PADSetKeyboardActive(static_cast<u32>(port), !active);
  PADSerializeMappings();
  if (active) return false;
  // The preset goes in only if every key is -1, so keys that the player chose survive switching
  // the keyboard off and on.
  bool anyKey = false;
  for (const PADKeyButtonBinding& binding : Slots(PADGetKeyButtonBindings, port)) {
    anyKey |= binding.key != -1;
  }
  if (!anyKey) ApplyWasdPreset(port);
  return true;
}

void DrawKeyboardBindings(int port) {
  Note("Replaces the gamepad on this port. F10 opens settings.");
  if (ButtonRow("Use WASD + mouse preset")) ApplyWasdPreset(port);
  Heading("Button mapping", WhetherHeard());
  // Counts on through both lists, so that no two rows share an id, even where their labels are
  // alike.
  int id = 0;
  for (const PADKeyButtonBinding& binding : Slots(PADGetKeyButtonBindings, port)) {
    ImGui::PushID(id++);
    DrawKeyBinding(PADGetButtonName(binding.padButton), binding.key, RebindKind::KeyboardButton,
                   binding.padButton);
    ImGui::PopID();
  }
  Heading("Stick and trigger mapping", WhetherHeard());
  for (const PADKeyAxisBinding& binding : Slots(PADGetKeyAxisBindings, port)) {
    const char* direction = PADGetAxisDirectionLabel(binding.padAxis);
    const std::string label =
        fmt::format("{} {}", PADGetAxisName(binding.padAxis), direction ? direction : "");
    ImGui::PushID(id++);
    DrawKeyBinding(label.c_str(), binding.key, RebindKind::KeyboardAxis, binding.padAxis);
    ImGui::PopID();
  }
}

// ---- Who plays on the port

void DrawAssignment(int port) {
  ImGui::Separator();
  const char* name = PADGetName(port);
  ImGui::TextWrapped("Assigned: %s", name ? name : "None");
  ImGui::BeginDisabled(!name);
  if (ButtonRow("Unassign controller")) {
    PADClearPort(port);
    // Lets the next ApplyConfiguredMappings treat all ports as new. Otherwise the same controller,
    // put back on this port, could be taken for one that already has its buttons.
    ForgetConfiguredControllers();
  }
  ImGui::EndDisabled();
}

std::string ControllerLabel(u32 index) {
  const char* name = PADGetNameForControllerIndex(index);
  std::string label = name ? name : "Unknown controller";
  // The first port that holds the controller is named, counted from 1 for the player: port 0 reads
  // (Port 1). Without a port the name stands alone.
  for (s32 port = 0; port < static_cast<s32>(kPadPorts); ++port) {
    if (PADGetIndexForPort(port) != static_cast<s32>(index)) continue;
    return label + fmt::format(" (Port {})", port + 1);
  }
  return label;
}

void DrawConnectedControllers(int port) {
  if (!ImGui::CollapsingHeader("Assign connected controller")) return;
  for (u32 index = 0; index < PADCount(); ++index) {
    // Two controllers of the same model can have the same label; the index keeps their ids apart.
    ImGui::PushID(static_cast<int>(index));
    if (ImGui::Selectable(ControllerLabel(index).c_str(), PADGetIndexForPort(port) == s32(index),
                          ImGuiSelectableFlags_DontClosePopups)) {
      // The order matters: the port gets its controller first, then the memory is cleared, and
      // only then are the buttons applied. With the memory kept, ports with an unchanged index
      // would be skipped.
      PADSetPortForIndex(index, static_cast<u32>(port));
      ForgetConfiguredControllers();
      ApplyConfiguredMappings();
    }
    ImGui::PopID();
  }
}

void DrawRumbleSettings() {
  Heading("Vibration");
  Draw(Switch{.label = "Controller vibration",
              .setting = &RuntimeUserConfig::rumble,
              .tooltip = "Applies to every port."});
}

// ---- Its buttons

// Rows whose second control is shown although nothing is bound there yet, of one port.
struct ExpandedRows {
  std::array<bool, 12> rows{};
  int port = -1;
};
ExpandedRows g_expanded;

// Sets the pad of this port now and stores the same names for controllers that come later. Each
// second control is unbound, so "or" rows fold back to "+".
void ApplyPreset(int port, const Preset& preset) {
  for (size_t i = 0; i < preset.size(); ++i) {
    const auto* item = ControllerNames::FindNativeButton(preset[i]);
    if (!item) continue;
    const u16 padButton = kGameCubeButtons[i].padButton;
    PADSetButtonMapping(port, {item->code, padButton});
    PADSetAltButtonMapping(port, {PAD_NATIVE_NONE, padButton});
    Store(i, preset[i]);
  }
  g_expanded.rows = {};
  PADSerializeMappings();
}

PADButtonMapping* FindSlot(std::span<PADButtonMapping> slots, u16 padButton) {
  for (PADButtonMapping& slot : slots) {
    if (slot.padButton == padButton) return &slot;
  }
  return nullptr;
}

void RestoreDefaults(int port) {
  PADRestoreDefaultMapping(port);
  // Reads back what the library restored and stores it as texts. Without this the config would
  // keep the former buttons and put them onto the next controller.
  for (size_t i = 0; i < kGameCubeButtons.size(); ++i) {
    const PADButtonMapping* slot =
        FindSlot(Slots(PADGetButtonMappings, port), kGameCubeButtons[i].padButton);
    if (slot) Store(i, NativeItem(slot->nativeButton).configName);
  }
  g_expanded.rows = {};
  PADSerializeMappings();
}

void DrawPresets(int port) {
  Heading("Presets", WhetherHeard());
  if (ImGui::Button("GameCube")) RestoreDefaults(port);
  ImGui::SameLine();
  if (ImGui::Button("Classic Controller Pro")) ApplyPreset(port, kClassicProPreset);
  ImGui::SameLine();
  if (ImGui::Button("PlayStation")) ApplyPreset(port, kPlayStationPreset);
}

// Measured from a sample label, so the width follows the font, and buttons and sliders of all rows
// line up.
f32 BindingWidth() {
  return ImGui::CalcTextSize("Right shoulder (RB / R1)").x + ImGui::GetFrameHeight() +
         2 * ImGui::GetStyle().FramePadding.x;
}

// How far a stick or a trigger must move. True: the player let go of the slider.
bool DrawThresholdSlider(int port, PADButtonMapping& slot, bool alternate) {
  if (!IsAxisCode(slot.nativeButton)) return false;
  // The threshold is a percentage in bits 8 to 15 of the native code.
  int threshold = static_cast<int>(slot.nativeButton >> 8 & 0xFF);
  ImGui::SetNextItemWidth(BindingWidth());
  if (ImGui::SliderInt(alternate ? "##altThreshold" : "##primaryThreshold", &threshold, 1, 100,
                       "Threshold: %d%%", ImGuiSliderFlags_AlwaysClamp)) {
    // Clears the old threshold and keeps all other bits. From 30 to 50, for example, 0x1E00 is
    // taken out and 0x3200 put in.
    const u32 code = (slot.nativeButton & ~0xFF00u) | static_cast<u32>(threshold) << 8;
    // Applied while the slider still moves, so the player can feel the change; storing waits for
    // the release.
    alternate ? PADSetAltButtonMapping(port, {code, slot.padButton})
              : PADSetButtonMapping(port, {code, slot.padButton});
  }
  // Refers to the item drawn last, so nothing may be drawn between the slider and this line.
  return ImGui::IsItemDeactivatedAfterEdit();
}

// True: a threshold was changed.
bool DrawBinding(int port, const ControllerNames::GameCubeButton& button, PADButtonMapping& slot,
                 bool alternate) {
  ImGui::BeginGroup();
  const bool none = alternate && slot.nativeButton == PAD_NATIVE_NONE;
  // ImGui doesn't show what follows ##, but it counts for the id: None##alt reads None and stays
  // distinct from the primary button even if both have the same label.
  const std::string label = fmt::format(
      "{}##{}", none ? "None" : NativeItem(slot.nativeButton).label, alternate ? "alt" : "primary");
  if (ImGui::Button(label.c_str(), {BindingWidth(), 0})) {
    BeginRebind(RebindKind::ControllerButton, button.padButton, button.label, alternate);
  }
  const bool released = DrawThresholdSlider(port, slot, alternate);
  ImGui::EndGroup();
  return released;
}

void DrawButtonRow(int port, size_t row, PADButtonMapping& primary, PADButtonMapping* alternate) {
  const ControllerNames::GameCubeButton& button = kGameCubeButtons[row];
  ImGui::AlignTextToFramePadding();
  ImGui::TextUnformatted(button.label);
  ImGui::SameLine(Em(7));
  bool released = DrawBinding(port, button, primary, false);
  const bool unbound = !alternate || alternate->nativeButton == PAD_NATIVE_NONE;
  // Three cases: without an alternate slot the row ends after the primary; an unbound slot shows
  // "+" until the row is expanded; otherwise the second control follows after "or".
  if (alternate && unbound && !g_expanded.rows[row]) {
    ImGui::SameLine();
    if (ImGui::Button("+")) {
      // Keeps the second control in view from the next frame on, although nothing is bound to it
      // while the capture waits.
      g_expanded.rows[row] = true;
      BeginRebind(RebindKind::ControllerButton, button.padButton, button.label, true);
    }
    ImGui::SetItemTooltip("Add a second binding; pressing either one works");
  } else if (alternate) {
    ImGui::SameLine();
    ImGui::TextUnformatted("or");
    ImGui::SameLine();
    // |= rather than ||, which would leave the second control undrawn in the frame where the first
    // slider is released.
    released |= DrawBinding(port, button, *alternate, true);
  }
  if (!released) return;
  // Primary and alternate share one text, so both are written even if just one threshold changed.
  Store(row,
        BindingText(primary.nativeButton, unbound ? PAD_NATIVE_NONE : alternate->nativeButton));
  PADSerializeMappings();
}

void DrawButtons(int port) {
  Heading("Button mapping", WhetherHeard());
  Note(
      "LT / L2 = left trigger. RT / R2 = right trigger.\n"
      "LB / L1 = left shoulder. RB / R1 = right shoulder.\n"
      "Click a binding, then press an input. No input for 10 seconds clears it.\n"
      "The buttons hold for the controllers of all ports.");
  const auto primary = Slots(PADGetButtonMappings, port);
  const auto alternate = Slots(PADGetAltButtonMappings, port);
  for (size_t row = 0; row < kGameCubeButtons.size(); ++row) {
    // Matched by button and not by position, so the library's slots may be in another order than
    // the rows. A button without a slot gets no row.
    PADButtonMapping* slot = FindSlot(primary, kGameCubeButtons[row].padButton);
    if (!slot) continue;
    ImGui::PushID(static_cast<int>(row));
    DrawButtonRow(port, row, *slot, FindSlot(alternate, kGameCubeButtons[row].padButton));
    ImGui::PopID();
  }
}

void DrawController(int port) {
  // Vibration is offered here as well, since it doesn't depend on the mapping.
  if (WiiRemoteInput::IsRemoteChannel(static_cast<u32>(port))) {
    Note("The game reads this controller as a Wii Remote, so the button mapping does not apply.");
    DrawRumbleSettings();
    return;
  }
  // Less than a full set of slots means there is no mapping to edit, so presets and rows are left
  // out.
  if (Slots(PADGetButtonMappings, port).size() != kPadButtonSlots) {
    Note("Assign a controller to edit its buttons");
    return;
  }
  // Expanded rows belong to one port; choosing another folds them all.
  if (g_expanded.port != port) g_expanded = {.port = port};
  DrawPresets(port);
  DrawButtons(port);
  DrawExpressionSettings(port);
  DrawRumbleSettings();
}

}  // namespace

bool GameHearsPads() { return GameServices::IsUsed(GameService::Controllers); }
// Goes beside headings and switches as a remark. The settings stay usable either way.
const char* WhetherHeard() { return GameHearsPads() ? "" : kNotInThisVersion; }

void DrawControllerSettings() {
  if (!GameHearsPads()) {
    Warning(fmt::format(
        "This game is played with keyboard and mouse: F1 > Controls has its keys. It doesn't hear "
        "gamepads and real remotes, nor what is set here {}.",
        kNotInThisVersion));
    ImGui::Separator();
  }
  for (int port = 0; port < static_cast<int>(kPadPorts); ++port) {
    if (port > 0) ImGui::SameLine();
    ImGui::RadioButton(fmt::format("Port {}", port + 1).c_str(), &g_controllerPort, port);
  }
  ImGui::Separator();
  const int port = g_controllerPort;
  // The switch is drawn in any case and returns the state after a click, so the right half of the
  // panel follows in the same frame.
  if (DrawKeyboardSwitch(port)) {
    DrawKeyboardBindings(port);
    return;
  }
  DrawAssignment(port);
  controller_mapping_wizard::DrawSetupList();
  // Comes before the check for connected controllers, so remotes can be set up while there are
  // none.
  if (ImGui::CollapsingHeader("Wii Remotes (Bluetooth)")) DrawWiiRemoteSettings(port);
  if (PADCount() == 0) {
    Note("No controller connected");
    return;
  }
  DrawConnectedControllers(port);
  DrawController(port);
}

}  // namespace settings_overlay
