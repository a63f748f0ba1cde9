/*
 * Drives the audio interface's registers with made-up times in nanoseconds, so that no test has to
 * wait. The counter advances only when a register is accessed with a later time, and the interrupt
 * bit follows from the values it has passed.
 */
#include "audio/ai_registers.h"

#include <gtest/gtest.h>

namespace {

constexpr u64 kMillisecond = 1'000'000;
constexpr u32 kControl = 0, kCounter = 8, kTiming = 12;

TEST(AiRegisters, CounterFollowsTheClock) {
  KelvaneAiRegisters ai;
  ai.Reset(0);
  EXPECT_EQ(ai.Read(kControl, 5), 0x42u);
  EXPECT_EQ(ai.Read(kCounter, kMillisecond), 0u) << "not playing yet";
  ai.Write(kControl, 0x03, kMillisecond);
  EXPECT_EQ(ai.Read(kCounter, 2 * kMillisecond), 48u);
  ai.Write(kControl, 0x01, 2 * kMillisecond);
  EXPECT_EQ(ai.Read(kCounter, 3 * kMillisecond), 80u) << "32 samples in a millisecond at 32 kHz";
  EXPECT_EQ(ai.Read(kCounter, kMillisecond), 80u) << "a clock that goes back plays nothing";
  // The bit 0x20 sets the counter to zero and is not kept, so control reads as 0x03 afterwards.
  ai.Write(kControl, 0x23, kMillisecond);
  EXPECT_EQ(ai.Read(kCounter, kMillisecond), 0u);
  EXPECT_EQ(ai.Read(kControl, kMillisecond), 0x03u);
}

TEST(AiRegisters, SmallStepsLoseNoSample) {
  KelvaneAiRegisters ai;
  ai.Reset(0);
  ai.Write(kControl, 0x03, 0);
  // A sample lasts about 20,833 ns. If a read dropped the fraction, steps of 25 ns would leave the
  // counter at 0.
  for (u64 now = 0; now <= kMillisecond; now += 25) ai.Read(kCounter, now);
  EXPECT_EQ(ai.Read(kCounter, kMillisecond), 48u);
}

TEST(AiRegisters, InterruptAtTheTimingValue) {
  struct Case {
    const char* what;
    u32 control, counter, timing, milliseconds;
    bool raised;
  };
  // One millisecond adds 48 samples: 100 reaches 148 but not 149, and 0xFFFFFFF0 wraps round to
  // 32, past 5.
  constexpr Case kCases[] = {
      {"reached exactly", 0x03, 100, 148, 1, true},
      {"one sample short", 0x03, 100, 149, 1, false},
      {"already standing on it", 0x03, 100, 100, 1, false},
      {"across the counter's wrap", 0x03, 0xFFFFFFF0, 5, 1, true},
      {"suppressed", 0x13, 100, 120, 1, false},
  };
  for (const Case& c : kCases) {
    KelvaneAiRegisters ai;
    ai.Reset(0);
    ai.Write(kCounter, c.counter, 0);
    ai.Write(kTiming, c.timing, 0);
    // Control comes last, because it starts the counter.
    ai.Write(kControl, c.control, 0);
    const u64 now = c.milliseconds * kMillisecond;
    EXPECT_EQ(ai.Read(kControl, now), c.control | (c.raised ? 8 : 0)) << c.what;
    ai.Write(kControl, c.control, now);
    EXPECT_EQ((ai.Read(kControl, now) & 8) != 0, c.raised) << c.what << ": writing 0 keeps it";
    ai.Write(kControl, 0x08, now);
    EXPECT_EQ(ai.Read(kControl, now), 0u) << c.what << ": writing 1 clears it";
  }
}

}  // namespace
