// From window events to the virtual remote. Main thread.
#pragma once

#include "platform/types.h"

union SDL_Event;

// Every event of the window, in the order of arrival. Takes kelvaneInputMutex.
void KelvaneKeyboardMouseHandleEvent(const SDL_Event& event);
// Whatever is held counts again when it is pressed anew. Takes kelvaneInputMutex.
void ForgetHeldKelvaneKeys();

// ---- The caller holds kelvaneInputMutex.

// Works the actions by the keys and buttons that are down now. After a change of either.
void PublishKelvaneKeys();
// The pointer is at x, y in a window of this size.
void PublishKelvanePointer(f32 x, f32 y, f32 width, f32 height);
// Puts the pointer where the cursor is at this moment.
void RefreshKelvanePointer();
