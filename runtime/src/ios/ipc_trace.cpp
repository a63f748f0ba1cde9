/*
 * Counts each caller's lines against its limit, unless the environment variable lifts it.
 */
#include "ios/ipc_trace.h"

#include <cstdlib>

bool RtLogRepeated(std::atomic<u32>& counter, u32 limit) {
  static const bool always = std::getenv("OXBARROW_TRACE_KELVANE_IO") != nullptr;
  return always || counter.fetch_add(1, std::memory_order_relaxed) < limit;
}
