// The game's graphics commands on their way from its stores to recorded draws, beside a plain copy
// of the same bytes. With OXBARROW_KELVANE_GPU_THREAD=1 the game's thread only stores them.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

#include "tests/bridge/small_console.h"

namespace {

using test::CommandBytes;

template <typename Work>
f64 TimeOf(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

// What one frame of the game holds: objects with a matrix, some registers and direct vertices.
CommandBytes Objects() {
  CommandBytes commands;
  commands.FlatState();
  for (u32 i = 0; i < 500; ++i) {
    const f32 x = static_cast<f32>(i);
    commands.XfFloats(0, {1, 0, 0, x, 0, 1, 0, x, 0, 0, 1, 0})
        .Bp(0xE0, i & 0xFF)
        .Bp(0xE1, i & 0xFF);
    commands.Draw(GX_TRIANGLES, GX_VTXFMT0, 36);
    for (u32 vertex = 0; vertex < 36; ++vertex)
      commands.FlatVertex(x, x * (vertex % 3), 0.5, vertex);
  }
  return commands;
}

enum Until : s64 {
  Stored,   // the game goes on
  Decoded,  // every draw is recorded
};

void Commands(benchmark::State& state) {
  small_console::Start({.overlap = true, .validate = false});
  small_console::Reset();
  small_console::LinkFifo();
  const CommandBytes commands = Objects();
  const std::span<const u8> bytes = commands;
  std::vector<u8> copy(bytes.size());
  const auto store = [&] {
    small_console::Store(commands);
    if (state.range(0) == Decoded) small_console::Finish();
  };
  const auto copyOnly = [&] {
    std::memcpy(copy.data(), bytes.data(), bytes.size());
    benchmark::DoNotOptimize(copy.data());
  };
  f64 best = 1e9, bestCopy = 1e9;
  for (auto _ : state) {
    const f64 seconds = TimeOf(store);
    best = std::min(best, seconds);
    bestCopy = std::min(bestCopy, TimeOf(copyOnly));
    state.SetIterationTime(seconds);
    // The next round starts with an empty queue and frame.
    small_console::Finish();
    small_console::EndFrame();
  }
  const f64 megabytes = static_cast<f64>(bytes.size()) * 1e-6;
  state.counters["MB_per_s"] = megabytes / best;
  state.counters["memcpy_MB_per_s"] = megabytes / bestCopy;
}
BENCHMARK(Commands)->Arg(Stored)->Arg(Decoded)->UseManualTime()->Iterations(200);

}  // namespace
