// Turns the game's finished frame buffers into frames of the renderer, and serves the window.
//
// Threads: main thread, except where a section says otherwise.
#pragma once

#include <atomic>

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

// ---- For the command decoder, on its own thread

// A display copy into this frame buffer is finished.
void VI_HLE_SetXfbReady(u32 frameBuffer);
void VI_HLE_NoteKelvaneXfbCopied(u32 frameBuffer);

// A renderer frame is open, and something was drawn or copied in it. The decoder sets the second.
extern std::atomic<bool> g_ochreFrameActive;
extern std::atomic<bool> g_ochreFrameHadWork;
// Before anything is drawn or copied: opens a frame when none is open.
void EnsureOchreFrameActive();
// Opens a renderer frame; after the time-out the caller goes on without one.
void BeginNextOchreFrameWithRetry(u32 timeoutMilliseconds);

// ---- For everybody else

// Ends the renderer frame and opens the next one. Nothing while it is under way already.
void VI_HLE_PresentFrame();
// Takes a list of window events that ends with an empty one. Null does nothing.
void ProcessOchreEvents(const OchreEvent* events);
// Saves the window's place and ends the process with code 0.
[[noreturn]] void ExitForOchreWindowClose();
