// Texture decoding beside a plain copy of the same output, per format, on one thread and on all.
// Both sides allocate their output, as the renderer does.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>
#include <vector>

#include "ochre/texture/texture_decode.h"
#include "ochre/texture/tile_layout.h"

namespace {

using namespace ochre::gfx;

// The fixed seed gives the same bytes in each run, so that results can be compared. The cast keeps
// the low eight bits of each number drawn.
std::vector<u8> RandomBytes(size_t size) {
  std::mt19937 random(1);
  std::vector<u8> bytes(size);
  for (u8& byte : bytes) byte = static_cast<u8>(random());
  return bytes;
}

void Decode(benchmark::State& state, u32 format) {
  const u32 size = static_cast<u32>(state.range(0));
  // The input is as long as one level of this format takes. The layout is dereferenced unchecked,
  // so a format without one can't be registered here.
  const std::vector<u8> data = RandomBytes(level_bytes(*tile_layout(format), size, size));
  size_t output = 0;
  for (auto _ : state) {
    const ConvertedTexture texture = convert_texture(format, size, size, 1, data);
    // Counted in decoded bytes, not encoded ones, so that the rate can be set beside that of Copy.
    output = texture.data.size();
    benchmark::DoNotOptimize(texture.data.data());
  }
  state.SetBytesProcessed(static_cast<s64>(state.iterations() * output));
}

// Copies size * size texels: 128 with four bytes each makes 65536 bytes. The output is allocated
// inside the loop, so its cost is part of the time.
void Copy(benchmark::State& state, u32 texelBytes) {
  const std::vector<u8> data =
      RandomBytes(static_cast<size_t>(state.range(0) * state.range(0)) * texelBytes);
  for (auto _ : state) {
    ByteBuffer output(data.size());
    std::memcpy(output.data(), data.data(), data.size());
    benchmark::DoNotOptimize(output.data());
  }
  state.SetBytesProcessed(static_cast<s64>(state.iterations() * data.size()));
}

// The mipmap check runs after every decoded chain.
void DecodeMips(benchmark::State& state) {
  // CMPR takes half a byte for a texel: 131072 bytes for the first level and under 175000 for all
  // eight, so one byte for each texel is more than enough.
  std::vector<u8> data = RandomBytes(512 * 512);
  for (auto _ : state)
    benchmark::DoNotOptimize(convert_texture(GX_TF_CMPR, 512, 512, 8, data).hasArbitraryMips);
}
BENCHMARK(DecodeMips);

// The initialiser runs before main, so these are registered by the time the library looks for
// benchmarks to run.
const bool s_registered = [] {
  constexpr struct {
    const char* name;
    u32 format;
  } kFormats[] = {{"I4", GX_TF_I4},       {"I8", GX_TF_I8},         {"IA4", GX_TF_IA4},
                  {"IA8", GX_TF_IA8},     {"RGB565", GX_TF_RGB565}, {"RGB5A3", GX_TF_RGB5A3},
                  {"RGBA8", GX_TF_RGBA8}, {"CMPR", GX_TF_CMPR},     {"C4", GX_TF_C4},
                  {"C8", GX_TF_C8},       {"C14X2", GX_TF_C14X2}};
  for (const u32 bytes : {4u, 2u}) {
    benchmark::RegisterBenchmark((std::string("Copy/") + std::to_string(bytes) + "_bytes").c_str(),
                                 Copy, bytes)
        ->Arg(128)
        ->Arg(1024);
  }
  for (const auto& format : kFormats) {
    // Wall-clock time sets the rate, since the processor time of the calling thread would leave
    // out what other threads decode.
    benchmark::RegisterBenchmark((std::string("Decode/") + format.name).c_str(), Decode,
                                 format.format)
        ->Arg(128)
        ->Arg(1024)
        ->UseRealTime();
  }
  return true;
}();

}  // namespace
