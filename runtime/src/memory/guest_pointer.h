// Guest ranges that the game's graphics commands name.
#pragma once

#include "platform/types.h"

// Null for address 0, and, after a log line, for a range outside guest memory.
u8* GuestToHostPtr(u32 guestAddress, u64 bytes);
