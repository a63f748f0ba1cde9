// The game's relocatable modules, as the loader leaves them to the rest of the game.
#pragma once

#include "platform/types.h"

namespace Module {

// Records of the modules that are loaded; 0 where there is none. A module that is unloaded leaves.
inline constexpr u32 kRecords = 0x80620620;
inline constexpr u32 kMost = 4;

// In a record, which lies in the module's own data.
enum Offset : u32 {
  kDraw = 0x00,  // function: r3 = the module's colour
  kTime = 0x04,  // function of the game that the module may call
  kColour = 0x08,
  kVariables = 0x0C,  // 32 bytes of the module's own, zero at first
  kNumber = 0x10,
};

// Two places far apart, for modules that are loaded one after the other or together.
inline constexpr u32 kNearPlace = 0x80900000;
inline constexpr u32 kFarPlace = 0x92000000;

}  // namespace Module
