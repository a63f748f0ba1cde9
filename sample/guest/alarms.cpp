// The game's clock and its alarms: one queue, the next to fire first.
#include <algorithm>

#include "guest_system.h"

namespace {

constexpr u32 kDecrementer = 22;  // special register

u64 SystemTime(CpuContext* c) {
  CALL(80012100);
  return u64{r(3)} << 32 | r(4);
}

// The console would raise an exception then; here the host watches the queue instead.
void ProgramDecrementer(CpuContext* c, u64 fireTime) {
  const s64 left = static_cast<s64>(fireTime - SystemTime(c));
  PPC_WriteSpr(kDecrementer, static_cast<u32>(std::clamp<s64>(left, 0, 0x7FFFFFFF)));
}

void Unlink(u32 alarm) {
  const u32 previous = lw(alarm + Alarm::kPrevious);
  const u32 next = lw(alarm + Alarm::kNext);
  sw(previous != 0 ? previous + Alarm::kNext : kFirstAlarm, next);
  sw(next != 0 ? next + Alarm::kPrevious : kLastAlarm, previous);
}

// Alarms with the same time keep the order in which they were set.
void Link(u32 alarm, u64 fireTime) {
  u32 next = lw(kFirstAlarm);
  while (next != 0 && ld(next + Alarm::kFireTime) <= fireTime) next = lw(next + Alarm::kNext);
  const u32 previous = next != 0 ? lw(next + Alarm::kPrevious) : lw(kLastAlarm);
  sw(alarm + Alarm::kPrevious, previous);
  sw(alarm + Alarm::kNext, next);
  sw(previous != 0 ? previous + Alarm::kNext : kFirstAlarm, alarm);
  sw(next != 0 ? next + Alarm::kPrevious : kLastAlarm, alarm);
}

// The first time of a periodic alarm that has not passed.
u64 NextPeriod(u64 start, u64 period, u64 now) {
  return now < start ? start : start + ((now - start) / period + 1) * period;
}

// Loads the context that the exception interrupted. The host has it return at once, since the
// callback runs on a copy of that context.
void ReturnFromException(CpuContext* c, u32 context) {
  r(3) = context;
  func_804E01C4(c);
}

}  // namespace

// r3:r4 = the time base, r5 = its upper half again
G(804E824C) {
  do {
    r(3) = PPC_Mftbu();
    r(4) = PPC_Mftb();
    r(5) = PPC_Mftbu();
  } while (r(3) != r(5));
}

// r3:r4 = the system time
G(80012100) {
  const Frame frame(c, 0x10);
  CALL(804E824C);
  const u64 time = (u64{r(3)} << 32 | r(4)) + ld(kTimeOffset);
  r(3) = static_cast<u32>(time >> 32);
  r(4) = static_cast<u32>(time);
}

// Creates alarm r3.
G(804DE990) {
  sw(r(3) + Alarm::kHandler, 0);
  sw(r(3) + 4, 0);
}

// Queues alarm r3 for the time r5:r6, or for its next period, with handler r7.
G(804DE9A0) {
  const Frame frame(c, 0x20);
  const u32 alarm = r(3);
  const u32 handler = r(7);
  u64 fireTime = u64{r(5)} << 32 | r(6);
  const u64 period = ld(alarm + Alarm::kPeriod);
  if (period != 0) fireTime = NextPeriod(ld(alarm + Alarm::kStart), period, SystemTime(c));
  sw(alarm + Alarm::kHandler, handler);
  sd(alarm + Alarm::kFireTime, fireTime);
  Link(alarm, fireTime);
  if (lw(kFirstAlarm) == alarm) ProgramDecrementer(c, fireTime);
}

// Sets alarm r3 to fire once, r5:r6 ticks from now, with handler r7.
G(804DEBF0) {
  const Frame frame(c, 0x20);
  const InterruptsOff off(c);
  const u32 alarm = r(3);
  const u32 handler = r(7);
  const u64 ticks = u64{r(5)} << 32 | r(6);
  sd(alarm + Alarm::kPeriod, 0);
  const u64 fireTime = SystemTime(c) + ticks;
  r(3) = alarm;
  r(5) = static_cast<u32>(fireTime >> 32);
  r(6) = static_cast<u32>(fireTime);
  r(7) = handler;
  CALL(804DE9A0);
}

// Cancels alarm r3, whether it is queued or not.
G(804DECE4) {
  const InterruptsOff off(c);
  if (lw(r(3) + Alarm::kHandler) == 0) return;
  Unlink(r(3));
  sw(r(3) + Alarm::kHandler, 0);
}

// Fires the first alarm when its time has come. r4 = the interrupted context.
G(804DEDFC) {
  const Frame frame(c, 0x2E0);
  const u32 interrupted = r(4);
  const u32 handlerContext = r(1) + 0x10;
  const u32 alarm = lw(kFirstAlarm);
  if (alarm == 0) return ReturnFromException(c, interrupted);
  const u64 fireTime = ld(alarm + Alarm::kFireTime);
  if (SystemTime(c) < fireTime) {
    ProgramDecrementer(c, fireTime);
    return ReturnFromException(c, interrupted);
  }

  Unlink(alarm);
  const u32 handler = lw(alarm + Alarm::kHandler);
  sw(alarm + Alarm::kHandler, 0);
  if (ld(alarm + Alarm::kPeriod) != 0) {
    r(3) = alarm;
    r(5) = r(6) = 0;
    r(7) = handler;
    CALL(804DE9A0);
  }
  if (lw(kFirstAlarm) != 0) ProgramDecrementer(c, ld(lw(kFirstAlarm) + Alarm::kFireTime));

  CALL(804E68B4);
  r(3) = handlerContext;
  CALL(804E0304);
  r(3) = handlerContext;
  CALL(804E00DC);
  r(3) = alarm;
  r(4) = interrupted;
  ICALL(handler);
  r(3) = interrupted;
  CALL(804E00DC);
  CALL(804E68F0);
  CALL(804E6DFC);
  ReturnFromException(c, interrupted);
}
