// What a guest call costs: through a computed guest address, through a stub that preserves
// floating-point registers, and as a plain call through a function pointer.
//
// A remembered call takes about 1.4 ns more than the plain one (2.9 against 1.5 at 2.6 GHz). What
// is left: finding the memo slot, the test for the current context, and noting the executing
// function for fault reports, which must be put back afterwards.
#include <benchmark/benchmark.h>

#include "guest_dispatch.h"

namespace {

constexpr u32 kCallee = 0x80004000;
constexpr u32 kPreservedCallee = 0x80004004;

// As small as guest functions get, so that the call itself shows.
[[gnu::noinline]] void Callee(CpuContext* context) { context->gpr[3] += 1; }
[[gnu::noinline]] void PreservedCallee(CpuContext* context) { context->gpr[3] += 2; }

constexpr BulkTranslatedFunctionRecord kFunctions[] = {
    {kCallee, "callee", Callee, kBaseTranslated, 1, 0, 0, 0, 0},
    {kPreservedCallee, "preserved", PreservedCallee, kBaseTranslated, 0, 0xC0000000, 0, 0, 0}};
constexpr RawDispatchRecord kEntries[] = {{kCallee, Callee, 0, 0},
                                          {kPreservedCallee, PreservedCallee, 0xC0000000, 0}};
constexpr StaticIndirectDispatchPage kPages[] = {{0, 2}};
struct Segments {
  StaticIndirectDispatchSegment all[256]{};
  constexpr Segments() { all[0x80] = {kPages, 4, 1}; }
};
constexpr Segments kSegments;
constexpr StaticIndirectDispatchTable kTable = {"base", kSegments.all, kEntries, 2};

const bool s_ready = [] {
  RegisterBulkTranslatedFunctions(kFunctions, 2);
  RegisterStaticIndirectDispatchTable(&kTable);
  TranslatedFunctionRegistry::Finalize();
  return true;
}();

template <typename Call>
void Measure(benchmark::State& state, Call call) {
  CpuContext context{};
  const CpuContextScope scope(&context);
  for (auto _ : state) {
    call(&context);
    benchmark::ClobberMemory();
  }
  benchmark::DoNotOptimize(context.gpr[3]);
}

void PlainIndirectCall(benchmark::State& state) {
  TranslatedFunction callee = Callee;
  Measure(state, [&](CpuContext* context) {
    benchmark::DoNotOptimize(callee);
    callee(context);
  });
}

void RememberedGuestCall(benchmark::State& state) {
  u32 address = kCallee;
  Measure(state, [&](CpuContext* context) {
    benchmark::DoNotOptimize(address);
    InvokeIndirectCpu(address, context);
  });
}

void RememberedGuestCallPreservingTwoFloats(benchmark::State& state) {
  u32 address = kPreservedCallee;
  Measure(state, [&](CpuContext* context) {
    benchmark::DoNotOptimize(address);
    InvokeIndirectCpu(address, context);
  });
}

}  // namespace

template <>
struct KnownTranslatedCpuTarget<kPreservedCallee> {
  static constexpr TranslatedFunction kFunction = PreservedCallee;
  static constexpr u32 kFprSaveMask = 0xC0000000;
};

namespace {

void DispatchStubPreservingTwoFloats(benchmark::State& state) {
  Measure(state, DispatchKnownTranslatedCpuTargetStatic<kPreservedCallee>);
}

BENCHMARK(PlainIndirectCall);
BENCHMARK(RememberedGuestCall);
BENCHMARK(DispatchStubPreservingTwoFloats);
BENCHMARK(RememberedGuestCallPreservingTwoFloats);

}  // namespace
