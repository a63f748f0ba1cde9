// The place and size that the player gives the window, on their way to Config.toml.
//
// How the window opens is the system's choice and not kept. Every change starts a wait anew, so
// dragging a window writes nothing until it has rested for a while. Main thread only.
#pragma once

#include <chrono>

#include "platform/types.h"

namespace WindowPlacementPersistence {

inline constexpr std::chrono::milliseconds kQuietTime{300};
inline constexpr std::chrono::milliseconds kOpeningTime{1000};

// How the window opened. For a moment the window system may still correct that.
void NoteOpened(s32 x, s32 y, u32 width, u32 height);

// For every window event, only while the window is neither borderless nor exclusive.
void NoteMoved(s32 x, s32 y);
void NoteResized(u32 width, u32 height);

// Has what waits written, once the window has rested; with force at once.
void Flush(bool force);

}  // namespace WindowPlacementPersistence
