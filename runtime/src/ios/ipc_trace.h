// Limits for lines about requests that games repeat.
#pragma once

#include <atomic>

#include "platform/types.h"

// Whether to write the line: at most `limit` times, or always while OXBARROW_TRACE_KELVANE_IO is
// set to anything.
bool RtLogRepeated(std::atomic<u32>& counter, u32 limit = 32);
