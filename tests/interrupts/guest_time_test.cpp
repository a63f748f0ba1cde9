// What happens to the game by the clock: alarms, retraces, and sleeping when there is nothing to
// do.
#include <gtest/gtest.h>
#include <time.h>

#include <algorithm>
#include <stdexcept>
#include <vector>

#include "bridge/vi_state.h"
#include "cpu_context_scope.h"
#include "interrupts/alarms.h"
#include "interrupts/interrupts.h"
#include "interrupts/retrace_clock.h"
#include "os/guest_handlers.h"
#include "os_hooks.h"
#include "platform/precise_sleep.h"
#include "tests/interrupts/console_registers.h"
#include "tests/interrupts/device_doubles.h"
#include "tests/os/small_guest.h"

namespace {

constexpr u32 kQueueHead = 0x8067E470;
constexpr u32 kQueueTail = 0x8067E474;
constexpr u32 kAlarms = 0x80622000;  // 0x40 bytes each
constexpr u32 kAlarmHandler = 0x80012160;
constexpr u32 kViHandler = 0x80012150;
constexpr u32 kHandlerTable = 0x80003040;
constexpr u32 kGuestRetraces = 0x8067E754;
constexpr u64 kTicksPerSecond = 60'750'000;

std::vector<u32> s_fired;
// Extra work for the two handlers, run after the call has been noted. Null means none. They
// outlive a test, so SetUp clears them.
void (*s_inAlarm)(CpuContext*) = nullptr;
void (*s_inRetrace)(CpuContext*) = nullptr;

// Turns the alarm's address in r3 back into its index: 0x80622080 is 0x80 past the first one, and
// 0x80 / 0x40 = 2.
void HandleAlarm(CpuContext* context) {
  s_fired.push_back((context->gpr[3] - kAlarms) / 0x40);
  if (s_inAlarm) s_inAlarm(context);
}

// Counts in guest memory the retraces the game was told of. g_vi.retraceCount also grows when no
// handler is called, so the tests compare the two.
void HandleRetrace(CpuContext* context) {
  Memory::Write32(kGuestRetraces, Memory::Read32(kGuestRetraces) + 1);
  if (s_inRetrace) s_inRetrace(context);
}

// Links the alarm in at the tail, with the previous alarm at 0x10 and the next at 0x14. Nothing
// sorts by time here, so the order of the calls is the order of the queue.
void Append(u32 alarm) {
  const u32 tail = Memory::Read32(kQueueTail);
  Memory::Write32(alarm + 0x10, tail);
  Memory::Write32(alarm + 0x14, 0);
  // A zero tail means an empty queue; then the head takes the alarm in place of a predecessor's
  // next link.
  Memory::Write32(tail != 0 ? tail + 0x14 : kQueueHead, alarm);
  Memory::Write32(kQueueTail, alarm);
}

// The game's insertion, for periodic alarms: one period after the last time.
void InsertAlarm(CpuContext* context) {
  const u32 alarm = context->gpr[3];
  Memory::Write32(alarm, context->gpr[7]);
  // Counts from the old due time and not from now, so a late alarm keeps its rhythm: 250 ticks
  // late with a period of 100, it is next due 150 ticks ago.
  Memory::Write64(alarm + 8, Memory::Read64(alarm + 8) + Memory::Read64(alarm + 0x18));
  Append(alarm);
}

// The game's decrementer callback: fires the first alarm.
void FireFirst(CpuContext* context) {
  EXPECT_EQ(context->gpr[3], 8u);
  EXPECT_TRUE(OS_HLE_ShouldDeferKelvaneScheduler());
  const u32 alarm = Memory::Read32(kQueueHead);
  // Unlinks the alarm before its handler is called, so the handler sees a whole queue. The alarm
  // behind it loses its previous link; if there is none, the tail becomes zero instead.
  const u32 next = Memory::Read32(alarm + 0x14);
  Memory::Write32(kQueueHead, next);
  Memory::Write32(next != 0 ? next + 0x10 : kQueueTail, 0);
  context->gpr[3] = alarm;
  HandleAlarm(context);
}

const SmallGuest::Function s_functions[] = {{kAlarmHandler, HandleAlarm},
                                            {kViHandler, HandleRetrace},
                                            {0x804DE9A0, InsertAlarm},
                                            {0x804DEDFC, FireFirst}};

// Starts with the way to the game open: external interrupts on, the retrace handler in slot 24 of
// the table, and a current OS context. Tests close one of these at a time to see what then stays
// undelivered.
class GuestTime : public ConsoleRegisters {
 protected:
  void SetUp() override {
    ConsoleRegisters::SetUp();
    g_devices = DeviceDoubles();
    s_fired.clear();
    s_inAlarm = s_inRetrace = nullptr;
    context_.gpr[1] = 0x816FF000;
    context_.gpr[13] = 0x806801C0;
    context_.msr = kMsrExternalInterrupts;
    Memory::Write32(0x8067E4D0, kHandlerTable);
    Memory::Write32(kHandlerTable + 24 * 4, kViHandler);
    Memory::Write32(kCurrentOsContextWord, 0x80621C00);
  }

  // Puts the last retrace this many periods into the past.
  static void RetracesAgo(f64 periods) {
    const std::lock_guard lock(g_viMutex);
    g_vi.started = true;
    // A period is 16.666 ms, so 20.5 periods lie 341.653 ms back: 20 retraces are due, and half a
    // period is left before the next. The halves keep the tests away from the edge where a few
    // microseconds would change the count.
    g_vi.lastRetrace = platform::SteadyNanos() - static_cast<s64>(periods * 16'666'000);
  }
  static void AddAlarm(u32 index, s64 ticksFromNow, u64 period = 0, u32 handler = kAlarmHandler) {
    const u32 alarm = kAlarms + index * 0x40;
    Memory::Write32(alarm, handler);
    // A negative offset wraps around in unsigned arithmetic and lands in the past: -100 makes the
    // alarm 100 ticks overdue.
    Memory::Write64(alarm + 8, OsHleInternal::ReadSystemTime() + static_cast<u64>(ticksFromNow));
    Memory::Write64(alarm + 0x18, period);
    Append(alarm);
  }

  CpuContext context_{};
};

// Ten alarms are due and the eleventh is 100 seconds ahead. With a limit of 8 the calls take
// eight, then two, then none; a limit of 0 takes nothing even though alarms are due. The result
// tells whether an alarm was taken.
TEST_F(GuestTime, AlarmsFireInOrderUpToTheLimit) {
  for (u32 i = 0; i < 10; ++i) AddAlarm(i, -100);
  AddAlarm(10, kTicksPerSecond * 100);
  EXPECT_FALSE(OsHleInternal::ProcessAlarmQueue(&context_, 0));
  EXPECT_TRUE(OsHleInternal::ProcessAlarmQueue(&context_, 8));
  EXPECT_EQ(s_fired, (std::vector<u32>{0, 1, 2, 3, 4, 5, 6, 7}));
  EXPECT_TRUE(OsHleInternal::ProcessAlarmQueue(&context_, 8));
  EXPECT_FALSE(OsHleInternal::ProcessAlarmQueue(&context_, 8)) << "the last one isn't due";
  EXPECT_EQ(s_fired.size(), 10u);
  EXPECT_EQ(Memory::Read32(kQueueHead), kAlarms + 10 * 0x40);
  // The eleventh alarm was linked behind another one and is now the first, so its previous link
  // has to be zero.
  EXPECT_EQ(Memory::Read32(kAlarms + 10 * 0x40 + 0x10), 0u);
}

// The alarm starts 250 ticks late with a period of 100, so after its first run it is still 150
// ticks late and fires again in the same call. The handler empties the queue on the second run,
// which ends the call well before its limit of 8.
TEST_F(GuestTime, APeriodicAlarmIsQueuedAgainBeforeItsHandlerRuns) {
  AddAlarm(0, -250, 100);
  s_inAlarm = [](CpuContext* context) {
    EXPECT_EQ(Memory::Read32(kQueueHead), context->gpr[3]);
    EXPECT_EQ(Memory::Read32(context->gpr[3]), kAlarmHandler);
    EXPECT_TRUE(OS_HLE_ShouldDeferKelvaneScheduler());
    EXPECT_FALSE(OsHleInternal::ProcessAlarmQueue(context, 8)) << "no nesting";
    if (s_fired.size() == 2) Memory::Write32(kQueueHead, 0), Memory::Write32(kQueueTail, 0);
  };
  OsHleInternal::ProcessAlarmQueue(&context_, 8);
  EXPECT_EQ(s_fired, (std::vector<u32>{0, 0})) << "until it is cancelled";
}

TEST_F(GuestTime, BrokenQueuesAndHandlers) {
  // Linked to itself, as a queue of the console's library looks before its first use.
  AddAlarm(0, -100);
  Memory::Write32(kAlarms + 0x10, kAlarms);
  Memory::Write32(kAlarms + 0x14, kAlarms);
  EXPECT_FALSE(OsHleInternal::ProcessAlarmQueue(&context_, 8));
  // These links never reach zero, so following them would not end. The queue has to be dropped as
  // a whole.
  EXPECT_EQ(Memory::Read32(kQueueHead), 0u);

  // Append sets the head only when the tail is zero, so this alarm is found only if the tail was
  // cleared along with the head.
  AddAlarm(1, -100, 0, 0);
  EXPECT_TRUE(OsHleInternal::ProcessAlarmQueue(&context_, 8)) << "taken, though nobody is called";
  EXPECT_TRUE(s_fired.empty());

  AddAlarm(2, -100);
  s_inAlarm = [](CpuContext*) { throw std::runtime_error("alarm"); };
  EXPECT_THROW(OsHleInternal::ProcessAlarmQueue(&context_, 8), std::runtime_error);
  s_inAlarm = nullptr;
  // The exception must undo the deferral and the guard against nesting on its way out. If the
  // guard stayed, alarm 3 below would never fire.
  EXPECT_FALSE(OS_HLE_ShouldDeferKelvaneScheduler());
  AddAlarm(3, -100);
  EXPECT_TRUE(OsHleInternal::ProcessAlarmQueue(&context_, 8));
  // No deferral is open at this point, and ending one that was never begun is an error.
  EXPECT_THROW(OS_HLE_EndDeferredGuestCallbacks(), std::logic_error);
}

// One overdue alarm meets three closed ways in turn: no current context, the interrupt bit off in
// the context, and interrupts disabled by the host's flag. It must neither fire nor get lost,
// since the last call still expects it.
TEST_F(GuestTime, DeferredAlarmsNeedInterrupts) {
  AddAlarm(0, -100);
  OS_HLE_ProcessAlarmsDeferred(8);  // no current context
  const CpuContextScope scope(&context_);
  context_.msr = 0;
  OS_HLE_ProcessAlarmsDeferred(8);
  context_.msr = kMsrExternalInterrupts;
  OS__DisableInterrupts_801a65ac();
  OS_HLE_ProcessAlarmsDeferred(8);
  VI_HLE_ProcessRetracesDeferred(8);
  OS__EnableInterrupts_801a65c0();
  EXPECT_TRUE(s_fired.empty());
  // The callback and its handler put the alarm's address into r3. The interrupted code knows
  // nothing of that call, so it must find its own value there afterwards.
  const CpuContext before = context_;
  OS_HLE_ProcessAlarmsDeferred(8);
  EXPECT_EQ(s_fired.size(), 1u);
  EXPECT_EQ(context_.gpr[3], before.gpr[3]);
}

// One poll makes up for at most 8 retraces, so the 20 that are due come as 8, 8 and 4. lastRetrace
// moves by whole periods instead of jumping to the present, which keeps the rhythm. More may fall
// due while the test runs, so the end is checked as at least 20 and against the count actually
// reached.
TEST_F(GuestTime, MissedRetracesComeInBatchesAtTheirOwnTimes) {
  RetracesAgo(20.5);
  const s64 start = g_vi.lastRetrace;
  const u32 count = g_vi.retraceCount;
  EXPECT_TRUE(VI_HLE_PollRetrace(&context_));
  EXPECT_EQ(g_vi.retraceCount, count + 8);
  EXPECT_EQ(g_vi.lastRetrace, start + 8 * 16'666'000);
  // The poll leaves the new retrace count in r3 of the context it was given.
  EXPECT_EQ(context_.gpr[3], count + 8);
  while (VI_HLE_PollRetrace(&context_)) {
  }
  EXPECT_GE(g_vi.retraceCount, count + 20);
  EXPECT_EQ(g_vi.lastRetrace, start + s64{g_vi.retraceCount - count} * 16'666'000);
  EXPECT_EQ(Memory::Read32(kGuestRetraces), g_vi.retraceCount - count);
}

TEST_F(GuestTime, ARetraceShowsTheFrameBufferOfTheGame) {
  Memory::Write32(0x8067E710, 0x80700000);
  Memory::Write16(0xCC002000, 0x0F06);
  Memory::Write16(0xCC002002, 1);
  g_vi.xfbReady.Announce(0x80700000, 1);
  VI_HLE_ForceRetrace(&context_);
  g_vi.xfbReady.Presented(0x80700000, 1);
  Memory::Write16(0xCC002002, 0);
  // The store of 0 to 0xCC002002 makes this retrace blank, and Presented has used up the
  // announcement, so it isn't ready either. It also has to work without a context, when there is
  // nobody to interrupt.
  VI_HLE_ForceRetrace(nullptr);
  EXPECT_EQ(g_devices.presented, (std::vector<DeviceDoubles::Presented>{
                                     {0x80700000, false, true}, {0x80700000, true, false}}));
}

// The clock goes on even if the game can't be told: retraceCount grows by 1 in each case, and only
// the game's own counter depends on the way being open.
TEST_F(GuestTime, RetraceInterruptNeedsAnOpenWay) {
  struct Case {
    const char* what;
    u32 msr, mask, handler;
    u32 delivered;
  };
  constexpr Case kCases[] = {
      {"open", kMsrExternalInterrupts, 0, kViHandler, 1},
      {"interrupts off", 0, 0, kViHandler, 0},
      {"masked", kMsrExternalInterrupts, 0x80, kViHandler, 0},
      {"no handler", kMsrExternalInterrupts, 0, 0, 0},
  };
  for (const Case& c : kCases) {
    Memory::Write32(kGuestRetraces, 0);
    // Mask bits count from the top, so slot 24 has 0x80000000 >> 24 = 0x80.
    Memory::Write32(0x800000C4, c.mask);
    Memory::Write32(kHandlerTable + 24 * 4, c.handler);
    context_.msr = c.msr;
    const u32 count = g_vi.retraceCount;
    VI_HLE_ForceRetrace(&context_);
    EXPECT_EQ(g_vi.retraceCount, count + 1) << c.what;
    EXPECT_EQ(Memory::Read32(kGuestRetraces), c.delivered) << c.what;
  }
}

TEST_F(GuestTime, AFailingRetraceHandlerDoesNotStopTheClock) {
  s_inRetrace = [](CpuContext* context) {
    EXPECT_TRUE(VI_HLE_IsAdvancingRetrace());
    const u32 count = g_vi.retraceCount;
    // Makes retraces due, so that the refusal below comes from the nesting and not from a lack of
    // work.
    RetracesAgo(3);
    EXPECT_FALSE(VI_HLE_PollRetrace(context)) << "no retrace inside another";
    EXPECT_EQ(g_vi.retraceCount, count);
    throw std::runtime_error("retrace");
  };
  EXPECT_THROW(VI_HLE_ForceRetrace(&context_), std::runtime_error);
  EXPECT_FALSE(VI_HLE_IsAdvancingRetrace());
  s_inRetrace = nullptr;
  // One retrace is due again. The poll takes it only if the failed handler left the clock marked
  // as free.
  RetracesAgo(1.5);
  EXPECT_TRUE(VI_HLE_PollRetrace(&context_));
}

TEST_F(GuestTime, SpinPollsAreAMillisecondApart) {
  constexpr s64 kMillisecond = 1'000'000;
  s64 start;
  do {  // a busy machine may let that time pass between the two polls
    Memory::Write32(kGuestRetraces, 0);
    // Five retraces are due, so a count of 1 below comes from the limits and not from the clock.
    RetracesAgo(5.5);
    // An accepted poll of an earlier turn could still be less than a millisecond old and have the
    // first poll below refused.
    platform::SleepUntil(platform::SteadyNanos() + kMillisecond);
    start = platform::SteadyNanos();
    VI_HLE_PollRetraceGuestSpin(&context_);
    VI_HLE_PollRetraceGuestSpin(&context_);
  } while (platform::SteadyNanos() - start >= kMillisecond);
  EXPECT_EQ(Memory::Read32(kGuestRetraces), 1u) << "one retrace a poll, and one poll accepted";
  EXPECT_EQ(context_.gpr[3], 0u) << "the caller's registers stay";
  platform::SleepUntil(platform::SteadyNanos() + kMillisecond);
  VI_HLE_PollRetraceGuestSpin(&context_);
  EXPECT_EQ(Memory::Read32(kGuestRetraces), 2u);
}

// The alarm is due at once and nothing but spin polls runs, so they have to serve alarms as well
// as retraces. The end after one second keeps a failure from hanging the test.
TEST_F(GuestTime, AYieldingThreadGetsItsAlarm) {
  RetracesAgo(0);
  AddAlarm(0, 0);
  const s64 end = platform::SteadyNanos() + 1'000'000'000;
  while (s_fired.empty() && platform::SteadyNanos() < end) VI_HLE_PollRetraceGuestSpin(&context_);
  EXPECT_EQ(s_fired, std::vector<u32>{0});
}

TEST_F(GuestTime, AnIdleGameSleepsButMissesNothing) {
  const s64 start = platform::SteadyNanos();
  AddAlarm(0, kTicksPerSecond / 10);
  AddAlarm(1, kTicksPerSecond / 2);
  RetracesAgo(0);
  // Processor time of this thread alone. Sleeping adds next to nothing to it, which tells a
  // sleeping wait from a busy one.
  const auto processorTime = [] {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return s64{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
  };
  const s64 used = processorTime();
  const s64 firstRetrace = g_vi.lastRetrace;
  s64 firstAlarm = 0;
  s64 leastDelay = 1'000'000'000;
  // On a busy machine retraces may be due when the last alarm has come.
  while (Memory::Read32(kQueueHead) != 0 || VI_HLE_NextRetraceDue() <= platform::SteadyNanos()) {
    const s64 due = VI_HLE_NextRetraceDue();
    OS_HLE_ServiceKelvaneIdle(&context_, context_.gpr[1], context_.gpr[13]);
    if (firstAlarm == 0 && s_fired.size() == 1) firstAlarm = platform::SteadyNanos() - start;
    // If lastRetrace equals the time that was due, this turn took exactly that retrace. Only the
    // smallest delay is kept, since a busy machine can make single turns late, while sleeping past
    // retraces would delay them all.
    if (g_vi.lastRetrace == due) leastDelay = std::min(leastDelay, platform::SteadyNanos() - due);
  }
  const s64 elapsed = platform::SteadyNanos() - start;
  EXPECT_EQ(s_fired, (std::vector<u32>{0, 1}));
  EXPECT_GE(firstAlarm, 99'000'000);
  // Each whole period since the start must have reached the game once, including those that passed
  // between the two alarms.
  EXPECT_EQ(Memory::Read32(kGuestRetraces), (g_vi.lastRetrace - firstRetrace) / 16'666'000);
  EXPECT_LT(leastDelay, 10'000'000) << "it sleeps past them";
  // 3 % on a fast machine, 10 % on a slow one. Waiting busily takes all that there is.
  EXPECT_LT(processorTime() - used, elapsed / 4);
  RecordProperty("processor_percent", static_cast<int>((processorTime() - used) * 100 / elapsed));
}

TEST_F(GuestTime, ABusyDeviceKeepsTheIdleLoopAwake) {
  struct Case {
    const char* what;
    void (*prepare)();
  };
  constexpr Case kCases[] = {
      {"a reply or disc read is under way", [] { g_devices.ipcWorkInFlight = true; }},
      {"a thread is ready", [] { Memory::Write32(0x8067E4F8, 1); }},
  };
  Memory::Write32(0x8067E848, 1);
  // An address that no function of this test is registered for, so a pending reply can't be
  // delivered.
  Memory::Write32(kHandlerTable + 27 * 4, 0x80004000);
  const auto turnsIn20Milliseconds = [&] {
    int turns = 0;
    for (const s64 end = platform::SteadyNanos() + 20'000'000; platform::SteadyNanos() < end;) {
      OS_HLE_ServiceKelvaneIdle(&context_, context_.gpr[1], context_.gpr[13]);
      ++turns;
    }
    return turns;
  };
  // Pending, but the game has another handler for it: it may stay so for ever.
  g_devices.ipcControl = 0x22;
  // Fewer than 60 turns in 20 ms make over 0.33 ms a turn, so the loop slept. More than 200, as
  // below, make less than 0.1 ms a turn.
  EXPECT_LT(turnsIn20Milliseconds(), 60);
  for (const Case& c : kCases) {
    // Also takes back the pending control value, so that each case alone has to keep the loop
    // awake.
    g_devices = DeviceDoubles();
    Memory::Write32(0x8067E4F8, 0);
    c.prepare();
    EXPECT_GT(turnsIn20Milliseconds(), 200) << c.what;
  }
}

}  // namespace
