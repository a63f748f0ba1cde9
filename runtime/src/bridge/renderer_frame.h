// The renderer's open frame, into which the game draws and copies.
//
// Frames end at presentation (video/frame_presentation.h). Whoever draws while none is open opens
// the next one here.
#pragma once

#include <atomic>

#include "platform/types.h"

// A frame is open, and something was drawn or copied in it. The decoder sets the second.
extern std::atomic<bool> g_ochreFrameActive;
extern std::atomic<bool> g_ochreFrameHadWork;

// False when the renderer has none to give yet.
bool OpenOchreFrame();
// Before anything is drawn or copied: opens a frame when none is open. The decoding thread.
void EnsureOchreFrameActive();
// Opens one; after the time-out the caller goes on without. Serves the window meanwhile, unless
// the caller is the graphics consumer.
void BeginNextOchreFrameWithRetry(u32 timeoutMilliseconds);

// What serves the window: it stands above this room, with the player's input. Once, at start.
void SetWindowService(void (*serve)());
