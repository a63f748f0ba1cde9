#include "os/verbose_trace.h"

#include <cstdlib>
#include <string_view>

bool KelvaneVerboseTraceEnabled() {
  static const bool enabled = [] {
    const char* value = std::getenv("OXBARROW_KELVANE_VERBOSE_TRACE");
    return value && std::string_view(value) == "1";
  }();
  return enabled;
}

bool TraceBudget::Take() {
  // An exhausted budget must stay at 0, so it is never simply decremented.
  u32 left = left_.load(std::memory_order_relaxed);
  while (left != 0 && !left_.compare_exchange_weak(left, left - 1, std::memory_order_relaxed)) {
  }
  return left != 0;
}
