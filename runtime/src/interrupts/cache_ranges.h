// Host code that stands in for cache operations. The game's own ones come through os_hooks.h.
#pragma once

#include "platform/types.h"

// Tells the renderer that the cache lines of this range may hold new bytes. `name` is for the log.
void DcRangeOp(const char* name, u32 guestAddress, u32 length) noexcept;
