// Which keys and mouse buttons work the virtual remote.
//
// 33 actions have two bindings each. The first caller reads them from [kelvane_keys] of
// Config.toml, and every change is written back at once.
//
// A binding code is 0 (nothing), an SDL scancode of 1 to 511, or kMouseButton + SDL's number.
//
// Threads: the main thread.
#pragma once

#include <array>
#include <string>

#include "platform/types.h"

union SDL_Event;

namespace KelvaneKeyBindings {

inline constexpr u32 kMouseButton = 0x10000;
inline constexpr u32 kActionCount = 33;
inline constexpr u32 kMouseLookToggleAction = 31;  // the row that switches mouse look

struct ActionInfo {
  const char* id;     // the key in Config.toml
  const char* label;  // for the player
  u32 code;           // KelvaneKeyboardMouse::ActionCode
  u32 defaults[2];
};

u32 ActionCount();
const ActionInfo& Action(u32 action);

// ---- Each takes kelvaneInputMutex.

u32 Binding(u32 action, u32 slot);
void SetBinding(u32 action, u32 slot, u32 code);
void ResetDefaults();

// The next key or mouse button that is pressed becomes the binding, and loses every other one.
void BeginCapture(u32 action, u32 slot);
void CancelCapture();
// While true a capture leaves mouse buttons alone: the pointer is on something else to be clicked.
void SpareMouse(bool spare);
bool Capturing(u32* action = nullptr, u32* slot = nullptr);

// ---- Names

std::string BindingName(u32 code);  // for the player

}  // namespace KelvaneKeyBindings

// ---- For the event intake. The caller holds kelvaneInputMutex.

extern std::array<std::array<u32, 2>, KelvaneKeyBindings::kActionCount> kelvaneBindings;
extern int kelvaneCaptureAction;  // -1: no capture waits
extern int kelvaneCaptureSlot;

void LoadKelvaneBindings();
void SaveKelvaneBinding(u32 action);
std::string ConfigBindingName(u32 code);  // as in Config.toml; empty: it can't be kept
void CaptureKelvaneBinding(const SDL_Event& event);
