// What a call into a relocatable module costs beside one into the main executable: 32 ns against 3,
// of which half is the translated code asking for its own addresses.
#include <benchmark/benchmark.h>

#include <algorithm>

#include "embedded_image.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "sample/guest/module_loader.h"
#include "sample/tool/module_image.h"

namespace {

constexpr u32 kPlainFunction = 0x802FF9AC;  // r3 += 2
constexpr u32 kDraw = 0xC0, kColour = 0xE4;

CpuContext* StartGame() {
  static CpuContext* const context = [] {
    Memory::Init(Memory::Config::WiiDefaults());
    InitializeDataSections();
    TranslatedFunctionRegistry::Finalize();
    InitializePersistentCpuContext();
    CpuContext* const c = GetPersistentCpuContext();
    g_currentCpuContext = c;
    c->gpr[1] = 0x81700000;
    u32 place = Module::kNearPlace;
    for (const ModulePlan& plan : kModules) {
      const std::vector<u8> file = BuildModuleFile(plan);
      std::copy(file.begin(), file.end(), Memory::GetPointer(place, file.size()));
      c->gpr[3] = place;
      InvokeIndirectCpu(0x80012674, c);
      InvokeIndirectCpu(Memory::Read32(place + 0x24), c);
      place += 0x1000;
    }
    return c;
  }();
  return context;
}

void Call(benchmark::State& state, u32 address) {
  CpuContext* const context = StartGame();
  for (auto _ : state) InvokeIndirectCpu(address, context);
}

BENCHMARK_CAPTURE(Call, main_executable, kPlainFunction);
BENCHMARK_CAPTURE(Call, module_leaf, Module::kNearPlace + kColour);
BENCHMARK_CAPTURE(Call, module_nested, Module::kNearPlace + kDraw);

}  // namespace
