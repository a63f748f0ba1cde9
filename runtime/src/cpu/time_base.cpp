/*
 * Supplies the guest's time base as a starting value plus the ticks elapsed since start-up. The
 * starting value comes once from the host's local time, the elapsed part from the game clock.
 */
#include "cpu/time_base.h"

#include <chrono>

#include "cpu/game_clock.h"
#include "ppc_helpers.h"

namespace {

u64 TimeBaseOriginNow() {
  const std::time_t now = std::time(nullptr);
  const std::tm* local = std::localtime(&now);
  return local ? LocalSecondsSince2000(*local) * kTimeBaseTicksPerSecond : 0;
}

// Fixed before the program starts and never adjusted: the guest's clock only runs forward.
const s64 g_timeBaseStart = GameNanos();
const u64 g_timeBaseOrigin = TimeBaseOriginNow();

u64 TimeBaseNow() {
  return g_timeBaseOrigin + TimeBaseTicks(static_cast<u64>(GameNanos() - g_timeBaseStart));
}

}  // namespace

u64 LocalSecondsSince2000(const std::tm& local) {
  using namespace std::chrono;
  const month localMonth(static_cast<unsigned>(local.tm_mon + 1));
  const day localDay(static_cast<unsigned>(local.tm_mday));
  // std::tm counts months from 0 and years from 1900. Thus 2000-01-02 00:00:01 is 1 day and 1
  // second, 86401.
  const sys_days date = year(local.tm_year + 1900) / localMonth / localDay;
  const s64 days = (date - sys_days(year(2000) / January / 1)).count();
  const s64 seconds = days * 86400 + local.tm_hour * 3600 + local.tm_min * 60 + local.tm_sec;
  return seconds < 0 ? 0 : static_cast<u64>(seconds);
}

// Each half reads the clock anew, so the low half may wrap between two calls; a reader of both
// must check that the upper half hasn't changed.
u32 PPC_Mftb() { return static_cast<u32>(TimeBaseNow()); }
u32 PPC_Mftbu() { return static_cast<u32>(TimeBaseNow() >> 32); }
