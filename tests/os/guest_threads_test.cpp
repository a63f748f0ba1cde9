// Guest threads on host continuations, switched by the game's own context load.
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <stdexcept>

#include "../memory/console_memory.h"
#include "cpu_context_scope.h"
#include "memory/executable_ranges.h"
#include "os/host_continuations.h"
#include "os_hooks.h"
#include "postmortem/guest_state_dump.h"
#include "small_guest.h"

namespace {

using SmallGuest::CreateThread;
using SmallGuest::kMainThread;
using SmallGuest::SwitchTo;

constexpr u32 kThread = 0x80621400;
constexpr u32 kOtherThread = 0x80621800;
constexpr u32 kStack = 0x81688000;
constexpr u32 kOtherStack = 0x81690000;
constexpr u32 kResult = 0x80620000;

// Guest addresses under which s_functions registers the host functions below. CreateThread takes
// them as entry points.
constexpr u32 kCount = 0x80012170;
constexpr u32 kReturn = 0x80012180;
constexpr u32 kThrow = 0x80012190;
constexpr u32 kCatch = 0x800121A0;

// Adds its argument to the result for ever, switching to the thread in r4's place after each step.
void CountAndSwitch(CpuContext* context) {
  const u32 step = context->gpr[3];
  // The thread with step 1 goes on to the other one, and that one back to the main thread, so one
  // turn is main, 1, 2, main: three switches that add 3 to the result.
  const u32 next = step == 1 ? kOtherThread : kMainThread;
  // A mark of its own for each thread, 100 or 200, in a register that a switch saves and loads. If
  // the threads' registers got mixed, the check below would end the program.
  context->gpr[14] = step * 100;
  for (;;) {
    Memory::Write32(kResult, Memory::Read32(kResult) + step);
    SwitchTo(context, next);
    // r3 is 1 after coming back, because SwitchTo leaves a 1 in the saved record's slot for it.
    if (context->gpr[14] != step * 100 || context->gpr[3] != 1) std::abort();
  }
}

// Unlike CountAndSwitch this returns, and the thread then ends through the exit address that
// CreateThread put in its link register.
void AddArgument(CpuContext* context) {
  Memory::Write32(kResult, Memory::Read32(kResult) + context->gpr[3]);
}

void Throw(CpuContext* context) {
  // Marks this thread's registers, so that the test can tell whose are reported.
  context->gpr[29] = 0x1234ABCD;
  throw std::runtime_error("guest failure");
}

// Switches away while it handles an exception, which must still be there afterwards.
void CatchAndSwitch(CpuContext* context) {
  try {
    throw std::runtime_error("own");
  } catch (...) {
    // The main thread handles an exception of its own meanwhile. The bare throw below must find
    // the one from this stack: 1 is written if it does, 2 if it carries another text.
    SwitchTo(context, kMainThread);
    try {
      throw;
    } catch (const std::exception& error) {
      Memory::Write32(kResult, error.what() == std::string("own") ? 1 : 2);
    }
  }
}

// The constructors register the functions during static initialisation, before a test runs.
const SmallGuest::Function s_functions[] = {
    {kCount, CountAndSwitch}, {kReturn, AddArgument}, {kThrow, Throw}, {kCatch, CatchAndSwitch}};

// The first number in statm is the size of the whole address space in pages, so a stack that stays
// mapped shows even if it was hardly touched.
u64 MappedPages() {
  u64 pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  return pages;
}

class GuestThreads : public ConsoleMemory {};

TEST_F(GuestThreads, AMillionSwitchesLoseAndLeakNothing) {
  SmallGuest::Run([](CpuContext* context) {
    CreateThread(kThread, kCount, 1, kStack);
    CreateThread(kOtherThread, kCount, 2, kOtherStack);
    context->gpr[14] = 0xAAAA;
    SwitchTo(context, kThread);
    // Counted after one full turn, when both threads already have their stacks. From here on the
    // number must not grow.
    const u64 pages = MappedPages();
    constexpr u32 kTurns = 333'334;  // of three switches each
    // Starts at 1 because the first turn is done. In all, 333334 turns add 3 each, which makes
    // 1000002.
    for (u32 i = 1; i < kTurns; ++i) SwitchTo(context, kThread);
    EXPECT_EQ(Memory::Read32(kResult), 3 * kTurns);
    EXPECT_EQ(context->gpr[14], 0xAAAAu);
    EXPECT_EQ(context->gpr[1], 0x81700000u);
    EXPECT_EQ(MappedPages(), pages);
    EXPECT_EQ(RecompMod::CurrentTranslatedExecutionAddress(), 0u) << "that of another thread";
  });
}

TEST_F(GuestThreads, ARecordServesManyThreadsInTurn) {
  SmallGuest::Run([](CpuContext* context) {
    CreateThread(kThread, kReturn, 1, kStack);
    SwitchTo(context, kThread);
    const u64 pages = MappedPages();
    for (u32 i = 1; i < 1000; ++i) {
      // The record and the stack of a thread that has ended are filled in anew. The host must
      // start a new thread here and not continue the finished one, and must not keep a stack for
      // each: a thousand threads add 1 each, in the same number of pages.
      CreateThread(kThread, kReturn, 1, kStack);
      SwitchTo(context, kThread);
    }
    EXPECT_EQ(Memory::Read32(kResult), 1000u);
    EXPECT_EQ(MappedPages(), pages);
  });
}

TEST_F(GuestThreads, AFailingThreadFailsTheMainThread) {
  SmallGuest::Run([](CpuContext* context) {
    CreateThread(kThread, kThrow, 0, kStack);
    try {
      // The exception is thrown on the other thread's stack, yet has to come out of this call. A
      // normal return is a failure.
      SwitchTo(context, kThread);
      ADD_FAILURE();
    } catch (const std::exception& error) {
      EXPECT_STREQ(error.what(), "guest failure");
      EXPECT_EQ(SystemBridge::ContextToReport()->gpr[29], 0x1234ABCDu) << "the failing thread's";
    }
  });
}

TEST_F(GuestThreads, ThreadsSwitchInsideCatchBlocks) {
  SmallGuest::Run([](CpuContext* context) {
    CreateThread(kThread, kCatch, 0, kStack);
    try {
      throw 7;
    } catch (int) {
      // The thread stops inside its own catch block while this one handles the 7. The rethrow must
      // still give an int, and the second switch lets the thread finish and write its result.
      SwitchTo(context, kThread);
      EXPECT_THROW(throw, int);
      SwitchTo(context, kThread);
    }
    EXPECT_EQ(Memory::Read32(kResult), 1u);
  });
}

TEST_F(GuestThreads, RefusesAThreadThatWasNotSavedBySelection) {
  EXPECT_THROW(SmallGuest::Run([](CpuContext* context) {
                 // SwitchTo stores 0x804E6CD4 here when it suspends a thread. With another
                 // address, the record of the main thread doesn't describe a place where its host
                 // stack waits, and the transfer must throw. Run carries the exception to the
                 // test.
                 Memory::Write32(kMainThread + 0x198, 0x80001000);
                 context->gpr[3] = kMainThread;
                 OS_HLE_KelvaneTransferContext(context);
               }),
               std::runtime_error);
}

TEST_F(GuestThreads, TheProcessMayEndOnAGuestThread) {
  // exit runs the static destructors on the guest thread's stack. EXPECT_EXIT does this in a child
  // process, so the other tests go on.
  static const SmallGuest::Function s_exit(0x800121B0, [](CpuContext*) { std::exit(5); });
  EXPECT_EXIT(SmallGuest::Run([](CpuContext* context) {
                CreateThread(kThread, 0x800121B0, 0, kStack);
                SwitchTo(context, kThread);
              }),
              testing::ExitedWithCode(5), "");
}

// The rules of the set itself.
TEST(HostContinuations, RefusesBrokenUse) {
  CpuContext main{};
  const CpuContextScope scope(&main);
  // The callback needs the set that is still being constructed, hence a pointer that is filled in
  // afterwards.
  KelvaneHostContinuations* set = nullptr;
  KelvaneHostContinuations continuations([&](u32 id, CpuContext* context) {
    EXPECT_EQ(context->gpr[5], 55u) << "a new continuation starts with a copy of the registers";
    context->gpr[5] = 0;
    // Continuation 2 hands control back properly, while 3 falls off the end of the callback, which
    // the set reports as an error.
    if (id == 2) set->Transfer(1, context);
  });
  set = &continuations;
  // Gives an empty text if nothing was thrown, so a missing error fails the comparison too.
  const auto failure = [](auto action) {
    try {
      action();
    } catch (const std::exception& error) {
      return std::string(error.what());
    }
    return std::string();
  };
  EXPECT_EQ(failure([&] { set->BindRoot(1, &main); }), "Host thread is not a fiber");
  HostContext::Fiber* scheduler = nullptr;
  HostContext::InitializeScheduler(&scheduler);
  EXPECT_EQ(failure([&] { set->Transfer(2, &main); }), "Unbound continuation transfer");
  EXPECT_EQ(failure([&] { set->BindRoot(0, &main); }), "Invalid root continuation binding");
  set->BindRoot(1, &main);
  EXPECT_EQ(failure([&] { set->BindRoot(3, &main); }), "Invalid root continuation binding");

  EXPECT_EQ(set->Transfer(1, &main), 1u);
  // Has the same registers at another address: a continuation belongs to the one context object it
  // was bound with.
  CpuContext stranger = main;
  EXPECT_EQ(failure([&] { set->Transfer(2, &stranger); }),
            "Continuation owner does not match active CPU/host stack");
  main.gpr[5] = 55;
  // Returns when 2 transfers back, with the id of the one that runs again. The 0 that 2 wrote to
  // its r5 must not reach the registers here.
  EXPECT_EQ(set->Transfer(2, &main), 1u);
  EXPECT_EQ(main.gpr[5], 55u);
  EXPECT_FALSE(set->Discard(1)) << "the active one";

  // 3 returns, which is an error, and 2 stays as it is.
  EXPECT_EQ(failure([&] { set->Transfer(3, &main); }),
            "Guest bootstrap returned without a guest exit continuation");
  EXPECT_EQ(set->ActiveId(), 1u);
  EXPECT_EQ(failure([&] { set->Transfer(3, &main); }), "Attempt to resume a finished continuation");
  // 2 is still suspended in its transfer, so it can be discarded, but only once.
  EXPECT_TRUE(set->Discard(2));
  EXPECT_FALSE(set->Discard(2));
  HostContext::ShutdownScheduler(scheduler);
}

}  // namespace
