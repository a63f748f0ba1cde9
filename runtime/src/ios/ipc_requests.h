// Executes one request of the game, on the device that its descriptor names. Main thread.
#pragma once

#include "platform/types.h"

// False: nobody serves this request. Otherwise the result stands in the packet when `replyNow` is
// true, and the caller queues the reply; else whoever completes the request does both.
// May throw what a damaged disc throws.
bool SubmitKelvaneIpcRequest(u32 packet, bool& replyNow);
