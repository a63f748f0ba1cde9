#include "diagnostics/trace_budget.h"

#include "platform/environment.h"

bool KelvaneVerboseTraceEnabled() {
  static const bool enabled = platform::IsSwitchedOn("OXBARROW_KELVANE_VERBOSE_TRACE");
  return enabled;
}

bool TraceBudget::TakeOne() {
  // An exhausted budget must stay at 0, so it is never simply decremented.
  u32 left = left_.load(std::memory_order_relaxed);
  while (left != 0 && !left_.compare_exchange_weak(left, left - 1, std::memory_order_relaxed)) {
  }
  return left != 0;
}
