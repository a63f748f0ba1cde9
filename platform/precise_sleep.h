// The monotonic clock of all timing, and sleeps that end close to their deadline.
#pragma once

#include "platform/types.h"

namespace platform {

// Nanoseconds of a clock that never goes back and is the same on every thread
// (std::chrono::steady_clock counts the same nanoseconds).
s64 SteadyNanos();

// Sleeps until the deadline, usually ending some ten microseconds after it.
void SleepUntil(s64 deadlineNanos);

// Sleeps until `spinNanos` before the deadline and then busy-waits, which ends within a
// microsecond of it. The busy-wait costs a processor: use it only where lateness is seen.
void SleepThenSpinUntil(s64 deadlineNanos, s64 spinNanos);

}  // namespace platform
