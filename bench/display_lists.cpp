// Vertices with indices on their way from the game's display lists to recorded draws, beside a
// plain copy of the bytes that the renderer receives. Cold: the game has just rewritten its arrays.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

#include "bridge/gx_gpu_thread.h"
#include "bridge/vertex_cache.h"
#include "tests/bridge/guest_bytes.h"

namespace {

using namespace small_console;
using test::CommandBytes;

constexpr u32 kList = 0x80200000, kPositions = 0x80600000, kColors = 0x80700000;
constexpr u32 kElements = 4096, kElementBytes = 12;
// Three position floats and a 4-byte colour, once the indices are resolved.
constexpr u32 kExpandedVertex = 16;

template <typename Work>
f64 TimeOf(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

// Fills both arrays with kElements entries, so that every index Model makes has data behind it.
void PutArrays() {
  CommandBytes positions, colors;
  for (u32 i = 0; i < kElements; ++i) {
    positions.F32(static_cast<f32>(i % 640)).F32(static_cast<f32>(i % 528)).F32(0.5);
    colors.U32(i * 99991);
  }
  Put(kPositions, positions);
  Put(kColors, colors);
}

// A model in parts: strips whose positions and colours lie behind 16-bit indices.
CommandBytes Model(u32 draws, u16 vertices) {
  CommandBytes list;
  for (u32 draw = 0; draw < draws; ++draw) {
    list.Draw(GX_TRIANGLESTRIP, GX_VTXFMT0, vertices);
    for (u32 i = 0; i < vertices; ++i) {
      // Strips start 97 elements apart and wrap inside the arrays: vertex 22 of draw 42 is 4096 %
      // 4096 = 0. Strips of 6000 vertices run past the end and reuse elements.
      const u16 element = static_cast<u16>((draw * 97 + i) % kElements);
      list.U16(element).U16(element);
    }
  }
  return list;
}

// Times the same display list again and again, with the vertex cache either kept or made stale
// before each round.
void Vertices(benchmark::State& state, bool cached) {
  Start({.overlap = true, .validate = false});
  Reset();
  PutArrays();
  const u32 draws = static_cast<u32>(state.range(0));
  const u16 vertices = static_cast<u16>(state.range(1));
  const CommandBytes model = Model(draws, vertices);
  Put(kList, model);
  CommandBytes commands;
  // Must follow FlatState, as it replaces the direct position and colour formats with 16-bit
  // indices.
  commands.FlatState().Cp(0x50, GX_INDEX16 << 9 | GX_INDEX16 << 13);
  // Array registers take physical addresses, so the mask turns 0x80600000 into 0x00600000.
  commands.Cp(0xA0, kPositions & 0x1FFFFFFF)
      .Cp(0xB0, kElementBytes)
      .Cp(0xA2, kColors & 0x1FFFFFFF)
      .Cp(0xB2, 4);
  CallList(commands, kList, model.size());

  const u64 total = u64{draws} * vertices;
  // Both vectors are written here, so the timed copy does not pay for first touching their pages.
  std::vector<u8> source(total * kExpandedVertex, 1), target(source.size());
  const auto copy = [&] {
    std::memcpy(target.data(), source.data(), source.size());
    benchmark::DoNotOptimize(target.data());
  };
  const auto draw = [&] {
    Store(commands);
    GxGpuThread::Sync();
  };
  // An untimed round fills the cache first; the hit count is read after it and so leaves it out.
  draw();
  EndFrame();
  const u64 hits = KelvaneDlVertexCache::Cache::Instance().hits;
  f64 best = 1e9, bestCopy = 1e9;
  for (auto _ : state) {
    // Reports the 49152 bytes of positions as rewritten, outside the timed part. The colours are
    // not reported.
    if (!cached) KelvaneNotifyGuestDcRange(kPositions, kElements * kElementBytes);
    const f64 seconds = TimeOf(draw);
    best = std::min(best, seconds);
    bestCopy = std::min(bestCopy, TimeOf(copy));
    state.SetIterationTime(seconds);
    EndFrame();
  }
  // Checks that the intended path ran: one hit per draw and round when cached, 400 * 200 = 80000
  // for the first shape, and none when cold.
  const u64 expected = cached ? u64{draws} * state.iterations() : 0;
  if (KelvaneDlVertexCache::Cache::Instance().hits - hits != expected) state.SkipWithError("cache");
  state.counters["Mvertices_per_s"] = static_cast<f64>(total) * 1e-6 / best;
  state.counters["memcpy_Mvertices_per_s"] = static_cast<f64>(total) * 1e-6 / bestCopy;
}
// Many short strips, 40,000 vertices in all, against a few long ones with 120,000.
BENCHMARK_CAPTURE(Vertices, Cold, false)
    ->Args({400, 100})
    ->Args({20, 6000})
    ->UseManualTime()
    ->Iterations(200);
BENCHMARK_CAPTURE(Vertices, Cached, true)
    ->Args({400, 100})
    ->Args({20, 6000})
    ->UseManualTime()
    ->Iterations(200);

}  // namespace
