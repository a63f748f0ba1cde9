#include "interrupts/audio_dma.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include "audio/audio_backend.h"
#include "audio/audio_clock.h"
#include "audio/dsp_registers.h"
#include "cpu_context_scope.h"
#include "interrupts/register_window.h"
#include "tests/audio/mixer_memory.h"

namespace {

constexpr u32 kControl = 0xCC005036, kBlocksLeft = 0xCC00503A;

class AudioDma : public testing::Test {
 protected:
  void SetUp() override {
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
    AudioBackend::Instance().Shutdown();  // without a stream, the clock keeps its rate
    InstallRegisterWindow();
    ClearMixerMemory();
    Memory::Write16(0xCC005030, 0xE001);  // only 13 bits count, and no part of a block
    Memory::Write16(0xCC005032, 0x001F);
  }
  // Whether the end of a buffer was reached since the last call.
  static bool Interrupted() {
    const bool raised = (g_kelvaneDspControl.Peek() & kDspAudioDmaInterrupt) != 0;
    Memory::Write16(0xCC00500A, kDspAudioDmaInterrupt);
    return raised;
  }
  static void Pass(u32 micros) {
    AudioBackend::Instance().Shutdown();  // with an open stream, time follows its queue
    Audio_HLE_KelvaneDspDmaTick(GetPersistentCpuContext(), micros);
  }
};

TEST_F(AudioDma, PlaysABlockEvery250Microseconds) {
  EXPECT_EQ(Memory::Read16(0xCC005030), 1);
  EXPECT_EQ(Memory::Read16(0xCC005032), 0);
  Memory::Write16(kControl, 0x8003);
  EXPECT_TRUE(Interrupted());
  EXPECT_EQ(Memory::Read16(kBlocksLeft), 2);
  Pass(249);
  EXPECT_EQ(Memory::Read16(kBlocksLeft), 2);
  Pass(1);
  EXPECT_EQ(Memory::Read16(kBlocksLeft), 1);
  EXPECT_FALSE(Interrupted());
  Pass(500);
  EXPECT_TRUE(Interrupted());
  EXPECT_EQ(Memory::Read16(kBlocksLeft), 2);  // from the start again

  Memory::Write16(kControl, 0);
  EXPECT_EQ(Memory::Read16(kBlocksLeft), 0);
  Pass(1000);
  EXPECT_FALSE(Interrupted());

  Memory::Write16(kControl, 0x8000);  // no length: every block ends the buffer
  Interrupted();
  Pass(250);
  EXPECT_TRUE(Interrupted());
}

// The output ran dry meanwhile. Made up for, the pause would stay in the queue.
TEST_F(AudioDma, ForgetsWhatALongPauseMissed) {
  Memory::Write16(kControl, 0xFFFF);
  Audio_HLE_Poll(GetPersistentCpuContext());
  const u16 before = Memory::Read16(kBlocksLeft);
  SDL_Delay(150);
  Audio_HLE_Poll(GetPersistentCpuContext());
  EXPECT_NEAR(before - Memory::Read16(kBlocksLeft), kSoundDelayMilliseconds * 4, 4);
}

TEST_F(AudioDma, StopsWhereThereIsNoMemory) {
  Memory::Write16(0xCC005030, 0x1FFF);
  Memory::Write16(kControl, 0x8003);
  Pass(250);
  EXPECT_EQ(Memory::Read16(kControl), 0);
}

TEST(AudioClock, FollowsTheQueue) {
  struct Case {
    f64 queued, rate;
  };
  for (const Case& c : {Case{0.06, 1},
                        {0.03, 1.001},
                        {0, 1.001},
                        {0.09, 0.999},
                        {0.12, 0.999},
                        {-1, 1},
                        {0.045, 1.0005}}) {
    AudioClock clock;
    clock.Follow(1, [&] { return c.queued; });
    EXPECT_NEAR(clock.Rate(), c.rate, 1e-12) << c.queued;
    u64 micros = 0;
    for (int i = 0; i < 1000; ++i) micros += clock.Scale(999);
    EXPECT_NEAR(static_cast<f64>(micros), 999000 * c.rate, 1.0) << c.queued;
  }
  AudioClock clock;
  int asked = 0;
  for (s64 now = 0; now < 1'000'000'000; now += 1'000'000)
    clock.Follow(now, [&] { return ++asked, 0.06; });
  EXPECT_EQ(asked, 10);
}

}  // namespace
