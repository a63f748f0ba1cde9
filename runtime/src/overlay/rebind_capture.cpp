/*
 * Waits for a key, a mouse button or a controller input and binds it to a pad target or to the
 * mute shortcut. BeginRebind records in g_rebind what is held at that moment; DrawRebindPrompt
 * then opens the popup and polls the devices in each pass, and only what is newly pressed counts.
 * A press goes to CompleteRebind, clearing and running out of time go through ClearRebind, and
 * cancelling leaves the binding alone. EndHiddenRebind must come after the prompt within a pass,
 * since it ends a capture whose prompt was not drawn.
 */
#include "overlay/rebind_capture.h"

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_keyboard.h>
#include <SDL3/SDL_mouse.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "config/user_config.h"
#include "overlay/appearance.h"
#include "overlay/native_binding_text.h"
#include "overlay/overlay_windows.h"
#include "overlay/rows.h"
#include "pad.h"
#include "platform/precise_sleep.h"

namespace settings_overlay {
namespace {

constexpr s64 kPatience = 10'000'000'000;  // nanoseconds
constexpr int kRestZone = 8000;            // a stick below it is near its centre
// Half of an axis's range. The gap above kRestZone keeps a stick that trembles near its centre
// from being taken for a push.
constexpr int kPushed = 16384;
constexpr const char* kPopup = "Rebind input";

// Replaced as a whole by BeginRebind(). Once `active` is false, the prompt may stay for some
// passes but takes no more input.
struct RebindState {
  bool active = false;
  bool openRequested = false;
  RebindKind kind = RebindKind::KeyboardButton;
  u32 port = 0;
  u16 target = 0;
  bool alternate = false;
  u32 gamepadId = 0;  // SDL's; 0: none
  s64 deadline = 0;   // steady clock
  std::string label;
  // What is held, so that only new presses count.
  std::array<bool, 512> keysDown{};
  u32 mouseButtons = 0;
  std::array<bool, SDL_GAMEPAD_BUTTON_COUNT> buttonsDown{};
  std::array<bool, SDL_GAMEPAD_AXIS_COUNT> axisRested{};
};
RebindState g_rebind;
// Of the last drawing pass in which that was so.
u64 g_completedInPass = 0;
u64 g_promptInPass = 0;

SDL_Gamepad* GamepadOfPort(u32 port) {
  const s32 index = PADGetIndexForPort(static_cast<s32>(port));
  // Null when the port has no controller.
  return index < 0 ? nullptr : PADGetSDLGamepadForIndex(static_cast<u32>(index));
}

// The code of the last slot for this pad button.
u32 CodeOf(const PADButtonMapping* slots, u32 count, u16 padButton) {
  // Also the answer for a missing list or a button without a slot.
  u32 code = PAD_NATIVE_NONE;
  for (u32 i = 0; slots && i < count; ++i) {
    if (slots[i].padButton == padButton) code = slots[i].nativeButton;
  }
  return code;
}

void StoreControllerButton(u32 code) {
  const s32 port = static_cast<s32>(g_rebind.port);
  SDL_Gamepad* gamepad = GamepadOfPort(g_rebind.port);
  // Another controller may have taken the place of the one that was asked for.
  if (!gamepad || SDL_GetGamepadID(gamepad) != g_rebind.gamepadId) return;
  const PADButtonMapping slot{code, g_rebind.target};
  // Only one of the two mappings changes, but the file holds both in one text. So both are read
  // back below before the text is made.
  g_rebind.alternate ? PADSetAltButtonMapping(port, slot) : PADSetButtonMapping(port, slot);
  u32 count = 0, alternates = 0;
  const PADButtonMapping* primary = PADGetButtonMappings(port, &count);
  const PADButtonMapping* alternate = PADGetAltButtonMappings(port, &alternates);
  const std::string text = BindingText(CodeOf(primary, count, g_rebind.target),
                                       CodeOf(alternate, alternates, g_rebind.target));
  for (size_t i = 0; i < ControllerNames::kGameCubeButtons.size(); ++i) {
    if (ControllerNames::kGameCubeButtons[i].padButton != g_rebind.target) continue;
    // The settings run parallel to the table of buttons, so they share the index.
    RuntimeConfigFile::Get().controller_buttons[i].Set(text);
  }
  PADSerializeMappings();
}

void Cancel() {
  g_rebind.active = false;
  // Counts as completed, so that the Escape that cancels isn't used for something else in the same
  // pass.
  g_completedInPass = g_drawingPass;
}

void PollKeys(bool popupHovered) {
  int count = 0;
  const bool* keys = SDL_GetKeyboardState(&count);
  const size_t known = std::min(static_cast<size_t>(count), g_rebind.keysDown.size());
  // Begins at 1, as scancode 0 stands for an unknown key. The first binding clears `active` and
  // ends the loop, so two keys pressed together bind only one.
  for (size_t key = 1; key < known && g_rebind.active; ++key) {
    const bool pressed = keys[key] && !g_rebind.keysDown[key];
    // Updated in each pass: a key held from the start counts once it was released and pressed
    // again.
    g_rebind.keysDown[key] = keys[key];
    if (!pressed || key == SDL_SCANCODE_F10) continue;
    ClearsRebind(static_cast<u32>(key)) ? ClearRebind() : CompleteRebind(static_cast<u32>(key));
  }
  const u32 mouse = SDL_GetMouseState(nullptr, nullptr);
  // A click on the prompt's own buttons must work them and not be bound. The mute shortcut takes
  // keys only.
  const bool mouseCounts = !popupHovered && g_rebind.kind != RebindKind::MuteShortcut;
  for (int button = 1; button <= 5 && g_rebind.active && mouseCounts; ++button) {
    const u32 bit = SDL_BUTTON_MASK(button);
    // Down now and not in the last pass. Mouse buttons lie below -1, which means unmapped: left
    // (1) becomes -2, right (3) -4 and the second side button (5) -6.
    if ((mouse & ~g_rebind.mouseButtons & bit) != 0) CompleteRebind(static_cast<u32>(-1 - button));
  }
  // Also noted when clicks don't count, so a button pressed over an item and then dragged off it
  // is not taken for a new press.
  g_rebind.mouseButtons = mouse;
}

void PollGamepad() {
  const bool escape = SDL_GetKeyboardState(nullptr)[SDL_SCANCODE_ESCAPE];
  // Only here does Escape cancel; for the other kinds PollKeys() binds it like any key.
  if (escape && !g_rebind.keysDown[SDL_SCANCODE_ESCAPE]) Cancel();
  g_rebind.keysDown[SDL_SCANCODE_ESCAPE] = escape;
  SDL_Gamepad* gamepad = SDL_GetGamepadFromID(g_rebind.gamepadId);
  // Without its controller the prompt stays, and the deadline goes on running.
  if (!gamepad || !g_rebind.active) return;
  for (u32 i = 0; i < g_rebind.buttonsDown.size() && g_rebind.active; ++i) {
    const bool down = SDL_GetGamepadButton(gamepad, static_cast<SDL_GamepadButton>(i));
    const bool pressed = down && !g_rebind.buttonsDown[i];
    g_rebind.buttonsDown[i] = down;
    if (pressed) CompleteRebind(i);
  }
  constexpr u32 kFirstAxis = 0x13200;  // with a threshold of 50 %
  for (u32 i = 0; i < g_rebind.axisRested.size() && g_rebind.active; ++i) {
    const int position = SDL_GetGamepadAxis(gamepad, static_cast<SDL_GamepadAxis>(i));
    if (std::abs(position) < kRestZone) g_rebind.axisRested[i] = true;
    // An axis must have been near its centre since the start, so a trigger that was already pulled
    // is not bound by accident.
    if (std::abs(position) < kPushed || !g_rebind.axisRested[i]) continue;
    // The direction is part of the code: axis 1 at -20000 gives 0x13281, at 20000 it gives
    // 0x13201.
    CompleteRebind(kFirstAxis + i + (position < 0 ? 0x80 : 0));
  }
}

const char* Instruction() {
  switch (g_rebind.kind) {
    case RebindKind::ControllerButton:
      return "Press a controller button, pull a trigger, or move a stick.";
    case RebindKind::MuteShortcut: return "Press a keyboard key.";
    default: return "Press a keyboard key or click a mouse button.";
  }
}

void DrawPrompt() {
  ImGui::Text("Rebind: %s", g_rebind.label.c_str());
  ImGui::TextUnformatted(Instruction());
  ImGui::TextUnformatted("Release any held input first. Backspace or Delete clears the mapping.");
  ImGui::TextUnformatted(g_rebind.kind == RebindKind::ControllerButton
                             ? "Escape cancels. F10 is reserved for settings."
                             : "Escape can be bound. F10 is reserved for settings.");
  const f32 remaining = static_cast<f32>(g_rebind.deadline - platform::SteadyNanos()) * 1e-9f;
  // Rounded up, so 9.2 seconds show as 10 and 0 appears only when the time is over.
  ImGui::Text("Unmapped in %d seconds", std::max(static_cast<int>(std::ceil(remaining)), 0));
  const bool clear = ImGui::Button("Clear mapping");
  ImGui::SameLine();
  const bool cancel = ImGui::Button("Cancel");
  // After the buttons, so that the prompt looks the same while it waits for the mouse to be
  // released.
  if (!g_rebind.active) return;
  if (cancel) return Cancel();
  // Running out of time clears the mapping, as the text above announces; it doesn't restore the
  // old one.
  if (clear || remaining <= 0) {
    ClearRebind();
  } else if (SDL_GetKeyboardFocus()) {
    g_rebind.kind == RebindKind::ControllerButton ? PollGamepad()
                                                  : PollKeys(ImGui::IsAnyItemHovered());
  }
}

std::string KeyName(s32 code) {
  constexpr const char* kOthers[] = {"Mouse side 2", "Mouse side 1", "Mouse right",
                                     "Mouse middle", "Mouse left",   "Unmapped"};
  // From -6 to -1, shifted to 0 to 5: -2 finds "Mouse left" and -1 "Unmapped".
  if (code >= -6 && code < 0) return kOthers[code + 6];
  if (code < 0 || code >= SDL_SCANCODE_COUNT) return "Unknown";
  return SDL_GetScancodeName(static_cast<SDL_Scancode>(code));
}

}  // namespace

bool RebindActive() { return g_rebind.active; }
// Still true in the pass in which the capture ended, so the press that was just bound doesn't also
// act as a shortcut.
bool RebindTakesKeys() { return g_rebind.active || g_completedInPass == g_drawingPass; }
bool ClearsRebind(u32 scancode) {
  return scancode == SDL_SCANCODE_DELETE || scancode == SDL_SCANCODE_BACKSPACE;
}

void BeginRebind(RebindKind kind, u16 target, const char* label, bool alternate) {
  g_rebind = {};
  g_rebind.active = g_rebind.openRequested = true;
  g_rebind.kind = kind;
  // Fixed for the whole capture; choosing another port later doesn't redirect it.
  g_rebind.port = static_cast<u32>(g_controllerPort);
  g_rebind.target = target;
  g_rebind.alternate = alternate;
  g_rebind.label = label;
  g_rebind.deadline = platform::SteadyNanos() + kPatience;
  int count = 0;
  const bool* keys = SDL_GetKeyboardState(&count);
  // SDL may report more or fewer keys than the array holds, so the smaller number is copied.
  std::copy_n(keys, std::min(static_cast<size_t>(count), g_rebind.keysDown.size()),
              g_rebind.keysDown.begin());
  g_rebind.mouseButtons = SDL_GetMouseState(nullptr, nullptr);
  SDL_Gamepad* gamepad =
      kind == RebindKind::ControllerButton ? GamepadOfPort(g_rebind.port) : nullptr;
  // For keys there is nothing more to record. Without a controller the id stays 0 and no
  // controller input will match.
  if (!gamepad) return;
  g_rebind.gamepadId = SDL_GetGamepadID(gamepad);
  for (u32 i = 0; i < g_rebind.buttonsDown.size(); ++i) {
    g_rebind.buttonsDown[i] = SDL_GetGamepadButton(gamepad, static_cast<SDL_GamepadButton>(i));
  }
  for (u32 i = 0; i < g_rebind.axisRested.size(); ++i) {
    const int position = SDL_GetGamepadAxis(gamepad, static_cast<SDL_GamepadAxis>(i));
    // A stick that is pushed now starts as not rested and has to come back first.
    g_rebind.axisRested[i] = std::abs(position) < kRestZone;
  }
}

void CompleteRebind(u32 code) {
  // Negative codes for mouse buttons and "unmapped" travel as unsigned numbers and get their sign
  // back here. Controller codes are passed on as they are.
  const s32 key = static_cast<s32>(code);
  switch (g_rebind.kind) {
    case RebindKind::KeyboardButton:
      PADSetKeyButtonBinding(g_rebind.port, {key, g_rebind.target});
      PADSerializeMappings();
      break;
    case RebindKind::KeyboardAxis:
      PADSetKeyAxisBinding(g_rebind.port, {key, g_rebind.target});
      PADSerializeMappings();
      break;
    case RebindKind::ControllerButton: StoreControllerButton(code); break;
    case RebindKind::MuteShortcut: RuntimeConfigFile::Get().mute_key.Set(key); break;
  }
  g_rebind.active = false;
  g_completedInPass = g_drawingPass;
}

void ClearRebind() {
  // Clearing is a binding like others, with a code that means none: the controller has its own,
  // keys and the mute shortcut use -1.
  CompleteRebind(g_rebind.kind == RebindKind::ControllerButton ? ControllerNames::kDisabled
                                                               : static_cast<u32>(-1));
}

void EndHiddenRebind() {
  // Called before DrawRebindPrompt() in the same pass, this would end a capture that is still
  // shown.
  if (g_promptInPass != g_drawingPass) g_rebind.active = false;
}

void DrawRebindPrompt() {
  g_promptInPass = g_drawingPass;
  // Opened here and not in BeginRebind(), because ImGui looks a popup up by the ID stack, which
  // must be the same for OpenPopup and BeginPopupModal. One request opens it once.
  if (g_rebind.openRequested) ImGui::OpenPopup(kPopup);
  g_rebind.openRequested = false;
  const ImVec2 center = ImGui::GetMainViewport()->GetCenter();
  ImGui::SetNextWindowPos(center, ImGuiCond_Always, {0.5f, 0.5f});
  bool open = true;  // has a box that closes it
  // False as well after the box was used to close it; the capture then ends and the binding stays
  // as it was.
  if (!ImGui::BeginPopupModal(
          kPopup, &open, ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoSavedSettings)) {
    g_rebind.active = false;
    return;
  }
  DrawPrompt();
  // Not under a mouse button that has just been bound: its click would close the menu below, too.
  const bool mouseDown = ImGui::IsAnyMouseDown() || SDL_GetMouseState(nullptr, nullptr) != 0;
  // The popup outlasts the capture until each mouse button is up.
  if (!g_rebind.active && !mouseDown) ImGui::CloseCurrentPopup();
  ImGui::EndPopup();
}

void DrawKeyBinding(const char* label, s32 code, RebindKind kind, u16 target) {
  if (ValueRow({label}, KeyName(code).c_str())) BeginRebind(kind, target, label);
}

}  // namespace settings_overlay
