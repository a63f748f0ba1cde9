// Guest threads of the library: their order, what they wait for, and what they lend each other.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "drifmoor/os/functions.h"
#include "drifmoor/os/os_records.h"
#include "drifmoor/vi/entries.h"
#include "interrupts/interrupts.h"
#include "platform/precise_sleep.h"
#include "tests/drifmoor/guest/own_system.h"
#include "tests/drifmoor/guest/program.h"
#include "tests/interrupts/console_registers.h"
#include "tests/os/small_guest.h"

namespace {

// Runs short scripts on guest threads and compares the trail they leave in s_events with the
// expected order. Play makes its body the default thread, of priority 16, in a guest with its own
// system; Begin gives further threads a host function as their body. A smaller number is more
// urgent: a thread begun below 16 runs before Begin returns, one at 16 or above has to wait until
// the main thread sleeps, joins or yields. The scripts share one sleep queue, the mutexes and the
// message slots at fixed guest addresses.
constexpr u32 kQueue = 0x80600000;
constexpr u32 kMutexes = 0x80600100;  // 0x20 bytes each
constexpr u32 kMessages = 0x80600200;
constexpr u32 kResult = 0x80600300;
// The last argument of sending and receiving. With 0 in its place a full or empty queue refuses at
// once.
constexpr u32 kMayWait = 1;

OSThread Record(u32 index) { return {0x80610000 + index * 0x400}; }
// Indices 0 to 7 fit: 8 * 0x20 bytes reach from 0x80600100 to kMessages at 0x80600200.
OSMutex Mutex(u32 index) { return {kMutexes + index * 0x20}; }

// What the threads of a test did, in order.
std::string s_events;

// Every thread of these tests starts here, with the code that its test gave it.
std::vector<void (*)()> s_bodies;
constexpr u32 kStart = 0x80400000;
// The thread's argument in r3 is an index into s_bodies. It is looked up when the thread first
// runs, which can be long after Begin, so the list must not be cleared while a begun thread has
// yet to run.
const GuestFunction kStartFunction(kStart, "thread",
                                   [](CpuContext* context) { s_bodies[context->gpr[3]](); });

// The body is stored before the start because an urgent thread already runs inside StartThread and
// looks itself up there.
void Begin(u32 record, s32 priority, void (*body)()) {
  s_bodies.push_back(body);
  StartThread(Record(record).address, kStart, static_cast<u32>(s_bodies.size() - 1), priority);
}

void Lock(u32 mutex) { Call(OSLockMutex_HLE_801a7ee4, {Mutex(mutex).address}); }
void Unlock(u32 mutex) { Call(OSUnlockMutex_HLE_801a7fc0, {Mutex(mutex).address}); }
void Sleep() { Call(OSSleepThread_HLE_801aa9b8, {kQueue}); }
void Wake() { Call(OSWakeupThread_HLE_801aaaa4, {kQueue}); }
// Gives 1 when the thread has ended and its result is in kResult, 0 when it cannot be joined, as
// after a detach.
u32 Join(u32 record) { return Call(OSJoinThread_HLE_801aa3ac, {Record(record).address, kResult}); }

class DrifmoorThreads : public ConsoleRegisters {
 protected:
  void SetUp() override {
    ConsoleRegisters::SetUp();
    // Both outlive a test, and an old body would shift no index but an old event would spoil the
    // comparison.
    s_events.clear();
    s_bodies.clear();
  }
  // The body is the game's default thread, of priority 16.
  static void Play(void (*body)()) {
    SmallGuest::Run([body](CpuContext*) {
      StartOwnSystem();
      body();
      // Whatever a script called, it must have left interrupts enabled.
      EXPECT_TRUE(OS_HLE_InterruptsEnabled());
    });
  }
};

TEST_F(DrifmoorThreads, TheMostUrgentOneRuns) {
  Play([] {
    Begin(0, 20, [] { s_events += "low "; });
    Begin(1, 10, [] {
      s_events += "high ";
      Sleep();
      s_events += "woken ";
    });
    Begin(2, 16, [] { s_events += "equal "; });
    s_events += "main ";
    // The woken thread of priority 10 displaces main, which goes to the end of the threads of
    // priority 16. Thread 2 already waits there, so the trail is woken, equal, main.
    Wake();
    s_events += "main ";
    Begin(3, 16, [] { s_events += "equal "; });
    // With 0 the processor changes hands only for a more urgent thread, and thread 3 is an equal.
    // With 1 main steps back behind it, so equal comes before yielded.
    Call(SelectThread_801a9c08, {0});
    s_events += "main ";
    Call(SelectThread_801a9c08, {1});
    s_events += "yielded ";
    EXPECT_EQ(Join(0), 1u);
    s_events += "joined";
  });
  EXPECT_EQ(s_events, "high main woken equal main main equal yielded low joined");
}

TEST_F(DrifmoorThreads, EndInEveryWay) {
  Play([] {
    Begin(0, 10, [] { Call(OSExitThread_HLE_801aa0f0, {77}); });
    // An ended thread keeps its record, and the 77 in it, until somebody joins it. The join
    // fetches the value and frees the record.
    EXPECT_EQ(Record(0).State(), kThreadExited);
    EXPECT_EQ(Join(0), 1u);
    EXPECT_EQ(Memory::Read32(kResult), 77u);
    EXPECT_EQ(Record(0).State(), kThreadFree);

    // A thread that waits is cancelled; one that waits to join it goes on.
    Begin(1, 10, [] {
      Lock(0);
      Sleep();
      s_events += "never ";
    });
    Begin(2, 12, [] { s_events += Join(1) == 1 ? "joined " : "left alone "; });
    // Cancelling takes thread 1 off the sleep queue, releases its mutex and wakes its joiner.
    // Thread 2, at 12, is more urgent than main and has noted its success before this call
    // returns.
    Call(OSCancelThread_HLE_801aa1d4, {Record(1).address});
    EXPECT_EQ(s_events, "joined ");
    EXPECT_EQ(Memory::Read32(kQueue), 0u);
    EXPECT_EQ(Mutex(0).Owner(), 0u);

    // The records serve again. A detached thread frees its own.
    for (int round = 0; round < 3; ++round) {
      // At priority 20 the thread cannot run before main sleeps, so it is detached before it has
      // begun. The sleep of 60'750 ticks, a millisecond, lets it run to its end.
      Begin(1, 20, [] { s_events += "again "; });
      Call(OSDetachThread_HLE_801aa4ec, {Record(1).address});
      EXPECT_EQ(Join(1), 0u);
      Call(OS__SleepTicks_HLE_801aaca8, {0, 60'750});
      EXPECT_EQ(Record(1).State(), kThreadFree);
    }
    // Nobody joined thread 2, so its record stays in the list of active threads; those of thread 1
    // were taken out behind it.
    EXPECT_EQ(kActiveThreads.Tail(), Record(2).address);
  });
  EXPECT_EQ(s_events, "joined again again again ");
}

TEST_F(DrifmoorThreads, OnlyPrioritiesFrom0To31Exist) {
  Play([] {
    struct {
      s32 priority;
      u32 created;
    } const cases[] = {{0, 1}, {31, 1}, {32, 0}, {-1, 0}};
    for (const auto& row : cases) {
      // A created thread starts out suspended and nothing resumes these, so the missing body does
      // not matter and the same record can be used for each row.
      EXPECT_EQ(Call(OSCreateThread_HLE_801a9e84, {Record(0).address, kStart, 0, 0x80700000, 0x1000,
                                                   static_cast<u32>(row.priority), 0}),
                row.created)
          << row.priority;
    }
  });
}

TEST_F(DrifmoorThreads, SuspensionsAreCounted) {
  Play([] {
    Begin(0, 10, [] {
      Sleep();
      s_events += "ran ";
    });
    const u32 thread = Record(0).address;
    // Suspending and resuming return the count from before the call.
    EXPECT_EQ(Call(OSSuspendThread_HLE_801aa6a8, {thread}), 0u);
    EXPECT_EQ(Call(OSSuspendThread_HLE_801aa6a8, {thread}), 1u);
    // The wake ends the wait for the queue, but two suspensions are still open. The first resume
    // takes the count from 2 to 1 and nothing runs; the second takes it to 0 and the thread runs
    // at once.
    Wake();
    EXPECT_EQ(Call(OSResumeThread_HLE_801aa58c, {thread}), 2u);
    EXPECT_EQ(s_events, "");
    EXPECT_EQ(Call(OSResumeThread_HLE_801aa58c, {thread}), 1u);
    EXPECT_EQ(s_events, "ran ");
    // The thread has ended by now, and its count stays at 0.
    EXPECT_EQ(Call(OSResumeThread_HLE_801aa58c, {thread}), 0u);
  });
}

// The product has to fit in 32 bits, which it does up to 70'698 milliseconds, a good minute.
u32 Milliseconds(u32 count) { return count * 60'750; }  // in ticks
void Nap(u32 milliseconds) { Call(OS__SleepTicks_HLE_801aaca8, {0, Milliseconds(milliseconds)}); }

TEST_F(DrifmoorThreads, SleepersWakeInTheOrderOfTheirTimes) {
  constexpr s64 kMillisecond = 1'000'000;
  static s64 start, fellAsleep;
  // Again, if the machine has let so much time pass between two threads that the order is another.
  do {
    // The lambda becomes a plain function pointer and can capture nothing, hence the static times.
    // A repeated round starts with an empty trail.
    Play([] {
      s_events.clear();
      start = platform::SteadyNanos();
      Begin(0, 16, [] { Nap(30), s_events += "30 "; });
      Begin(1, 16, [] { Nap(10), s_events += "10 "; });
      Begin(2, 16, [] { Nap(20), s_events += "20 "; });
      // Lets the three threads run up to their naps. Their times are 10 milliseconds apart, so if
      // this took longer than that, a later thread's shorter nap could end after an earlier one's,
      // and the round is repeated.
      Call(SelectThread_801a9c08, {1});
      fellAsleep = platform::SteadyNanos();
      // All are due when the next thread is chosen.
      platform::SleepUntil(fellAsleep + 40 * kMillisecond);
      for (const u32 record : {0, 1, 2}) Join(record);
    });
  } while (fellAsleep - start > 10 * kMillisecond);
  EXPECT_EQ(s_events, "10 20 30 ");
}

TEST_F(DrifmoorThreads, SleepAsLongAsTheyWant) {
  Play([] {
    const s64 start = platform::SteadyNanos();
    Nap(20);
    EXPECT_GE(platform::SteadyNanos() - start, 20'000'000);
    // With the top bit of the high word set, the 64-bit time is negative, and the call has to
    // return without a sleep.
    Call(OS__SleepTicks_HLE_801aaca8, {0x80000000, 0});  // a time that is over
  });
}

constexpr u32 kWakeSleepers = 0x80401000;
const GuestFunction kWakeSleepersFunction(kWakeSleepers, "wake_sleepers", [](CpuContext* context) {
  EXPECT_EQ(context->gpr[13], kSmallData);
  // Takes itself out, so that one case hears one retrace.
  Call(func_801B90F4, {0});
  s_events += "callback ";
  Wake();
  // It interrupted somebody, whose host stack it stands on: no thread may run before it returns.
  s_events += "still callback ";
  // Registers 3 to 12 belong to the callee by the calling convention. Whoever was interrupted must
  // get its own values back, whatever the callback leaves in them.
  for (u32 i = 3; i < 13; ++i) context->gpr[i] = 0xBAD;
});

// A retrace wakes the urgent thread, whatever the main thread does meanwhile.
TEST_F(DrifmoorThreads, AnUrgentThreadRunsAsSoonAsACallbackHasWokenIt) {
  // Each row is something the main thread repeats until a retrace has come in. The urgent thread
  // has to run before main gets on, whichever call let the retrace through.
  const struct {
    const char* what;
    void (*run)();
  } cases[] = {
      {"waits", Sleep},
      {"yields", [] { Call(SelectThread_801a9c08, {1}); }},
      {"locks",
       [] {
         Lock(0);
         Unlock(0);
       }},
      {"looks at the time", [] { Call(OS__GetTime_HLE); }},
      {"looks at the retraces", [] { Call(func_801BABA4); }},
      {"keeps interrupts out", [] { OSRestoreInterrupts(OSDisableInterrupts()); }},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    s_events.clear();
    s_bodies.clear();
    // Static, because the lambda for Play cannot capture it.
    static void (*run)();
    run = row.run;
    Play([] {
      // At priority 10 it is asleep on the queue before the callback is registered, so the wake
      // cannot miss it.
      Begin(0, 10, [] {
        Sleep();
        s_events += "thread ";
      });
      Call(func_801B90F4, {kWakeSleepers});
      const u32 stack = g_currentCpuContext->gpr[1];
      while (s_events.empty()) run();
      s_events += "main";
      // The small data pointer and the stack must be main's own again after the callback and the
      // other thread have used the processor.
      EXPECT_EQ(g_currentCpuContext->gpr[13], kSmallData);
      EXPECT_EQ(g_currentCpuContext->gpr[1], stack);
    });
    EXPECT_EQ(s_events, "callback still callback thread main");
  }
}

// A thread's priority against the threads that wait for it, directly or through others.
void ExpectPriorities(const char* when, std::initializer_list<s32> expected) {
  u32 record = 0;
  for (const s32 priority : expected) {
    EXPECT_EQ(Record(record).Priority(), priority) << when << ", thread " << record;
    ++record;
  }
}

TEST_F(DrifmoorThreads, AnUrgentWaiterHurriesAWholeChainOfOwners) {
  Play([] {
    Begin(0, 15, [] {
      Lock(0);
      // The owner may lock again; the mutex is free after as many unlocks, which is why the first
      // Unlock below leaves it with thread 0.
      Lock(0);
      Sleep();
      Unlock(0);
      s_events += Mutex(0).Owner() == Record(0).address ? "0 still owns " : "0 lost ";
      Unlock(0);
      s_events += "0 done ";
    });
    Begin(1, 13, [] {
      Lock(1);
      Lock(0);
      s_events += "1 has both ";
      Unlock(0);
      Unlock(1);
      s_events += "1 done ";
    });
    ExpectPriorities("two threads", {13, 13});
    Begin(2, 5, [] {
      // Waits for thread 1, which itself waits for thread 0. The 5 is passed on along both
      // mutexes.
      Lock(1);
      s_events += "2 ";
      Unlock(1);
    });
    ExpectPriorities("an urgent one behind them", {5, 5, 5});

    // While it is suspended, it lends nothing.
    Call(OSSuspendThread_HLE_801aa6a8, {Record(2).address});
    // A suspended thread shows 32, below the least urgent real priority, 31. What is left is the
    // 13 of thread 1, which thread 0 still borrows.
    ExpectPriorities("suspended", {13, 13, 32});
    Call(OSResumeThread_HLE_801aa58c, {Record(2).address});
    ExpectPriorities("resumed", {5, 5, 5});

    // Thread 0 wakes with a borrowed 5. Its last unlock hands mutex 0 to thread 1 and drops it to
    // 15. Thread 1 runs on with 5 until it releases mutex 1, drops to 13 and gives way to thread
    // 2. Then 1 and 0 finish in that order.
    Wake();
    ExpectPriorities("all done", {15, 13, 5});
  });
  EXPECT_EQ(s_events, "0 still owns 1 has both 2 1 done 0 done ");
}

// A letter sends itself, a capital one jams itself; "?" receives. Small results: done, "-" refused.
TEST_F(DrifmoorThreads, MessagesComeInTheirOrder) {
  struct Case {
    u32 slots;
    const char* script;
    const char* results;
  };
  static constexpr Case kCases[] = {
      {3, "abC???", "+++Cab"},     {2, "abc?c??", "++-a+bc"}, {3, "A?a?B?", "+A+a+B"},
      {2, "?aB?B???", "-++B+Ba-"}, {1, "aB?", "+-a"},         {0, "abC?", "+++-"},
  };
  Play([] {
    for (const Case& row : kCases) {
      // Starts each row with an empty queue, also when the row before left messages behind.
      Call(OS__InitMessageQueue_HLE_801a72fc, {kQueue, kMessages, row.slots});
      std::string results;
      for (const char* step = row.script; *step; ++step) {
        const u32 message = static_cast<u32>(*step);
        if (*step == '?') {
          const bool received = Call(OS__ReceiveMessage_HLE_801a7424, {kQueue, kResult, 0}) != 0;
          results += received ? static_cast<char>(Memory::Read32(kResult)) : '-';
        } else {
          // Capital letters come before the small ones in ASCII, so a comparison with a small a
          // tells the two kinds apart.
          const auto function =
              *step >= 'a' ? OS__SendMessage_HLE_801a735c : OS__JamMessage_HLE_801a7500;
          results += Call(function, {kQueue, message, 0}) != 0 ? '+' : '-';
        }
      }
      EXPECT_EQ(results, row.results) << row.slots << " slots, " << row.script;
    }
  });
}

TEST_F(DrifmoorThreads, MessagesMakeThreadsWait) {
  Play([] {
    Call(OS__InitMessageQueue_HLE_801a72fc, {kQueue, kMessages, 2});
    // The sender, at 10, fills both slots and waits. A receive frees a slot, and the sender puts
    // in the next letter before main has noted its own: + then a, + then b, + then c. After five
    // letters it has ended, and d and e follow alone.
    Begin(0, 10, [] {
      for (u32 i = 0; i < 5; ++i) {
        Call(OS__SendMessage_HLE_801a735c, {kQueue, 'a' + i, kMayWait});
        s_events += "+";
      }
    });
    for (u32 i = 0; i < 5; ++i) {
      Call(OS__ReceiveMessage_HLE_801a7424, {kQueue, kResult, kMayWait});
      s_events += static_cast<char>(Memory::Read32(kResult));
    }
  });
  EXPECT_EQ(s_events, "+++a+b+cde");
}

}  // namespace
