/*
 * Checks that a scope makes a guest CPU context current, switches the host's floating-point mode
 * to match it, and puts both back at its end, also during an exception. Interrupt callbacks build
 * on this with a copied context, and the register guards restore single registers within one. The
 * current context, the recorded mode and the persistent context are globals shared by the tests,
 * so each test has to leave them as it found them.
 */
#include "cpu_context_scope.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "memory/game_addresses.h"

namespace {

u32 FlushBits() { return _mm_getcsr() & kMxcsrFlushBits; }

// The processor's flush bits, the flag and the threshold have to change together. 0x1p-126 is the
// smallest normal single-precision number.
void ExpectNiMode(bool active) {
  EXPECT_EQ(FlushBits(), active ? kMxcsrFlushBits : 0);
  EXPECT_EQ(g_vrkHostNiActive, active ? 1 : 0);
  EXPECT_EQ(g_vrkNiFlushThreshold, active ? 0x1p-126 : 0.0);
}

TEST(CpuContextScope, FollowsTheContextsModeAndRestoresItWhileUnwinding) {
  CpuContext ieee{}, flushing{};
  flushing.fpscr = kFpscrNi;
  const u32 mxcsrBefore = _mm_getcsr();
  {
    const CpuContextScope outer(&ieee);
    ExpectNiMode(false);
    try {
      const CpuContextScope inner(&flushing);
      EXPECT_EQ(g_currentCpuContext, &flushing);
      ExpectNiMode(true);
      throw std::runtime_error("guest fault");
    } catch (const std::runtime_error&) {
    }
    EXPECT_EQ(g_currentCpuContext, &ieee);
    ExpectNiMode(false);

    // A null context becomes current as well. It is destroyed before outer, so the pointer goes
    // from null to ieee and then to the initial null.
    const CpuContextScope none(nullptr);
    EXPECT_EQ(g_currentCpuContext, nullptr);
  }
  EXPECT_EQ(g_currentCpuContext, nullptr);
  EXPECT_EQ(_mm_getcsr(), mxcsrBefore);
}

TEST(CpuContextScope, WithoutAPreviousContextTheSavedModeReturns) {
  const u32 before = _mm_getcsr();
  // Turns on flush-to-zero by hand while no context is current, so there is no context to take the
  // old mode from. The scope has to save the register itself.
  _mm_setcsr(before | 0x8000);
  CpuContext context{};
  {
    const CpuContextScope scope(&context);
    EXPECT_EQ(FlushBits(), 0u);
    // A null context carries no mode, so the one in force stays.
    const CpuContextScope none(nullptr);
    EXPECT_EQ(FlushBits(), 0u);
  }
  EXPECT_EQ(_mm_getcsr(), before | 0x8000);
  // The flag and the threshold follow the register that was put back, although no scope had set
  // them before.
  EXPECT_EQ(g_vrkHostNiActive, 1);
  EXPECT_EQ(g_vrkNiFlushThreshold, 0x1p-126);
  // Later tests in this process would otherwise run with flushing on.
  _mm_setcsr(before);
  VrkRecordHostNiMode(false);
}

TEST(GuestInterruptCallbackContext, HandlersWorkOnACopy) {
  CpuContext interrupted{};
  interrupted.gpr[1] = 0x81700000;
  interrupted.gpr[3] = 7;
  interrupted.fpscr = kFpscrNi;
  const CpuContextScope scope(&interrupted);
  {
    GuestInterruptCallbackContext callback;
    ASSERT_EQ(g_currentCpuContext, callback.Context());
    EXPECT_EQ(callback.Context()->gpr[3], 7u);
    ExpectNiMode(true);
    // Even a handler that ruins its stack pointer must not reach the registers of the interrupted
    // code.
    callback.Context()->gpr[3] = 9;
    callback.Context()->gpr[1] = 0;
  }
  EXPECT_EQ(g_currentCpuContext, &interrupted);
  EXPECT_EQ(interrupted.gpr[3], 7u);
  EXPECT_EQ(interrupted.gpr[1], 0x81700000u);
}

TEST(GuestInterruptCallbackContext, CopiesThePersistentContextWhenThereIsNone) {
  g_persistentCpu.gpr[5] = 0x1234;
  {
    GuestInterruptCallbackContext callback;
    EXPECT_EQ(callback.Context()->gpr[5], 0x1234u);
  }
  EXPECT_EQ(g_currentCpuContext, nullptr);
  g_persistentCpu.gpr[5] = 0;
}

// The first half presets r2 alone: it is kept while the empty r13 is filled. The second half
// starts with both empty.
TEST(PersistentCpuContext, SeedsOnlyEmptySmallDataBases) {
  g_persistentCpu = {};
  g_persistentCpu.gpr[2] = 0x80001000;
  InitializePersistentCpuContext();
  EXPECT_EQ(g_persistentCpu.gpr[2], 0x80001000u);
  EXPECT_EQ(g_persistentCpu.gpr[13], kGame.smallData);
  g_persistentCpu = {};
  InitializePersistentCpuContext();
  EXPECT_EQ(g_persistentCpu.gpr[2], kGame.smallData2);
  g_persistentCpu = {};
}

TEST(NonvolatileGuards, PutBackExactlyTheNamedRegisters) {
  // One run to f31, a run that ends earlier, scattered ones, volatile ones only, none.
  for (const u32 mask : {0xFFFFC000u, 0xC0000000u, 0x1E000000u, 0x00004000u, 0xE1B7C000u,
                         0x80004000u, 0x00003FFFu, 0u}) {
    CpuContext context{};
    for (u32 i = 0; i < 32; ++i) context.fpr[i] = i;
    {
      const PpcNonvolatileFprGuard guard(&context, mask);
      for (u32 i = 0; i < 32; ++i) context.fpr[i] = 100 + i;
    }
    for (u32 i = 0; i < 32; ++i) {
      // Bit i of the mask stands for register i, and f14 to f31 are the nonvolatile ones. With
      // 0x80004000 just f14 and f31 return to their old values; 0x3FFF names f0 to f13, so nothing
      // is restored.
      const bool saved = i >= 14 && ((mask >> i) & 1) != 0;
      EXPECT_EQ(context.fpr[i], saved ? i : 100 + i) << std::hex << mask << " f" << std::dec << i;
    }
  }

  CpuContext context{};
  for (u32 i = 0; i < 32; ++i) context.gpr[i] = i;
  {
    const PpcNonvolatileGprGuard guard(&context);
    // Guards without a context must do nothing, neither here nor when they are destroyed.
    const PpcNonvolatileGprGuard inactive(nullptr);
    const PpcNonvolatileFprGuard alsoInactive(nullptr, ~0u);
    for (u32 i = 0; i < 32; ++i) context.gpr[i] = 100 + i;
  }
  for (u32 i = 0; i < 32; ++i) EXPECT_EQ(context.gpr[i], i >= 14 ? i : 100 + i);
}

TEST(CurrentCpuContextDeathTest, SaysWhichContextIsBroken) {
  // Each statement runs in a child process, so the abort ends that child and not the test run.
  EXPECT_DEATH(CurrentCpuContext(), "CurrentCpuContext is NULL");
  EXPECT_DEATH(
      {
        CpuContext withoutStack{};
        const CpuContextScope scope(&withoutStack);
        CurrentCpuContext();
      },
      "Guest Stack Pointer \\(r1\\) is NULL");
}

}  // namespace
