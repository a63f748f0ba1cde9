// The window's last place and size, waiting to be written to Config.toml.
//
// Every change renews `changedAt`, so dragging a window writes nothing until it has rested for
// a while. Main thread only.
#pragma once

#include <chrono>

#include "platform/types.h"

namespace WindowPlacementPersistence {

inline constexpr std::chrono::milliseconds kQuietTime{300};

// Filled by whoever handles window events, only while the window is neither borderless nor
// exclusive.
extern s32 x;
extern s32 y;
extern s32 width;
extern s32 height;
extern bool positionDirty;
extern bool sizeDirty;
extern std::chrono::steady_clock::time_point changedAt;

// Writes what waits, once the window has rested; with force at once.
void Flush(bool force);

}  // namespace WindowPlacementPersistence
