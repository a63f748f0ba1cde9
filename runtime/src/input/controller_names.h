// The names of a gamepad's controls in Config.toml and in the settings.
#pragma once

#include <array>
#include <string_view>

#include "pad.h"

namespace ControllerNames {

// A native code (pad.h), or kDisabled: as PAD_NATIVE_NONE, but by the player's wish.
inline constexpr u32 kDisabled = 0xFFFFFFFE;

struct NativeButtonItem {
  const char* configName;
  const char* label;
  u32 code;
};
extern const std::array<NativeButtonItem, 38> kNativeButtons;

struct GameCubeButton {
  const char* configKey;
  const char* label;
  u16 padButton;
};
// In the order of RuntimeUserConfig::controller_buttons.
extern const std::array<GameCubeButton, 12> kGameCubeButtons;

// By its configuration name; a threshold behind "@" and blanks around the name don't matter.
const NativeButtonItem* FindNativeButton(std::string_view text);

}  // namespace ControllerNames
