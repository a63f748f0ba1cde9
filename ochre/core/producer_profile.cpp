/*
 * Samples how long the stages of recording draws take and sums this up per thread. A Scope counts
 * its call and, for about one in 64, notes a start time; its destructor then calls End, which adds
 * the elapsed time to the stage. When a measured Draw ends five seconds or more after the window
 * began, End publishes the sums and starts a new window. The published snapshot is shared by the
 * threads under a mutex, and the last one to publish wins.
 */
#include "ochre/core/producer_profile.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <iterator>
#include <mutex>
#include <string>

#include "ochre.h"
#include "platform/environment.h"
#include "platform/precise_sleep.h"

namespace ochre::gx::producer_profile {
namespace {

constexpr s64 kWindow = 5'000'000'000;
constexpr u32 kOneIn = 64;
// In the order of Stage, whose values index the stages array that is read alongside.
constexpr const char* kNames[] = {"draw",        "textures", "static_texture",
                                  "bind_groups", "uniform",  "duplicate_texture"};

struct StageCount {
  u64 calls = 0;
  u64 samples = 0;
  f64 milliseconds = 0;  // of the samples

  // Scales the sampled time up to all calls: 6400 calls with 100 samples of 5 ms in total give 320
  // ms.
  f64 Estimate() const {
    return samples == 0 ? 0 : static_cast<f64>(calls) * milliseconds / static_cast<f64>(samples);
  }
};

struct ThreadStatistics {
  std::array<StageCount, std::size(kNames)> stages;
  // Must not be 0, from which the shifts in Scope would never get away.
  u32 random = 0x9E3779B9;
  s64 windowStart = 0;  // 0: nothing counted yet
};
thread_local constinit ThreadStatistics t_statistics;

struct Snapshot {
  std::mutex mutex;
  OchreProducerTiming timing{};  // under mutex
};
Snapshot& g_snapshot = *new Snapshot;
std::atomic<bool> g_wantedByOverlay{false};

bool Printed() {
  static const bool printed = platform::IsSwitchedOn("OXBARROW_KELVANE_PERFORMANCE_TRACE");
  return printed;
}

void Publish(const ThreadStatistics& statistics, s64 now) {
  const std::lock_guard lock(g_snapshot.mutex);
  OchreProducerTiming& timing = g_snapshot.timing;
  timing.windowMs = static_cast<f64>(now - statistics.windowStart) * 1e-6;
  for (size_t i = 0; i < std::size(timing.stageMs); ++i) {
    timing.stageMs[i] = statistics.stages[i].Estimate();
    timing.stageCalls[i] = statistics.stages[i].calls;
    timing.stageSamples[i] = statistics.stages[i].samples;
  }
}

void Print(const ThreadStatistics& statistics) {
  std::string line = "[kelvane-gx-producer] sampled=1 inclusive=1";
  for (size_t i = 0; i < std::size(kNames); ++i) {
    const StageCount& stage = statistics.stages[i];
    fmt::format_to(std::back_inserter(line),
                   " {0}_calls={1} {0}_samples={2} {0}_estimated_ms={3:.3f}", kNames[i],
                   stage.calls, stage.samples, stage.Estimate());
  }
  std::fprintf(stderr, "%s\n", line.c_str());
}

}  // namespace

Scope::Scope(Stage stage) : stage_(stage) {
  if (!g_wantedByOverlay.load(std::memory_order_relaxed) && !Printed()) return;
  ThreadStatistics& statistics = t_statistics;
  if (statistics.windowStart == 0) statistics.windowStart = platform::SteadyNanos();
  ++statistics.stages[static_cast<size_t>(stage)].calls;
  // One xorshift step. Chance instead of a fixed stride keeps the samples from falling in step
  // with a repeating pattern of calls.
  u32& random = statistics.random;
  random ^= random << 13;
  random ^= random >> 17;
  random ^= random << 5;
  if (random % kOneIn == 0) start_ = platform::SteadyNanos();
}

void Scope::End() {
  ThreadStatistics& statistics = t_statistics;
  const s64 now = platform::SteadyNanos();
  StageCount& stage = statistics.stages[static_cast<size_t>(stage_)];
  ++stage.samples;
  stage.milliseconds += static_cast<f64>(now - start_) * 1e-6;
  // Only a measured Draw closes a window, so a window runs somewhat over five seconds.
  if (stage_ != Stage::Draw || now < statistics.windowStart + kWindow) return;
  Publish(statistics, now);
  Print(statistics);
  statistics.stages = {};
  statistics.windowStart = now;
}

}  // namespace ochre::gx::producer_profile

using namespace ochre::gx::producer_profile;

void ochre_set_producer_profiling(bool enabled) { g_wantedByOverlay = enabled; }

// Gives zeros until some thread has finished its first window.
void ochre_get_producer_timing(OchreProducerTiming* timing) {
  if (timing == nullptr) return;
  const std::lock_guard lock(g_snapshot.mutex);
  *timing = g_snapshot.timing;
}
