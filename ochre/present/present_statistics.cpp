/*
 * Collects figures about presents in two separate stores. A ring holds the last 512 presents under
 * a mutex, and present_timing() derives rates from it on demand. The stage costs go into atomic
 * sums, which add_present_cost() logs as means and clears about every ten seconds, on the thread
 * that happens to call it then.
 */
#include "ochre/present/present_statistics.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <mutex>
#include <vector>

#include "ochre/core/log.h"
#include "platform/precise_sleep.h"

namespace ochre::present {
namespace {

constexpr Module Log{"ochre"};
constexpr u64 kSecond = 1'000'000'000;

struct Sample {
  u64 nanos;
  u64 interval;  // since the present before; 0 for the first
  bool repeated;
};

// `next` is the slot to overwrite. `count` stops at 512, while `total` goes on. A `last` of 0
// means that nothing was presented yet.
struct PresentRing {
  std::mutex mutex;
  std::array<Sample, 512> samples{};  // all under mutex
  size_t next = 0;
  size_t count = 0;
  u64 total = 0;
  u64 last = 0;
};
PresentRing g_ring;
// Copy of the ring's `last`, so that the wait for an image's due time can read it without the
// mutex.
std::atomic<u64> g_lastPresentSteadyNanos{0};

struct PresentLatency {
  std::atomic<u64> frames{0}, sealAndEncode{0}, queue{0}, acquire{0}, encode{0}, submit{0},
      present{0};
  std::atomic<u64> nextReport{0};
};
PresentLatency g_presentLatency;

void ReportLatency() {
  PresentLatency& sums = g_presentLatency;
  // Taking a sum also clears it for the next period. At least 1, since the means divide by it: 600
  // frames with a sum of 1.2e9 ns give 2.00 ms.
  const f64 frames = static_cast<f64>(std::max<u64>(sums.frames.exchange(0), 1));
  const auto mean = [frames](std::atomic<u64>& sum) {
    return static_cast<f64>(sum.exchange(0)) / frames / 1e6;
  };
  const f64 sealAndEncode = mean(sums.sealAndEncode), queue = mean(sums.queue),
            acquire = mean(sums.acquire);
  const f64 encode = mean(sums.encode), submit = mean(sums.submit), present = mean(sums.present);
  Log.report(OCHRE_LOG_INFO,
             "[present-latency] frames={} worker_seal_encode_ms={:.2f} presenter_queue_ms={:.2f} "
             "acquire_ms={:.2f} "
             "blit_encode_ms={:.2f} submit_ms={:.2f} present_ms={:.2f}",
             static_cast<u64>(frames), sealAndEncode, queue, acquire, encode, submit, present);
}

}  // namespace

void record_successful_present(bool repeated) {
  const u64 now = static_cast<u64>(platform::SteadyNanos());
  const std::lock_guard lock(g_ring.mutex);
  g_ring.samples[g_ring.next] = {now, g_ring.last == 0 ? 0 : now - g_ring.last, repeated};
  g_ring.next = (g_ring.next + 1) % g_ring.samples.size();
  g_ring.count = std::min(g_ring.count + 1, g_ring.samples.size());
  if (++g_ring.total == 1) Log.report(OCHRE_LOG_INFO, "The first image is on the screen");
  g_ring.last = now;
  g_lastPresentSteadyNanos = now;
}

u64 present_count() {
  const std::lock_guard lock(g_ring.mutex);
  return g_ring.total;
}

u64 last_present_nanos() { return g_lastPresentSteadyNanos; }

OchrePresentTiming present_timing() {
  OchrePresentTiming timing{};
  const u64 now = static_cast<u64>(platform::SteadyNanos());
  std::vector<f64> intervals;
  u32 unique = 0;
  {
    const std::lock_guard lock(g_ring.mutex);
    timing.totalPresents = g_ring.total;
    // Slot order does not matter here, and the first `count` slots are filled whether or not the
    // ring has wrapped.
    for (size_t i = 0; i < g_ring.count; ++i) {
      const Sample& sample = g_ring.samples[i];
      // A present recorded after `now` was read makes the unsigned difference wrap to a huge
      // value, so it is left out too.
      if (now - sample.nanos >= kSecond) continue;
      ++timing.recentPresents;
      unique += !sample.repeated;
      if (sample.interval != 0) intervals.push_back(static_cast<f64>(sample.interval) / 1e6);
    }
  }
  // The counts are still valid then, but the rates stay 0; the divisions below need at least one
  // interval.
  if (intervals.empty()) return timing;
  f64 sum = 0;
  for (const f64 interval : intervals) sum += interval;
  timing.meanMs = sum / static_cast<f64>(intervals.size());
  f64 squares = 0;
  for (const f64 interval : intervals)
    squares += (interval - timing.meanMs) * (interval - timing.meanMs);
  timing.deviationMs = std::sqrt(squares / static_cast<f64>(intervals.size()));
  std::sort(intervals.begin(), intervals.end());
  // Of 60 sorted intervals this is index 59 * 95 / 100 = 56.
  timing.p95Ms = intervals[(intervals.size() - 1) * 95 / 100];
  timing.framesPerSecond = 1000 / timing.meanMs;
  // At 120 presents per second with half of them repeated, this gives 60.
  timing.uniqueFramesPerSecond = timing.framesPerSecond * unique / timing.recentPresents;
  return timing;
}

void add_encode_cost(u64 nanos) { g_presentLatency.sealAndEncode += nanos; }

void add_present_cost(const PresentCost& cost) {
  PresentLatency& sums = g_presentLatency;
  ++sums.frames;
  sums.queue += cost.queue;
  sums.acquire += cost.acquire;
  sums.encode += cost.encode;
  sums.submit += cost.submit;
  sums.present += cost.present;
  const u64 now = static_cast<u64>(platform::SteadyNanos());
  u64 next = sums.nextReport;
  // Of several threads that find the period over, one wins the exchange and reports; the others
  // leave.
  if (now < next || !sums.nextReport.compare_exchange_strong(next, now + 10 * kSecond)) return;
  // The first period began somewhere during start-up.
  if (next != 0) ReportLatency();
}

}  // namespace ochre::present
