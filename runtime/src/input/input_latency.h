// How long a keyboard-and-mouse input takes to reach the screen: what the graphics side reports.
#pragma once

#include "platform/types.h"

namespace KelvaneInputLatency {

s64 NowNanos();  // steady clock

// When the game submitted the work that this thread is decoding; 0: none.
void SetDecodingSubmitTime(s64 nanos);
s64 DecodingSubmitTime();

// A finished picture was copied to a frame buffer. The decoding thread.
void NoteXfbCopy();
// The newest copy goes on to the screen. Main thread.
void NoteHandoff();

}  // namespace KelvaneInputLatency
