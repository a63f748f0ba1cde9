// The second stage: threads, alarms, retraces and the operations around them.
#include "guest_system.h"
#include "result_block.h"
#include "sample_calls.h"

namespace {

constexpr u32 kPingThread = 0x80621400;
constexpr u32 kPongThread = 0x80621800;
constexpr u32 kPingStack = 0x81688000;
constexpr u32 kPongStack = 0x81690000;
constexpr u32 kPriority = 16;

constexpr u32 kTurns = 500;  // of each of the two threads
constexpr u32 kShortThreads = 100;

constexpr u32 kOneShotAlarm = 0x80622000;
constexpr u32 kPeriodicAlarm = 0x80622040;
constexpr u32 kAlarmQueue = kWaitQueues + 8;
constexpr u32 kDoneQueue = kWaitQueues + 16;

// Counters of this stage, behind the wait flag.
constexpr u32 kTurnsDone = kWaitFlag + 4;
constexpr u32 kOneShots = kWaitFlag + 8;
constexpr u32 kPeriods = kWaitFlag + 12;
constexpr u32 kShortRuns = kWaitFlag + 16;

void Increment(u32 word) { sw(word, lw(word) + 1); }

void CreateThread(CpuContext* c, u32 thread, u32 entry, u32 argument, u32 stack, u32 priority) {
  r(3) = thread;
  r(4) = entry;
  r(5) = argument;
  r(6) = stack;
  r(7) = priority;
  CALL(80012110);
}

void SleepOn(CpuContext* c, u32 queue) {
  r(3) = queue;
  CALL(80012130);
}

void PrepareThreads() {
  sth(kMainThread + Thread::kState, Thread::kRunning);
  sw(kMainThread + Thread::kPriority, kPriority);
  sw(kHandlerTable + 24 * 4, 0x80012150);
}

// Two threads of one priority take turns; each finds its registers as it left them.
void CheckTurns(CpuContext* c) {
  const u32 before = lw(Result::kThreadSwitches);
  CreateThread(c, kPingThread, 0x80012170, 1, kPingStack, kPriority);
  CreateThread(c, kPongThread, 0x80012170, 2, kPongStack, kPriority);
  SleepOn(c, kDoneQueue);
  Check(c, 0x401, lw(kTurnsDone), 2 * kTurns);
  // One to the first thread, one after each turn, one after the end of each thread.
  Check(c, 0x402, lw(Result::kThreadSwitches) - before, 1 + 2 * kTurns + 2);
}

// A record serves one thread after the other; none ever returns.
void CheckReusedRecord(CpuContext* c) {
  for (u32 i = 0; i < kShortThreads; ++i) {
    CreateThread(c, kPingThread, 0x80012178, 3, kPingStack, kPriority - 1);
    CALL(804E6E14);
  }
  Check(c, 0x403, lw(kShortRuns), 3 * kShortThreads);
}

// A deliberate failure, for tests: what one thread throws must reach whoever runs the game.
void FailOnRequest(CpuContext* c) {
  if (Option(c, kFaultOption) == 0) return;
  CreateThread(c, kPingThread, 0x8001217C, 0, kPingStack, kPriority - 1);
  CALL(804E6E14);
}

void CheckAlarms(CpuContext* c) {
  r(3) = kOneShotAlarm;
  CALL(804DE990);
  r(3) = kPeriodicAlarm;
  CALL(804DE990);
  r(3) = kOneShotAlarm;
  r(5) = 0;
  r(6) = 3 * kTicksPerMillisecond;
  r(7) = 0x80012160;
  CALL(804DEBF0);

  CALL(80012100);
  sd(kPeriodicAlarm + Alarm::kStart, u64{r(3)} << 32 | r(4));
  sd(kPeriodicAlarm + Alarm::kPeriod, 2 * kTicksPerMillisecond);
  r(3) = kPeriodicAlarm;
  r(7) = 0x80012160;
  CALL(804DE9A0);
  while (lw(kPeriods) < 10) SleepOn(c, kAlarmQueue);
  r(3) = kPeriodicAlarm;
  CALL(804DECE4);
  Check(c, 0x404, lw(kOneShots), 1);
  Check(c, 0x405, lw(kFirstAlarm), 0);

  // The wait loop sleeps by itself until an alarm changes what it looks at.
  r(3) = kOneShotAlarm;
  r(5) = 0;
  r(6) = 3 * kTicksPerMillisecond;
  r(7) = 0x80012160;
  CALL(804DEBF0);
  CALL(8050D4A0);
  Check(c, 0x406, lw(kOneShots), 2);
}

void CheckRetraces(CpuContext* c) {
  constexpr u32 kCount = 60;
  SleepOn(c, kRetraceQueue);
  const u32 first = lw(kRetraceCount);
  CALL(80012100);
  const u64 start = u64{r(3)} << 32 | r(4);
  while (lw(kRetraceCount) - first < kCount) SleepOn(c, kRetraceQueue);
  CALL(80012100);
  const u64 milliseconds = ((u64{r(3)} << 32 | r(4)) - start) / kTicksPerMillisecond;
  // A busy machine may deliver the first one late, but none comes early.
  Check(c, 0x407, milliseconds >= (kCount - 2) * 1000 / 60, 1);
}

void CheckFloatContext(CpuContext* c) {
  c->hid2 |= 0x20000000;
  c->fpr[5] = 0x4000000000000000;
  r(5) = kIdleContext;
  CALL(804DFFAC);
  c->fpr[5] = 0;
  r(4) = kIdleContext;
  STUB(804DFE88);
  Check64(c, 0x408, c->fpr[5], 0x4000000000000000);
}

void CheckCaches(CpuContext* c) {
  constexpr u32 kBuffer = 0x80625000;
  for (u32 i = 0; i < 0x80; i += 4) sw(kBuffer + i, 0x11111111);
  r(3) = kBuffer + 0x10;
  r(4) = 0x20;
  CALL(804DF980);
  Check(c, 0x409, lw(kBuffer + 0x3C), 0);
  Check(c, 0x40A, lw(kBuffer + 0x40), 0x11111111);

  CALL(804DFA04);
  sw(0xE0000000, 0x12345678);
  r(3) = kBuffer;
  r(4) = 0xE0000000;
  r(5) = 1;
  CALL(804DFB30);
  Check(c, 0x40B, lw(kBuffer), 0x12345678);
  r(3) = kBuffer;
  r(4) = 0x20;
  CALL(804DF8F4);
}

}  // namespace

// The retrace handler.
G(80012150) {
  const Frame frame(c, 0x10);
  Increment(kRetraceCount);
  Increment(Result::kRetraces);
  r(3) = kRetraceQueue;
  CALL(80012140);
}

// The handler of both alarms. r3 = the alarm
G(80012160) {
  const Frame frame(c, 0x10);
  Increment(Result::kAlarms);
  if (r(3) == kPeriodicAlarm) {
    Increment(kPeriods);
  } else {
    Increment(kOneShots);
    if (lw(kOneShots) == 2) sw(kWaitFlag, 1);
  }
  r(3) = kAlarmQueue;
  CALL(80012140);
}

// One of the two threads that take turns. r3 = its number, which it keeps in registers of every
// kind.
G(80012170) {
  const Frame frame(c, 0x20);
  const u32 number = r(3);
  r(20) = number;
  SetFprDouble(*c, 20, number);
  c->gqr[1] = number;
  constexpr u32 kFlushDenormals = 29;
  number == 1 ? PPC_Mtfsb1(kFlushDenormals) : PPC_Mtfsb0(kFlushDenormals);
  const u32 mode = c->fpscr & kFpscrNi;
  for (u32 i = 0; i < kTurns; ++i) {
    Increment(kTurnsDone);
    CALL(804E6E14);
    if (r(20) != number || FprDouble(*c, 20) != number || c->gqr[1] != number ||
        (c->fpscr & kFpscrNi) != mode || (PPC_Fmuls(0x1p-100, 0x1p-30) == 0) != (number == 1)) {
      Check(c, 0x400, number, 0);
    }
  }
  if (lw(kTurnsDone) < 2 * kTurns) return;
  r(3) = kDoneQueue;
  CALL(80012140);
}

// A thread that does one thing. r3 = what it adds
G(80012178) { sw(kShortRuns, lw(kShortRuns) + r(3)); }

// A thread that fails in the way that the option asks for.
G(8001217C) {
  switch (Option(c, kFaultOption)) {
    case kTrap: PPC_TrapWord(31, r(3), 0); break;
    case kCallOfNothing: ICALL(0); break;
    case kNarrowRegisterRead: r(3) = lbz(0xCC003000); break;  // the register has 32 bits
    default: break;
  }
}

G(80012180) {
  const Frame frame(c, 0x20);
  PrepareThreads();
  CheckTurns(c);
  CheckReusedRecord(c);
  FailOnRequest(c);
  CheckAlarms(c);
  if (IsTestRun(c)) CheckRetraces(c);
  CheckFloatContext(c);
  CheckCaches(c);
}
