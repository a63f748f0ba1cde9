// The switch that lifts the line budgets of the thread-switch, mailbox and register traces.
#pragma once

#include <atomic>

#include "platform/types.h"

// OXBARROW_KELVANE_VERBOSE_TRACE is exactly "1". Read once.
bool KelvaneVerboseTraceEnabled();

// A trace that falls silent after so many lines. Any thread.
class TraceBudget {
 public:
  explicit constexpr TraceBudget(u32 lines) : left_(lines) {}

  // True when this line may be written; takes it from the budget.
  bool Take() { return left_.load(std::memory_order_relaxed) != 0 && TakeOne(); }
  // The same, but a verbose trace always writes and costs nothing.
  bool TakeOrVerbose() { return KelvaneVerboseTraceEnabled() || Take(); }

 private:
  bool TakeOne();
  std::atomic<u32> left_;
};
