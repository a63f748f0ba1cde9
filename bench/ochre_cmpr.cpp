// New CMPR textures decoded by the processor, beside the GPU doing it: until their pixels are
// there, and how long the game's thread is busy with them ("thread_ms").
//
// Where the processor draws, its own decoder is meant to win; tex_cmpr_decode::enabled() says so.
#include <benchmark/benchmark.h>

#include <chrono>
#include <vector>

#include "gx/gx_enums.h"
#include "ochre/device/device.h"
#include "ochre/texture/cmpr_decode.h"
#include "ochre/texture/texture_factory.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

using namespace ochre;
using Clock = std::chrono::steady_clock;

constexpr u32 kTextures = 16;

void WaitForGpu() {
  const wgpu::Future done = webgpu::g_queue.OnSubmittedWorkDone(
      wgpu::CallbackMode::WaitAnyOnly, [](wgpu::QueueWorkDoneStatus, wgpu::StringView) {});
  webgpu::g_instance.WaitAny(done, ~u64{0});
}

void NewTextures(benchmark::State& state, bool gpu) {
  test::TestRenderer renderer({.validate = false});
  const u32 size = static_cast<u32>(state.range(0));
  const std::vector<u8> data(u64{size} * size / 2, 0x5A);
  std::chrono::duration<f64, std::milli> busy{0};
  for (auto _ : state) {
    std::vector<gfx::TexturePtr> textures;
    renderer.BeginFrame();
    const auto start = Clock::now();
    for (u32 i = 0; i < kTextures; ++i) {
      if (gpu) {
        textures.push_back(gfx::new_dynamic_texture_2d(size, size, 1, GX_TF_CMPR, "bench",
                                                       gfx::tex_cmpr_decode::kTargetUsage));
        gfx::tex_cmpr_decode::queue(textures.back(), data);
      } else {
        textures.push_back(
            gfx::new_static_texture_2d(size, size, 1, GX_TF_CMPR, data, false, "bench"));
      }
    }
    busy += Clock::now() - start;
    renderer.EndFrame();
    WaitForGpu();
  }
  state.counters["thread_ms"] = busy.count() / static_cast<f64>(state.iterations());
}
BENCHMARK_CAPTURE(NewTextures, Processor, false)
    ->Arg(64)
    ->Arg(256)
    ->Arg(1024)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(NewTextures, Gpu, true)
    ->Arg(64)
    ->Arg(256)
    ->Arg(1024)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
