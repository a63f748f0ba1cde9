/*
 * Turns running totals of processor and graphics time into percentages: the difference between two
 * readings, divided by the wall time between them. Poll drives the three measuring methods with
 * one elapsed time and returns the old snapshot when asked again within a second. Each method then
 * keeps its new totals as the base for the next measurement.
 */
#include "diagnostics/host_performance.h"

#include <algorithm>

#include "platform/precise_sleep.h"
#include "platform/thread.h"

namespace HostPerformance {
namespace {

// Both in nanoseconds: 250'000'000 busy in 1'000'000'000 gives 25, and two full processors give
// 200. `elapsed` must not be 0; the callers check that first.
f64 Percent(s64 busy, s64 elapsed) {
  return 100 * static_cast<f64>(busy) / static_cast<f64>(elapsed);
}

}  // namespace

Sampler::Sampler() { snapshot_.processorCount = platform::CountProcessors().logical; }

const Snapshot& Sampler::Poll() {
  constexpr s64 kSecond = 1'000'000'000;
  const s64 now = platform::SteadyNanos();
  if (measuredAt_ != 0 && now - measuredAt_ < kSecond) return snapshot_;
  // The first measurement has nothing to compare with; 0 tells the methods to store totals and
  // give no figures.
  const s64 elapsed = measuredAt_ == 0 ? 0 : now - measuredAt_;
  MeasureProcess(elapsed);
  MeasureThreads(elapsed);
  MeasureGraphics(elapsed);
  measuredAt_ = now;
  return snapshot_;
}

void Sampler::MeasureProcess(s64 elapsed) {
  const s64 nanos = platform::ProcessProcessorNanos();
  if (elapsed != 0 && nanos >= processNanos_) {
    snapshot_.cpuCores = Percent(nanos - processNanos_, elapsed) / 100;
    // 2.5 busy cores of 8 give 31.25.
    snapshot_.cpuPercent = snapshot_.cpuCores * 100 / snapshot_.processorCount;
    snapshot_.cpuValid = true;
  }
  processNanos_ = nanos;
}

void Sampler::MeasureThreads(s64 elapsed) {
  snapshot_.threads.clear();
  std::map<u32, s64> measured;
  for (const u32 id : platform::ProcessThreads()) {
    const s64 nanos = platform::ThreadProcessorNanos(id);
    if (nanos < 0) continue;  // it has just ended
    measured[id] = nanos;
    const auto before = threadNanos_.find(id);
    if (elapsed == 0 || before == threadNanos_.end() || nanos < before->second) continue;
    snapshot_.threads.push_back({id, Percent(nanos - before->second, elapsed)});
  }
  // Replaces the whole map, so ended threads drop out of it.
  threadNanos_ = std::move(measured);
  std::ranges::sort(snapshot_.threads, std::greater(), &Thread::cpuPercent);
}

void Sampler::MeasureGraphics(s64 elapsed) {
  snapshot_.gpuValid = false;
  snapshot_.gpuPercent = 0;
  snapshot_.gpuEngine.clear();
  std::vector<platform::GraphicsEngine> engines = platform::GraphicsEngines();
  for (const platform::GraphicsEngine& engine : engines) {
    const auto before = std::ranges::find(engines_, engine.name, &platform::GraphicsEngine::name);
    if (elapsed == 0 || before == engines_.end() || engine.busyNanos < before->busyNanos) continue;
    const f64 percent = Percent(static_cast<s64>(engine.busyNanos - before->busyNanos), elapsed);
    // The busiest engine wins; among equals the first one stays.
    if (snapshot_.gpuValid && percent <= snapshot_.gpuPercent) continue;
    snapshot_.gpuValid = true;
    snapshot_.gpuPercent = std::min(percent, 100.0);
    snapshot_.gpuEngine = engine.name;
  }
  engines_ = std::move(engines);
}

}  // namespace HostPerformance
