// Decoding the command stream, without a GPU behind it. Bytes per second of stream.
#include <benchmark/benchmark.h>

#include "ochre/state/gx_state.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/stream_control.h"
#include "tests/ochre/stream/fake_renderer.h"
#include "tests/ochre/support/command_bytes.h"

namespace test {
namespace {

// Position, colour and one texture coordinate: 24 bytes.
CommandBytes Layout() {
  return CommandBytes()
      .Cp(0x50, 1 << 9 | 1 << 13)
      .Cp(0x60, 1)
      .Cp(0x70, 1 | GX_F32 << 1 | 1 << 13 | GX_RGBA8 << 14 | 1 << 21 | GX_F32 << 22);
}

void AddDraw(CommandBytes& bytes, u16 vertices) {
  bytes.Draw(GX_TRIANGLES, GX_VTXFMT0, vertices);
  // Twelve bytes of position, four of colour and eight of texture coordinate make the 24 that
  // Layout() promises. The two must change together, since the decoder finds the next command only
  // by counting vertices times that size.
  for (u32 i = 0; i < vertices; ++i) bytes.F32(1).F32(2).F32(3).U32(0xFFFFFFFF).F32(0).F32(1);
}

enum Scene : s64 {
  Objects,  // each with its matrix, colour and combiner setting
  Batches,  // draws without a change between them
  Registers,
};

// The layout goes in once at the front, and 2000 steps follow that all rely on it.
CommandBytes MakeScene(s64 scene) {
  CommandBytes bytes = Layout();
  for (u32 i = 0; i < 2000; ++i) {
    if (scene == Objects) {
      // A new x in each step makes each position matrix differ from the one before.
      const f32 x = f32(i);
      bytes.XfFloats(0, {1, 0, 0, x, 0, 1, 0, x, 0, 0, 1, x});
      bytes.XfFloats(0x400, {1, 0, 0, 0, 1, 0, 0, 0, 1});
      bytes.Bp(0xE0, i & 0xFF).Bp(0xE1, i & 0xFF).Bp(0x41, 0x18 | (i & 1)).Cp(0x30, 0);
    }
    if (scene == Registers) {
      // One step is 32 register writes, 0xC0 to 0xDF, all with the same value i, and no draw.
      for (u8 address = 0xC0; address < 0xE0; ++address) bytes.Bp(address, i);
    } else {
      AddDraw(bytes, 36);
    }
  }
  return bytes;
}

void DecodeScene(benchmark::State& state) {
  ResetRenderer();
  g_renderer.keepsDraws = state.range(0) == Batches;
  const CommandBytes scene = MakeScene(state.range(0));
  const std::span<const u8> bytes = scene;
  for (auto _ : state) {
    // Emptied before each pass, so that the records of one pass don't pile up on those of the
    // last, however many iterations the library asks for.
    g_renderer.draws.clear();
    g_renderer.vertices.clear();
    g_renderer.indices.clear();
    g_renderer.viewports.clear();
    ochre::gx::fifo::process_all(bytes.data(), u32(bytes.size()), true);
  }
  state.SetBytesProcessed(s64(state.iterations() * bytes.size()));
  // An item is one step of MakeScene, so this 2000 has to follow its loop bound.
  state.SetItemsProcessed(s64(state.iterations()) * 2000);
}
BENCHMARK(DecodeScene)->ArgName("scene")->Arg(Objects)->Arg(Batches)->Arg(Registers);

}  // namespace
}  // namespace test
