// Time that a frame of 2,000 draws takes to find them in the frame before, by how alike they are.
// The aim is less than 1 ms.
#include <benchmark/benchmark.h>

#include "ochre/interpolation/draw_matching.h"

namespace {

using namespace ochre::gx;

constexpr u32 kDraws = 2000;

struct Scene {
  u32 objects;  // different ones; the draws are spread over them evenly
  f32 spacing;  // between neighbours, in the game's units
};

void Fill(FrameTransforms& frame, const FrameTransforms& previous, const Scene& scene, f32 step) {
  frame.Clear();
  for (u32 i = 0; i < kDraws; ++i) {
    FrameTransformEntry& entry = frame.entries.emplace_back();
    entry.position = {{{1, 0, 0, static_cast<f32>(i % 13) * scene.spacing + step},
                       {0, 1, 0, static_cast<f32>(i / 13 % 13) * scene.spacing},
                       {0, 0, 1, static_cast<f32>(i / 169) * scene.spacing}}};
    const u64 object = (i % scene.objects + 1) * 0x9E3779B97F4A7C15;
    frame.exact.Add(object, previous.exact);
    frame.stable.Add(object ^ 1, previous.stable);
  }
}

void Match(benchmark::State& state, const Scene& scene) {
  static FrameTransforms previous, current;
  Fill(previous, {}, scene, 0);
  Fill(current, previous, scene, 3);
  size_t found = 0;
  for (auto _ : state) {
    const std::vector<u32>& partners = match_draws(current, previous);
    found = 0;
    for (u32 i = 0; i < kDraws; ++i) found += partners[i] == i;
  }
  state.counters["found"] = static_cast<double>(found);
}
BENCHMARK_CAPTURE(Match, EachDifferent, Scene{2000, 100})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Match, TenOfEach, Scene{200, 100})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Match, AllAlikeFarApart, Scene{1, 2000})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Match, AllAlikeInOnePlace, Scene{1, 10})->Unit(benchmark::kMillisecond);

}  // namespace
