// What the overlay takes from the main thread in each frame: with all its windows closed, and with
// the settings open on their longest tab. The aims are nothing that can be told from a frame
// without an overlay, and 0.5 ms.
#include <benchmark/benchmark.h>
#include <time.h>

#include <algorithm>
#include <vector>

#include "config/user_config.h"
#include "ochre/pass/frame_worker.h"
#include "overlay/overlay_windows.h"
#include "overlay/settings_overlay.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

f64 Milliseconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<f64>(time.tv_sec) * 1e3 + static_cast<f64>(time.tv_nsec) / 1e6;
}

// The middle one of many frames, so that neither a lucky nor a disturbed one counts.
f64 FrameMilliseconds(test::TestRenderer& renderer, bool overlay) {
  constexpr int kFrames = 300;
  std::vector<f64> times;
  for (int frame = 0; frame < kFrames; ++frame) {
    settings_overlay::HandleEvents(ochre_update());
    ochre_begin_frame();
    const f64 start = Milliseconds();
    if (overlay) settings_overlay::Draw();
    renderer.EndFrame();
    times.push_back(Milliseconds() - start);
    ochre::gfx::wait_worker_idle(false);
  }
  std::nth_element(times.begin(), times.begin() + kFrames / 2, times.end());
  return times[kFrames / 2];
}

void Overlay(benchmark::State& state) {
  setenv("OXBARROW_KELVANE_OPTIONS_TAB", "1", 1);  // Controls
  test::TestRenderer renderer(
      {.overlap = true, .windowWidth = 1280, .windowHeight = 720, .validate = false});
  settings_overlay::ImGuiInit(&renderer.info().windowSize);
  settings_overlay::InitializeRuntimeSettings();
  f64 without = 0, hidden = 0, rate = 0, open = 0;
  for (auto _ : state) {
    open = FrameMilliseconds(renderer, true);
    settings_overlay::g_kelvaneOptionsOpen = false;
    rate = FrameMilliseconds(renderer, true);
    RuntimeConfigFile::Get().show_fps.Preview(false);
    hidden = FrameMilliseconds(renderer, true);
    without = FrameMilliseconds(renderer, false);
  }
  state.counters["without_ms"] = without;
  state.counters["hidden_ms"] = hidden;
  state.counters["frame_rate_ms"] = rate;
  state.counters["open_ms"] = open;
}
BENCHMARK(Overlay)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
