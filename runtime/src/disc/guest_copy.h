// Host data arriving in guest memory the way a device delivers it.
#pragma once

#include "platform/types.h"

// Copies, after the guard of guest code agreed, and tells the graphics caches. The range must be
// guest memory, else Memory::AccessViolation. Main thread.
void CopyToGuestAsDma(u32 guestAddress, const void* bytes, u32 length);
