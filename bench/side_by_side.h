// Times our way of doing something beside its yardstick, in turns, so that whatever else the
// machine does disturbs both alike. A round is one call of each; the shortest rounds count, since
// disturbance only ever adds time.
//
//   void Load(benchmark::State& state) { MeasureSideBySide(state, ours, yardstick, 4096); }
//   BENCHMARK(Load)->UseManualTime();
//
// Prints ours_ns and yardstick_ns for one of the `operations` of a call, and times =
// ours/yardstick.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

template <typename Ours, typename Yardstick>
void MeasureSideBySide(benchmark::State& state, Ours ours, Yardstick yardstick, int operations) {
  using Clock = std::chrono::steady_clock;
  const auto time = [](auto& work) {
    const Clock::time_point start = Clock::now();
    work();
    return std::chrono::duration<double>(Clock::now() - start).count();
  };
  double best = 1e9;
  double bestYardstick = 1e9;
  for (auto _ : state) {
    const double seconds = time(ours);
    best = std::min(best, seconds);
    bestYardstick = std::min(bestYardstick, time(yardstick));
    state.SetIterationTime(seconds);
  }
  state.counters["ours_ns"] = best * 1e9 / operations;
  state.counters["yardstick_ns"] = bestYardstick * 1e9 / operations;
  state.counters["times"] = best / bestYardstick;
}
