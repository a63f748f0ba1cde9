// How long an input of keyboard and mouse takes to reach the screen.
//
// Three legs: from the game's read to the copy that finishes its frame, from there to the retrace
// that shows it, and on to the window. One line every ten seconds sums them up.
#pragma once

#include "platform/types.h"

namespace KelvaneInputLatency {

s64 NowNanos();  // steady clock

// The game has read a new sample. Main thread.
void NoteInputRead();

// When the latest sample was read; 1: there was none yet. Any thread.
s64 LatestInputNanos();

// When the game submitted the work that this thread is decoding; 0: none. Any time between the
// latest input before and the next one serves.
void SetDecodingSubmitTime(s64 nanos);
s64 DecodingSubmitTime();

// A finished picture was copied to a frame buffer. The decoding thread.
void NoteXfbCopy();
// The newest copy goes on to the screen. Main thread.
void NoteHandoff();

}  // namespace KelvaneInputLatency
