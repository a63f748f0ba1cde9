// Processor time of one frame of 2,000 draws, by stage: decoding the commands and recording the
// draws, sealing the frame, and encoding it on the frame worker. The aim is 4 ms for all of it.
//
// The argument is the rate of frame interpolation; with 120 every draw moves, and is encoded twice.
//
// Every draw has a matrix of its own, as the objects of a game have, so none of them merge.
#include <benchmark/benchmark.h>
#include <time.h>

#include <algorithm>

#include "ochre/pass/frame_worker.h"
#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

constexpr int kDraws = 2000;

test::CommandBytes Scene(bool perspective, int step) {
  test::CommandBytes commands;
  commands.FlatState().Bp(0x40, 1 | GX_LEQUAL << 1 | 1 << 4);
  if (perspective) commands.Xf(0x1026, {GX_PERSPECTIVE});
  for (int i = 0; i < kDraws; ++i) {
    commands.XfFloats(0, {1, 0, 0, static_cast<f32>(i * 37 % 640 + step), 0, 1, 0,
                          static_cast<f32>(i * 53 % 528), 0, 0, 1, 0});
    commands.Draw(GX_TRIANGLESTRIP, GX_VTXFMT0, 24);
    for (int v = 0; v < 24; ++v) {
      commands.FlatVertex(static_cast<f32>(v / 2), static_cast<f32>(v % 2 * 8), 0.5f,
                          0x80808080u + static_cast<u32>(i * v));
    }
  }
  return commands;
}

double Milliseconds(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

// The kernel's number for the processor-time clock of a thread.
clockid_t ClockOfThread(u32 id) { return static_cast<clockid_t>(~id << 3 | 6); }

void Frame(benchmark::State& state) {
  test::TestRenderer renderer({.overlap = true, .validate = false});
  const u32 rate = static_cast<u32>(state.range(0));
  ochre_set_frame_interpolation_fps(rate);
  const test::CommandBytes scenes[] = {Scene(rate != 0, 0), Scene(rate != 0, 1)};
  renderer.Render(scenes[0]);  // compiles the pipeline
  size_t frame = 0;
  const clockid_t worker = ClockOfThread(ochre::gfx::frame_worker_thread_id());
  double record = 1e9, seal = 1e9, encode = 1e9;
  for (auto _ : state) {
    renderer.BeginFrame();
    const double start = Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    const double workerStart = Milliseconds(worker);
    renderer.Decode(scenes[++frame % 2]);
    const double recorded = Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    renderer.EndFrame();
    const double sealed = Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    ochre::gfx::wait_worker_idle(false);
    const double encoded = Milliseconds(worker) - workerStart;
    record = std::min(record, recorded - start);
    seal = std::min(seal, sealed - recorded);
    encode = std::min(encode, encoded);
    state.SetIterationTime((sealed - start + encoded) / 1e3);
  }
  state.counters["record_ms"] = record;
  state.counters["seal_ms"] = seal;
  state.counters["encode_ms"] = encode;
  state.counters["draws"] = ochre_get_stats()->drawCount.load();
}
BENCHMARK(Frame)->Arg(0)->Arg(120)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(100);

}  // namespace
