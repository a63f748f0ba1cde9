/*
 * Adds up calls and time for each counter. A Measurement reads the clock at both ends of its
 * scope, and Report prints the sums and sets them back to 0.
 */
#include "diagnostics/performance_counters.h"

#include <ostream>
#include <string_view>

#include "platform/environment.h"
#include "platform/precise_sleep.h"

namespace KelvanePerformance {

std::array<Counter, kCounterCount> counters;

bool Enabled() {
  static const bool enabled = platform::IsSwitchedOn("OXBARROW_KELVANE_PERFORMANCE_TRACE");
  return enabled;
}

Measurement::Measurement(CounterName counter)
    : counter_(counter), start_(Enabled() ? platform::SteadyNanos() : 0) {}

Measurement::~Measurement() {
  if (start_ == 0) return;
  counters[counter_].nanoseconds += static_cast<u64>(platform::SteadyNanos() - start_);
  ++counters[counter_].calls;
}

std::ostream& Report(std::ostream& out) {
  // In the order of CounterName, which is the index into both arrays.
  constexpr std::string_view kNames[kCounterCount] = {"bp_apply", "texture_bind", "palette_scan",
                                                      "raw_draw", "color_copy",   "iso_read"};
  out << "[kelvane-render-cpu] inclusive=1";
  for (u32 i = 0; i < kCounterCount; ++i) {
    // Reading and clearing are one step, so no call is lost. A call that ends just now may have
    // its time in this line and its count in the next.
    out << ' ' << kNames[i] << "_calls=" << counters[i].calls.exchange(0);
    const f64 nanoseconds = static_cast<f64>(counters[i].nanoseconds.exchange(0));
    out << ' ' << kNames[i] << "_ms=" << nanoseconds * 1e-6;
  }
  return out << std::endl;
}

}  // namespace KelvanePerformance
