// Expressions that press a pad's controls in addition to its ordinary mapping: 14 for each port.
//
// The texts live in Config.toml. Any thread may call; the file is written on the caller's.
#pragma once

#include <array>
#include <string>

#include "pad.h"

namespace InputBindings {

inline constexpr u32 kControlCount = 14;

struct Control {
  const char* key;  // as other programs' profiles name it
  const char* label;
  u16 padButton;  // 0: only the trigger
  u32 trigger;    // 1: L; 2: R; 0: none
};
extern const std::array<Control, kControlCount> kControls;

void Reload();  // from the configuration

// Presses the bound controls of every connected pad. Does nothing while input is blocked.
void Apply(PADStatus* status);

// `target` counts kControls.
std::string GetExpression(u32 port, u32 target);
// Takes effect at once and is stored. False, with a message for the player, when the text is wrong:
// the old binding stays.
bool SetExpression(u32 port, u32 target, const std::string& text, std::string& error);
bool IsActive(u32 port, u32 target);  // pressed at the last Apply
// Says which inputs of the expression no gamepad has: they never do anything. Empty: all are known.
std::string UnknownInputs(u32 port, u32 target);

// Where another emulator keeps its pad profiles, else such a file beside the program.
std::string DefaultDolphinConfigPath();
// Takes over the buttons and triggers of pad `number` (1 to 4) in a profile. How many; -1, with a
// message, when the file or its section is missing.
int ImportDolphinConfig(const std::string& path, int number, u32 port, std::string& report,
                        std::string& error);

}  // namespace InputBindings
