// The queue and the locks of the graphics consumer, around a decoder that only takes notes. Build
// it with -fsanitize=thread to have them checked: nothing here needs guest memory.
#include "bridge/gx_gpu_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <thread>
#include <vector>

#include "bridge/command_ring.h"
#include "bridge/copy_destinations.h"
#include "bridge/cp_registers.h"
#include "bridge/gx_fifo.h"
#include "bridge/input_latency.h"
#include "ochre.h"

namespace {

constexpr u32 kFails = 0xFFFFFFFF;
constexpr u32 kOpensDraw = 0x01000000;
constexpr u32 kClosesDraw = 0x02000000;

// Plain on purpose: only the lock protects them.
std::vector<u32> g_decoded;  // bursts by number; ranges by address
bool g_inDraw = false;

std::atomic<bool> g_blocked{false};
std::atomic<bool> g_holdDecoder{false};

const bool g_enabled = setenv("OXBARROW_KELVANE_GPU_THREAD", "1", 1) == 0;

void Submit(u32 number) {
  u8 burst[32] = {};
  std::memcpy(burst, &number, sizeof number);
  GxGpuThread::SubmitBurst(burst);
}

std::vector<u32> TakeDecoded() {
  const GxGpuThread::Sync sync;
  return std::exchange(g_decoded, {});
}

std::vector<u32> Sequence(u32 count) {
  std::vector<u32> numbers(count);
  for (u32 i = 0; i < count; ++i) numbers[i] = i;
  return numbers;
}

}  // namespace

void GX_HLE_KelvaneConsumeGatherBurst(const u8* burst) {
  while (g_holdDecoder && GxGpuThread::OnGpuThread()) std::this_thread::yield();
  u32 number;
  std::memcpy(&number, burst, sizeof number);
  if (number == kFails) throw std::runtime_error("bad packet");
  if ((number & kOpensDraw) != 0) g_inDraw = true;
  if ((number & kClosesDraw) != 0) g_inDraw = false;
  g_decoded.push_back(number);
}
bool GX_HLE_KelvaneInsideDraw() { return g_inDraw; }
void InvalidateEfbCopyDestinationsForRangeNow(u32 address, u32) { g_decoded.push_back(address); }
bool KelvaneGpuCpReadBlocked() { return g_blocked; }
void ochre_set_thread_event_pump(bool) {}
void ochre_stream_flush() {}
void ochre_stream_sync() {}
void ochre_stream_shutdown() {}
s64 KelvaneInputLatency::LatestInputNanos() { return 1; }
void KelvaneInputLatency::SetDecodingSubmitTime(s64) {}

TEST(GxGpuThread, DecodesEverythingInOrderWhileOthersTakeTheLock) {
  constexpr u32 kBursts = 200'000;  // several times the ring
  u64 locks = 0;
  for (u32 i = 0; i < kBursts; ++i) {
    Submit(i);
    if (i % 1000 != 0) continue;
    const GxGpuThread::Lock outer;
    const GxGpuThread::Lock inner;
    locks += !g_decoded.empty() || i == 0;  // a look at what only the lock protects
  }
  EXPECT_EQ(TakeDecoded(), Sequence(kBursts));
  EXPECT_GT(locks, 1u);
  EXPECT_TRUE(GxGpuThread::Idle());
}

TEST(GxGpuThread, DecodesItselfWhenTheRingIsFullAndTheLockHeld) {
  constexpr u32 kBursts = GxGpuThread::CommandRing::kCapacity + 100;
  {
    const GxGpuThread::Lock lock;
    for (u32 i = 0; i < kBursts; ++i) Submit(i);
    EXPECT_EQ(g_decoded.size(), 100u);
    EXPECT_FALSE(GxGpuThread::Idle());
  }
  EXPECT_EQ(TakeDecoded(), Sequence(kBursts));
}

TEST(GxGpuThread, NeverGivesTheLockInsideOfADraw) {
  for (u32 round = 0; round < 200; ++round) {
    Submit(kOpensDraw);
    Submit(0);
    Submit(kClosesDraw);
    const GxGpuThread::Lock lock;
    ASSERT_FALSE(g_inDraw) << round;
  }
  TakeDecoded();
}

TEST(GxGpuThread, KeepsRangesOfOtherThreadsAmongTheBursts) {
  Submit(1);
  std::thread([] { EXPECT_TRUE(GxGpuThread::QueueInvalidate(2, 32)); }).join();
  Submit(3);
  EXPECT_EQ(TakeDecoded(), (std::vector<u32>{1, 2, 3}));
}

TEST(GxGpuThread, KeepsBurstsBackAtABreakpoint) {
  Submit(1);
  g_blocked = true;
  Submit(2);
  Submit(3);
  GxGpuThread::ResumeRetained();  // still blocked
  EXPECT_EQ(TakeDecoded(), (std::vector<u32>{1}));
  g_blocked = false;
  Submit(4);  // nobody has said that the breakpoint is over
  EXPECT_EQ(TakeDecoded(), (std::vector<u32>{2, 3, 4}));

  g_blocked = true;
  Submit(5);
  GxGpuThread::DiscardRetained();
  g_blocked = false;
  GxGpuThread::ResumeRetained();
  EXPECT_TRUE(TakeDecoded().empty());
}

// The game's sections are loaded before the renderer runs. In a process where nothing has started
// it.
TEST(GxGpuThreadDeathTest, StartsWithTheFirstBurst) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        const bool left = GxGpuThread::QueueInvalidate(2, 32);
        const bool early = !TakeDecoded().empty();
        Submit(1);
        std::_Exit(!left && !early && TakeDecoded() == std::vector<u32>{1} ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}

// An error ends the consumer for good, and Shutdown ends everything: each in a process of its own.
TEST(GxGpuThreadDeathTest, ErrorsReachEveryLaterCallAndNothingHangs) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto fails = [](auto action) {
    try {
      action();
    } catch (const std::runtime_error& error) {
      return std::string_view(error.what()) == "bad packet";
    }
    return false;
  };
  EXPECT_EXIT(
      {
        Submit(kFails);
        // More than the ring holds: without the error this would wait for ever.
        const bool pushed = fails([] {
          for (u32 i = 0; i < 100'000; ++i) Submit(i);
        });
        const bool locked = fails([] { const GxGpuThread::Lock lock; });
        const bool synced = fails([] { const GxGpuThread::Sync sync; });
        const bool again = fails([] { Submit(0); });
        const bool ranges = GxGpuThread::QueueInvalidate(0, 1);  // any thread: no error there
        GxGpuThread::Shutdown();
        std::_Exit(pushed && locked && synced && again && ranges && GxGpuThread::Failed() ? 0 : 1);
      },
      testing::ExitedWithCode(0), "consumer failed");
}

TEST(GxGpuThreadDeathTest, ShutdownStopsDecoding) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        Submit(1);
        TakeDecoded();
        GxGpuThread::Shutdown();
        for (u32 i = 0; i < 100'000; ++i) Submit(i);  // goes nowhere, and waits for nobody
        { const GxGpuThread::Sync sync; }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        std::_Exit(g_decoded.empty() ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}
