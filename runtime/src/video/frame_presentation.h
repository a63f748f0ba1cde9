// Turns the game's finished frame buffers into frames of the renderer, and serves the window.
//
// Threads: main thread, except where a section says otherwise.
#pragma once

#include "platform/types.h"

struct OchreEvent;

// ---- For the retrace clock

// Serves the window and opens a renderer frame when none is open.
void PrepareFrameAtRetrace();
// Shows the frame buffer that the game has chosen, when it holds a new picture.
void PresentAtRetrace(u32 frameBuffer, bool blank, bool ready);
// Shows a picture right after it was copied, when the player wants that.
void PresentNotedCopy();
// A presentation is under way; another must not start inside it.
bool PresentSequenceActive();

// ---- For everybody else

// Ends the renderer frame, telling the renderer whether the game kept up, and opens the next one.
// Nothing while it is under way already. `waitForRetrace` runs in between when the frame before
// came in the same retrace, for games that this function must hold back; the clock paces the
// others.
void VI_HLE_PresentFrame(void (*waitForRetrace)() = nullptr);
// Takes what has happened to the window since the last call, and lets the renderer react.
void ServiceWindow();
// Takes a list of window events that ends with an empty one. Null does nothing.
void ProcessOchreEvents(const OchreEvent* events);
// Saves the window's place and ends the process with code 0.
[[noreturn]] void ExitForOchreWindowClose();
// It is doing so, and may still have much to write. Any thread.
bool GameIsEnding();
