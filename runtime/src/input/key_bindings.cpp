/*
 * Keeps two binding codes per action, loads and saves them by name, and lets the player press a
 * key to choose one. The table is filled once, on first use, from the defaults and then the
 * config. BeginCapture marks a slot as waiting; the event intake passes events to
 * CaptureKelvaneBinding until one fits, which fills the slot and ends the wait. Functions such as
 * SetBinding lock kelvaneInputMutex themselves, so code that already holds it must use the
 * unlocked ones, such as LoadKelvaneBindings.
 */
#include "input/key_bindings.h"

#include <SDL3/SDL_events.h>
#include <fmt/format.h>

#include <algorithm>
#include <iostream>

#include "config/user_config.h"
#include "input/keyboard_mouse.h"
#include "input/virtual_remote.h"
#include "platform/language.h"

using namespace KelvaneKeyBindings;

std::array<std::array<u32, 2>, kActionCount> kelvaneBindings;
int kelvaneCaptureAction = -1;
int kelvaneCaptureSlot = 0;

namespace {

bool kelvaneBindingsLoaded = false;

// inConfig is both written and looked up again, so it must stay the same in every language; the
// other two are for display.
struct MouseButtonName {
  const char* inConfig;
  const char* english;
  const char* spanish;
};
// SDL's buttons 1 to 5.
constexpr MouseButtonName kMouseButtonNames[] = {{"Mouse Left", "Left click", "Clic izquierdo"},
                                                 {"Mouse Middle", "Middle click", "Clic central"},
                                                 {"Mouse Right", "Right click", "Clic derecho"},
                                                 {"Mouse X1", "Mouse X1", "Raton X1"},
                                                 {"Mouse X2", "Mouse X2", "Raton X2"}};

// SDL counts from 1 and the table from 0, so button 3 is entry 2; 0 and 6 give null.
const MouseButtonName* NameOfMouseButton(u32 button) {
  return button >= 1 && button <= std::size(kMouseButtonNames) ? &kMouseButtonNames[button - 1]
                                                               : nullptr;
}

// 0: no key or mouse button has this name.
u32 CodeOf(const std::string& name) {
  // Mouse names come first and must match exactly; anything else is left to SDL's key names.
  for (u32 i = 0; i < std::size(kMouseButtonNames); ++i) {
    if (name == kMouseButtonNames[i].inConfig) return kMouseButton + 1 + i;
  }
  return SDL_GetScancodeFromName(name.c_str());
}

// A typing error must not take a button from the player, so its slot keeps the default.
u32 CodeOrDefault(const ActionInfo& action, u32 slot, const std::string& name) {
  // An empty name empties the slot on purpose and is no typing error.
  if (name.empty()) return 0;
  const u32 code = CodeOf(name);
  if (code != 0) return code;
  const std::string fallback = ConfigBindingName(action.defaults[slot]);
  std::cerr << fmt::format(
      "[runtime-config] [kelvane_keys] {}: there is no key or mouse button \"{}\"; using {}\n",
      action.id, name, fallback.empty() ? "none" : '"' + fallback + '"');
  return action.defaults[slot];
}

void ReportUnknownActions(const RuntimeUserConfig& config) {
  for (const auto& [id, names] : config.kelvane_keys) {
    bool known = false;
    for (u32 i = 0; i < kActionCount; ++i) known = known || id == Action(i).id;
    if (known) continue;
    std::cerr << "[runtime-config] [kelvane_keys] " << id << ": there is no such action\n";
  }
}

void UseDefaults(u32 action) {
  std::copy_n(Action(action).defaults, 2, kelvaneBindings[action].begin());
}

// The overlay's own keys: F1 and F5 to F10.
bool BelongsToOverlay(u32 scancode) {
  return scancode == SDL_SCANCODE_F1 ||
         (scancode >= SDL_SCANCODE_F5 && scancode <= SDL_SCANCODE_F10);
}

bool g_sparesMouse = false;  // under kelvaneInputMutex

// What an event would bind; 0: nothing.
u32 BindableCode(const SDL_Event& event) {
  // Without the repeat test, a key still held from before the capture would bind itself.
  if (event.type == SDL_EVENT_KEY_DOWN && !event.key.repeat) {
    return BelongsToOverlay(event.key.scancode) ? 0 : event.key.scancode;
  }
  return event.type == SDL_EVENT_MOUSE_BUTTON_DOWN && !g_sparesMouse
             ? kMouseButton + event.button.button
             : 0;
}

// Takes the code from all slots but one.
void UnbindElsewhere(u32 code, u32 action, u32 slot) {
  // The other slot of the same action is cleared as well. An action is saved when it has lost
  // something, and just once even if both slots did.
  for (u32 i = 0; i < kActionCount; ++i) {
    bool changed = false;
    for (u32 k = 0; k < 2; ++k) {
      if (kelvaneBindings[i][k] != code || (i == action && k == slot)) continue;
      kelvaneBindings[i][k] = 0;
      changed = true;
    }
    if (changed) SaveKelvaneBinding(i);
  }
}

}  // namespace

void LoadKelvaneBindings() {
  if (kelvaneBindingsLoaded) return;
  // Later calls return early, so a config changed afterwards isn't read into the table.
  kelvaneBindingsLoaded = true;
  const RuntimeUserConfig& config = RuntimeConfigFile::Get();
  ReportUnknownActions(config);
  for (u32 i = 0; i < kActionCount; ++i) {
    UseDefaults(i);
    const auto names = config.kelvane_keys.find(Action(i).id);
    // An action that the config leaves out keeps both defaults. One that is listed replaces both
    // slots, so a single name leaves the second empty.
    if (names == config.kelvane_keys.end()) continue;
    for (u32 slot = 0; slot < 2; ++slot) {
      kelvaneBindings[i][slot] =
          slot < names->second.size() ? CodeOrDefault(Action(i), slot, names->second[slot]) : 0;
    }
  }
}

// Writes the names without gaps: with nothing in slot 0 and Q in slot 1 the list is just Q, which
// the next start loads into slot 0.
void SaveKelvaneBinding(u32 action) {
  std::vector<std::string> names;
  for (const u32 code : kelvaneBindings[action]) {
    const std::string name = ConfigBindingName(code);
    if (!name.empty()) names.push_back(name);
  }
  RuntimeConfigFile::SetKelvaneKeys(Action(action).id, names);
}

std::string ConfigBindingName(u32 code) {
  if (code == 0) return {};
  if ((code & kMouseButton) == 0) return SDL_GetScancodeName(static_cast<SDL_Scancode>(code));
  // The low byte is SDL's button number. Buttons past 5 give an empty name, which
  // SaveKelvaneBinding leaves out.
  const MouseButtonName* name = NameOfMouseButton(code & 0xFF);
  return name ? name->inConfig : "";
}

void CaptureKelvaneBinding(const SDL_Event& event) {
  if (kelvaneCaptureAction < 0) return;
  const u32 code = BindableCode(event);
  // Key releases, overlay keys and spared mouse buttons end here, and the capture goes on waiting.
  if (code == 0) return;
  const u32 action = static_cast<u32>(kelvaneCaptureAction);
  const u32 slot = static_cast<u32>(kelvaneCaptureSlot);
  kelvaneCaptureAction = -1;
  // Other slots give the code up before this one takes it, so after a capture it is bound in one
  // place. Publishing is left to the caller, which has yet to record the key as down.
  UnbindElsewhere(code, action, slot);
  kelvaneBindings[action][slot] = code;
  SaveKelvaneBinding(action);
  std::cerr << "[runtime] [kelvane-key-binding] " << Action(action).id << "[" << slot
            << "] = " << ConfigBindingName(code) << std::endl;
}

namespace KelvaneKeyBindings {

u32 Binding(u32 action, u32 slot) {
  const std::lock_guard lock(kelvaneInputMutex);
  LoadKelvaneBindings();
  return kelvaneBindings[action][slot];
}

// Unlike a capture, this leaves the code in other slots too, so two actions can share a key.
// Publishing makes keys that are held right now count by the new binding.
void SetBinding(u32 action, u32 slot, u32 code) {
  const std::lock_guard lock(kelvaneInputMutex);
  LoadKelvaneBindings();
  kelvaneBindings[action][slot] = code;
  SaveKelvaneBinding(action);
  PublishKelvaneKeys();
}

void ResetDefaults() {
  const std::lock_guard lock(kelvaneInputMutex);
  LoadKelvaneBindings();
  // A capture left waiting would replace one of the defaults with the next key.
  kelvaneCaptureAction = -1;
  for (u32 i = 0; i < kActionCount; ++i) {
    UseDefaults(i);
    SaveKelvaneBinding(i);
  }
  PublishKelvaneKeys();
}

// Takes over from a capture that is still waiting. It also lets mouse buttons count again, so
// SpareMouse(true) has an effect only when called after this.
void BeginCapture(u32 action, u32 slot) {
  const std::lock_guard lock(kelvaneInputMutex);
  LoadKelvaneBindings();
  kelvaneCaptureAction = static_cast<int>(action);
  kelvaneCaptureSlot = static_cast<int>(slot);
  g_sparesMouse = false;
}

void CancelCapture() {
  const std::lock_guard lock(kelvaneInputMutex);
  kelvaneCaptureAction = -1;
}

void SpareMouse(bool spare) {
  const std::lock_guard lock(kelvaneInputMutex);
  g_sparesMouse = spare;
}

// The outputs are written only while a capture waits; otherwise they keep what they held.
bool Capturing(u32* action, u32* slot) {
  const std::lock_guard lock(kelvaneInputMutex);
  if (kelvaneCaptureAction < 0) return false;
  if (action) *action = static_cast<u32>(kelvaneCaptureAction);
  if (slot) *slot = static_cast<u32>(kelvaneCaptureSlot);
  return true;
}

std::string BindingName(u32 code) {
  if (code == 0) return "-";
  if ((code & kMouseButton) == 0) return ConfigBindingName(code);
  const u32 button = code & 0xFF;
  const bool spanish = platform::UserReads("es");
  if (const MouseButtonName* name = NameOfMouseButton(button)) {
    return spanish ? name->spanish : name->english;
  }
  // Buttons without a name of their own show their number, such as "Mouse 7".
  return button == 0 ? "" : fmt::format("{} {}", spanish ? "Raton" : "Mouse", button);
}

}  // namespace KelvaneKeyBindings
