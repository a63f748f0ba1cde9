// Where the graphics bridge and the disc reader spend processor time, for performance work.
//
// Measurements include the measured calls inside them. Any thread.
#pragma once

#include <array>
#include <atomic>
#include <iosfwd>

#include "platform/types.h"

namespace KelvanePerformance {

// OXBARROW_KELVANE_PERFORMANCE_TRACE is exactly "1". Read once.
bool Enabled();

enum CounterName : u32 {
  bp_apply,
  texture_bind,
  palette_scan,
  raw_draw,
  color_copy,
  iso_read,
  kCounterCount
};

struct Counter {
  std::atomic<u64> calls{0};
  std::atomic<u64> nanoseconds{0};
};
extern std::array<Counter, kCounterCount> counters;

// Counts one call, from here to the end of the scope. Free unless enabled.
class Measurement {
 public:
  explicit Measurement(CounterName counter);
  ~Measurement();
  Measurement(const Measurement&) = delete;
  Measurement& operator=(const Measurement&) = delete;

 private:
  const CounterName counter_;
  const s64 start_;  // 0: not enabled
};

// Writes one line and starts anew.
std::ostream& Report(std::ostream& out);

}  // namespace KelvanePerformance
