// The settings of the picture that depend on each other or on what the window system allows.
// Main thread.
#pragma once

#include "platform/types.h"

namespace settings_overlay {

// The window system may refuse. A mode is stored when the window has it.
void ChooseDisplayMode(u32 mode);
// The mode may also change without us: once in each drawing pass. One that the start didn't get
// stays in the file.
void StoreDisplayMode();

// 0: the game's own. In-between images of more than four times the console's size are too much, so
// the size goes down with it.
void ChooseInterpolation(u32 imagesPerSecond);
bool SizeFitsInterpolation(f32 multiplier);

const char* BackendName();

// What each setting changes in the running system, now and whenever the player changes it.
void FollowPictureSettings();

}  // namespace settings_overlay
