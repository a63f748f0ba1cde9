// Guest memory access as translated code makes it, beside the same loop over a plain host array.
// Both byte-swap: that is the price of the console's data, not of our way to it.

#include <bit>
#include <vector>

#include "bench/side_by_side.h"
#include "cpu_context_scope.h"
#include "guest_access.h"
#include "guest_memory.h"
#include "quantized_access.h"

namespace {

constexpr u32 kBase = 0x80100000;
// Words in the data: it stays in the first-level cache. Read at run time, as a game's counts are;
// a constant lets the compiler turn the plain loop, and only that, into vector code.
volatile u32 g_wordCount = 4096;

struct GuestData {
  u32 base;
  template <typename T>
  T Load(u32 offset) const {
    return Guest::Load<T>(base + offset);
  }
  template <typename T>
  void Store(u32 offset, T value) const {
    Guest::Store<T>(base + offset, value);
  }
  template <typename Body>
  void Group(u32 offset, u32 size, Body body) const {
    Guest::AccessGroup(base + offset, size, body);
  }
};

struct HostCodeData {
  u32 base;
  template <typename T>
  T Load(u32 offset) const {
    return MemoryInline::Read<T>(base + offset);
  }
  template <typename T>
  void Store(u32 offset, T value) const {
    MemoryInline::Write<T>(base + offset, value);
  }
};

struct PlainData {
  u8* base;
  template <typename T>
  T Load(u32 offset) const {
    return LoadBigEndian<T>(base + offset);
  }
  template <typename T>
  void Store(u32 offset, T value) const {
    StoreBigEndian<T>(base + offset, value);
  }
  template <typename Body>
  void Group(u32 offset, u32, Body body) const {
    body(PlainData{base + offset});
  }
};

// ---- The loops. On their own, since a caller that knew the data could fold them away.

template <typename Data>
[[gnu::noipa]] void SumWords(Data data) {
  const u32 count = g_wordCount;
  u32 sum = 0;
  for (u32 i = 0; i < count; ++i) sum += data.template Load<u32>(i * 4);
  benchmark::DoNotOptimize(sum);
}

template <typename Data>
[[gnu::noipa]] void FillWords(Data data) {
  const u32 count = g_wordCount;
  for (u32 i = 0; i < count; ++i) data.template Store<u32>(i * 4, i);
}

// Several accesses off one register share a test.
template <typename Data>
[[gnu::noipa]] void UpdateRecords(Data data) {
  const u32 count = g_wordCount;
  for (u32 i = 0; i < count; i += 4) {
    data.Group(i * 4, 12, [](auto record) {
      const u32 flags = record.template Load<u32>(0);
      const u16 uses = record.template Load<u16>(4);
      record.template Store<u16>(4, static_cast<u16>(uses + (flags & 1)));
      record.template Store<u32>(8, flags ^ uses);
    });
  }
}

// `left` says what remains between the two, beside the numbers.
template <typename Data>
void Compare(benchmark::State& state, void (*ours)(Data), void (*yardstick)(PlainData),
             const char* left) {
  Memory::Init(Memory::Config::WiiDefaults());
  const u32 count = g_wordCount;
  std::vector<u8> plain(count * 4);
  MeasureSideBySide(
      state, [=] { ours({kBase}); }, [&] { yardstick({plain.data()}); }, static_cast<int>(count));
  state.SetLabel(left);
}

constexpr const char* kRegisterTest = "left: one comparison for hardware registers";

void LoadWord(benchmark::State& state) {
  Compare<GuestData>(state, SumWords, SumWords, kRegisterTest);
}
void StoreWord(benchmark::State& state) {
  Compare<GuestData>(state, FillWords, FillWords, kRegisterTest);
}
void LoadsAndStoresOfRecords(benchmark::State& state) {
  Compare<GuestData>(state, UpdateRecords, UpdateRecords, kRegisterTest);
}
void LoadWordByHostCode(benchmark::State& state) {
  Compare<HostCodeData>(state, SumWords, SumWords, "left: a table lookup");
}
void StoreWordByHostCode(benchmark::State& state) {
  Compare<HostCodeData>(state, FillWords, FillWords,
                        "left: a table lookup and the test for guest code in the next MiB");
}

// ---- Paired singles: scale each pair, in memory.

u64 ScalePair(u64 pair, __m128 factor) {
  return Quantized::FromLanes(_mm_mul_ps(Quantized::ToLanes(pair), factor));
}

[[gnu::noipa]] void ScaleGuestPairs(u32 gqr, f32 scale) {
  const u32 count = g_wordCount;
  const __m128 factor = _mm_set1_ps(scale);
  for (u32 i = 0; i < count; i += 2) {
    const u32 address = kBase + i * 4;
    Guest::PsqStore<0, 0>(gqr, address, ScalePair(Guest::PsqLoad<0, 0>(gqr, address), factor));
  }
}

[[gnu::noipa]] void ScaleFloats(f32* values, f32 factor) {
  const u32 count = g_wordCount;
  for (u32 i = 0; i < count; i += 2) {
    values[i] *= factor;
    values[i + 1] *= factor;
  }
}

void PsqLoadAndStore(benchmark::State& state) {
  Memory::Init(Memory::Config::WiiDefaults());
  CpuContext context{};
  context.fpscr = kFpscrNi;  // as the game runs
  const CpuContextScope scope(&context);
  const u32 count = g_wordCount;
  const u32 gqr = static_cast<u32>(state.range(0));
  for (u32 i = 0; i < count; ++i) Memory::Write32(kBase + i * 4, std::bit_cast<u32>(1.5f));
  std::vector<f32> plain(count, 1.5f);
  MeasureSideBySide(
      state, [=] { ScaleGuestPairs(gqr, 1.0f); }, [&] { ScaleFloats(plain.data(), 1.0f); },
      static_cast<int>(count / 2));
  // The conversion of integers takes no longer than that of singles when the format is a constant.
  state.SetLabel((gqr & 7) == 0 ? "left: format tests, byte order, NaNs and denormals"
                                : "left: two calls, each with a switch by format");
}

}  // namespace

BENCHMARK(LoadWord)->UseManualTime();
BENCHMARK(StoreWord)->UseManualTime();
BENCHMARK(LoadsAndStoresOfRecords)->UseManualTime();
BENCHMARK(LoadWordByHostCode)->UseManualTime();
BENCHMARK(StoreWordByHostCode)->UseManualTime();
// Plain singles, signed halfwords, unsigned bytes with a scale.
BENCHMARK(PsqLoadAndStore)->Arg(0)->Arg(0x00070007)->Arg(0x3D043D04)->UseManualTime();
