// The arithmetic of the guest's clock: 60.75 million ticks a second, counted from the year 2000 in
// the player's local time.
#pragma once

#include <ctime>

#include "platform/types.h"

inline constexpr u64 kTimeBaseTicksPerSecond = 60'750'000;

// 243 ticks are 4000 ns. Split, so that no span of time overflows.
constexpr u64 TimeBaseTicks(u64 nanoseconds) {
  return nanoseconds / 4000 * 243 + nanoseconds % 4000 * 243 / 4000;
}

// Seconds between 2000-01-01 00:00:00 and this local date and time, as if no clock were ever put
// forward or back between them. 0 for earlier dates.
u64 LocalSecondsSince2000(const std::tm& local);
