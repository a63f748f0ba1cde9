// How evenly frames reach the screen: a small game draws one picture for each retrace of the video
// clock. OXBARROW_BENCH_SECONDS sets the length of the run.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <numeric>
#include <optional>
#include <thread>
#include <vector>

#include "bridge/vi_state.h"
#include "cpu_context_scope.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "memory/game_addresses.h"
#include "os_hooks.h"
#include "platform/precise_sleep.h"
#include "tests/bridge/small_console.h"

namespace {

constexpr u32 kNextFrameBufferWord = 0x8067E710;
constexpr u32 kFrameBuffers[] = {0x80800000, 0x80900000};

// Draws a picture that differs from the one before, copies it to one of two frame buffers and
// names that buffer to the game's video code.
void DrawFrame(u32 number) {
  test::CommandBytes commands;
  commands.FlatState().FlatRectangle(0, 0, 640, 528, 0.5, 0x102040FF);
  for (u32 i = 0; i < 50; ++i) {
    // Bars move 4 pixels a frame and wrap at 600, so the right edge stays within 640: at most 599
    // + 40.
    commands.FlatRectangle(static_cast<f32>((number * 4 + i * 12) % 600), static_cast<f32>(i * 10),
                           40, 8, 0.5, 0xFFC040FF);
  }
  // Odd and even frames alternate, so a copy does not go to the buffer named last.
  const u32 frameBuffer = kFrameBuffers[number % 2];
  small_console::Store(small_console::CopyToScreen(commands, frameBuffer));
  small_console::Finish();
  // Written only after Finish, so that the word does not name a buffer whose copy is still queued.
  Memory::Write32(kNextFrameBufferWord, frameBuffer);
}

constexpr u32 kRetraceHandler = 0x80400000;
constexpr BulkTranslatedFunctionRecord kFunctions[] = {
    {kRetraceHandler, "handle_retrace", [](CpuContext*) {}, kBaseTranslated, 1, 0, 0, 0, 0}};
// The variable exists for its initializer, which registers the handler before main runs.
[[maybe_unused]] const bool kRegistered = (RegisterBulkTranslatedFunctions(kFunctions, 1), true);

u32 RetraceCount() {
  // The lock covers the read alone; callers get a copy that may be old at once.
  const std::lock_guard lock(g_viMutex);
  return g_vi.retraceCount;
}

// Intervals between presents, in milliseconds, seen by a thread that does nothing else.
class PresentIntervals {
 public:
  PresentIntervals() : watcher_([this] { Watch(); }) {}
  // Call once, before destruction: it stops and joins the watcher, after which the vector can be
  // read without a lock. A second join would throw.
  void Report(benchmark::State& state) {
    stop_ = true;
    watcher_.join();
    std::ranges::sort(milliseconds_);
    const f64 count = static_cast<f64>(milliseconds_.size());
    // Picks from the sorted list by rounding the rank down: of 600 intervals, 0.95 gives index 569
    // and 1 gives the last, 599.
    const auto at = [&](f64 part) {
      return milliseconds_[static_cast<size_t>(part * (count - 1))];
    };
    state.counters["presents"] = count;
    state.counters["mean_ms"] = std::reduce(milliseconds_.begin(), milliseconds_.end()) / count;
    state.counters["p95_ms"] = at(0.95);
    state.counters["p99_ms"] = at(0.99);
    state.counters["max_ms"] = at(1);
  }

 private:
  void Watch() {
    u64 last = 0;
    while (!stop_) {
      // Looks about every 0.2 ms. Intervals come from the present's own time stamps, so the
      // polling step adds no error, but two presents between looks count as one.
      platform::SleepUntil(platform::SteadyNanos() + 200'000);
      const u64 now = ochre_last_present_steady_nanos();
      // The first present seen only sets the starting point.
      if (now != last && last != 0) milliseconds_.push_back(static_cast<f64>(now - last) * 1e-6);
      last = now;
    }
  }

  std::vector<f64> milliseconds_;
  std::atomic<bool> stop_{false};
  // Declared last, so the vector and the flag exist before the thread starts to use them.
  std::thread watcher_;
};

void FramePacing(benchmark::State& state) {
  small_console::Start({.overlap = true, .validate = false});
  small_console::Reset();
  small_console::LinkFifo();
  const char* seconds = std::getenv("OXBARROW_BENCH_SECONDS");
  // 60 frames for each second asked for; 600 when the variable is unset.
  const u32 frames = 60 * (seconds ? static_cast<u32>(std::atoi(seconds)) : 10);
  // As the game waits: in the loop of its idle thread.
  CpuContext& idle = *GetPersistentCpuContext();
  constexpr u32 kInterruptsOn = 0x8000, kStack = 0x81700000;
  idle.msr = kInterruptsOn;
  // The clock runs only for a game that takes the retrace's interrupt.
  constexpr u32 kHandlerTableWord = 0x8067E4D0, kHandlerTable = 0x80600000, kViInterrupt = 24;
  Memory::Write32(kHandlerTableWord, kHandlerTable);
  // The table holds one 4-byte handler address per interrupt, so number 24 lies at 0x80600060.
  Memory::Write32(kHandlerTable + kViInterrupt * 4, kRetraceHandler);
  const auto service = [&] { OS_HLE_ServiceKelvaneIdle(&idle, kStack, kGame.smallData); };
  for (auto _ : state) {
    service();  // starts the clock
    std::optional<PresentIntervals> intervals;
    constexpr u32 kWarmUp = 30;
    for (u32 frame = 0; frame < kWarmUp + frames; ++frame) {
      // The watcher starts only after 30 frames, which keeps start-up hitches out of the
      // percentiles.
      if (frame == kWarmUp) intervals.emplace();
      DrawFrame(frame);
      // The count is read after drawing, so each frame waits for a retrace that comes later, even
      // if one passed while it was drawn. Servicing the idle thread inside the loop lets the clock
      // move on.
      for (const u32 before = RetraceCount(); RetraceCount() == before;) {
        service();
      }
    }
    state.counters["frames"] = frames;
    intervals->Report(state);
  }
}
// One iteration is the whole run; its length comes from the frame count.
BENCHMARK(FramePacing)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
