// What it costs a thread to be sampled, next to the same work undisturbed.
#include <benchmark/benchmark.h>

#include <atomic>
#include <cmath>
#include <thread>

#include "platform/precise_sleep.h"
#include "platform/stack_sampling.h"
#include "platform/thread.h"

namespace {

[[gnu::noinline]] f64 Work(int depth, f64 value) {
  if (depth > 0) return Work(depth - 1, value + 1) + 1;
  for (int i = 0; i < 200'000; ++i) value = std::sqrt(value + i);
  return value;
}

// Time is that of the working thread's processor.
void Run(benchmark::State& state, bool sampled) {
  std::atomic<bool> stop{false};
  std::thread profiler;
  if (sampled) {
    profiler = std::thread([&stop, thread = platform::CurrentThreadId()] {
      platform::StackSampler sampler;
      while (!stop) {
        benchmark::DoNotOptimize(sampler.Sample(thread));
        platform::SleepUntil(platform::SteadyNanos() + 1'000'000);
      }
    });
  }
  for (auto _ : state) benchmark::DoNotOptimize(Work(30, 1));
  stop = true;
  if (sampled) profiler.join();
}
void Undisturbed(benchmark::State& state) { Run(state, false); }
void SampledEachMillisecond(benchmark::State& state) { Run(state, true); }
BENCHMARK(Undisturbed);
BENCHMARK(SampledEachMillisecond);

}  // namespace
