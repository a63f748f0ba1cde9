// Remembers where in guest memory copies of the frame buffer lie, and forgets the renderer's
// pictures of those that the game has overwritten.
//
// The renderer keeps such copies as textures; guest memory often never sees their pixels. So what
// matters is whether the bytes there differ from those at the time of the copy.
#pragma once

#include "platform/types.h"

// A copy was made to this guest range. The decoding thread.
void RememberEfbCopyDestination(u32 guestAddress, u32 bytes);

// The renderer wrote the pixels of a copy there, so they are what the game has now. Any thread.
void RefreshEfbCopyDestination(u32 physicalAddress, u32 bytes);

// The range was written by something other than the processor. Takes effect behind the commands
// submitted so far. Any thread.
void InvalidateEfbCopyDestinationsForRange(u32 guestAddress, u32 bytes);
void InvalidateEfbCopyDestinationsForRangeNow(u32 guestAddress, u32 bytes);  // the decoding thread
// Without a consumer, ranges wait for the next command: carries them out. The decoding thread.
void InvalidateWaitingRanges();

// Of the page's bytes inside a range at a physical address; 0 when they can't be read.
u64 CopyPageDigest(u32 physicalBase, u32 size, u32 page);
