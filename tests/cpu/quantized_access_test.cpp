/*
 * Checks quantized loads and stores of float pairs, whose type and scale come from a GQR value.
 * LoadEveryWay and StoreEveryWay send one access through eight forms of the helpers, and a table
 * row gives the result that all of them must share, once for a pair and once for a single value.
 * Some forms read the GQR from the CPU context and others take it as an argument, so GqrScope
 * supplies a context with the same value.
 */
#include "quantized_access.h"

#include <bit>
#include <cmath>
#include <vector>

#include "cpu_context_scope.h"
#include "tests/memory/console_memory.h"

namespace {

using QuantizedAccess = ConsoleMemory;
using QuantizedAccessDeathTest = ConsoleMemory;

constexpr u32 kAddress = 0x80002000;

// The first value sits in the upper half, matching the big-endian order of the pair in guest
// memory.
constexpr u64 Pair(f32 ps0, f32 ps1) {
  return u64{std::bit_cast<u32>(ps0)} << 32 | std::bit_cast<u32>(ps1);
}

// A context whose GQR 0 holds the value, for the forms that read it there.
struct GqrScope {
  explicit GqrScope(u32 gqr) : context{}, scope(&context) {
    context.gpr[1] = 0x81700000;
    context.gqr[0] = gqr;
  }
  // Must stay declared before scope, which takes its address: members are built in this order and
  // destroyed in reverse.
  CpuContext context;
  CpuContextScope scope;
};

template <u32 kWidth>
std::vector<u64> LoadEveryWay(u32 gqr) {
  const GqrScope context(gqr);
  // Starts 8 bytes early so that the resolved forms have to add their offset of 8 to reach
  // kAddress. Where they get a null host pointer instead, the guest address has to lead to the
  // same data.
  u8* host = Memory::GetPointer(kAddress - 8);
  return {PPC_PsqL(kAddress, kWidth, 0),
          PPC_PsqLGeneric<kWidth, 0>(gqr, kAddress),
          PPC_PsqLStackGeneric<kWidth, 0>(gqr, kAddress),
          PPC_PsqLResolvedGeneric<kWidth, 0>(gqr, host, 8, kAddress),
          PPC_PsqLResolvedGeneric<kWidth, 0>(gqr, nullptr, 8, kAddress),
          PPC_PsqLResolvedStateFallback<kWidth>(gqr, nullptr, 8, kAddress),
          Guest::PsqLoad<kWidth, 0>(gqr, kAddress),
          Guest::PsqLoadStack<kWidth, 0>(gqr, kAddress)};
}

template <u32 kWidth>
std::vector<u64> StoreEveryWay(u32 gqr, u64 value) {
  const GqrScope context(gqr);
  u8* host = Memory::GetPointer(kAddress - 8);
  std::vector<u64> stored;
  const auto record = [&](auto store) {
    // A fresh fill before each form shows exactly which bytes it wrote and keeps an earlier store
    // from passing for this one.
    Memory::Write64(kAddress, 0x5555555555555555);
    store();
    stored.push_back(Memory::Read64(kAddress));
  };
  record([&] { PPC_PsqSt(kAddress, value, kWidth, 0); });
  record([&] { PPC_PsqStGeneric<kWidth, 0>(gqr, kAddress, value); });
  record([&] { PPC_PsqStStackGeneric<kWidth, 0>(gqr, kAddress, value); });
  record([&] { PPC_PsqStResolvedGeneric<kWidth, 0>(gqr, host, 8, kAddress, value); });
  record([&] { PPC_PsqStResolvedGeneric<kWidth, 0>(gqr, nullptr, 8, kAddress, value); });
  record([&] { PPC_PsqStResolvedStateFallback<kWidth>(gqr, nullptr, 8, kAddress, value); });
  record([&] { Guest::PsqStore<kWidth, 0>(gqr, kAddress, value); });
  record([&] { Guest::PsqStoreStack<kWidth, 0>(gqr, kAddress, value); });
  return stored;
}

TEST_F(QuantizedAccess, LoadsEveryTypeAndScale) {
  struct Case {
    u32 gqr;
    u64 memory;
    u64 pair;
    u64 single;
  };
  constexpr u64 kOne = Pair(0, 1);
  // Loads use the upper half of the GQR: the type in its low three bits, the scale in six bits
  // from bit 24. The scale is signed and divides by a power of two. With 2, the integers -2 and 3
  // become -0.5 and 0.75; 0x3E means -2 and turns them into -8 and 12. A load of one value sets
  // the second half to 1.
  const Case cases[] = {
      {0x00070000, 0xFFFE000300000000, Pair(-2, 3), Pair(-2, 1)},
      {0x02070000, 0xFFFE000300000000, Pair(-0.5, 0.75), Pair(-0.5, 1)},
      {0x3E070000, 0xFFFE000300000000, Pair(-8, 12), Pair(-8, 1)},
      {0x00050000, 0xFFFE000300000000, Pair(65534, 3), Pair(65534, 1)},
      {0x00040000, 0xFF02000000000000, Pair(255, 2), Pair(255, 1)},
      {0x3D043D04, 0xFF02000000000000, Pair(2040, 16), Pair(2040, 1)},
      {0x00060000, 0xFF7F000000000000, Pair(-1, 127), Pair(-1, 1)},
      {0x20070000, 0x0001800000000000, Pair(0x1p32f, -0x1p47f), Pair(0x1p32f, 1)},
      {0x1F070000, 0x0001800000000000, Pair(0x1p-31f, -0x1p-16f), Pair(0x1p-31f, 1)},
      // Plain singles ignore the scale. A pair quietens NaNs, one value doesn't; denormals stay.
      {0x1F000000, 0x3F80000040000000, Pair(1, 2), Pair(1, 1)},
      {0x00000000, 0x7F80000100000001, 0x7FC0000100000001, 0x7F80000100000000 | kOne},
  };
  for (const Case& c : cases) {
    Memory::Write64(kAddress, c.memory);
    int way = 0;
    for (const u64 pair : LoadEveryWay<0>(c.gqr)) {
      EXPECT_EQ(pair, c.pair) << std::hex << c.gqr << " way " << way++;
    }
    way = 0;
    for (const u64 single : LoadEveryWay<1>(c.gqr)) {
      EXPECT_EQ(single, c.single) << std::hex << c.gqr << " way " << way++;
    }
  }
}

TEST_F(QuantizedAccess, StoresEveryTypeAndScale) {
  struct Case {
    u32 gqr;
    u64 value;
    u64 pair;    // memory after a pair store; untouched bytes are 55
    u64 single;  // after a store of one value
  };
  const f32 nan = std::nanf("");
  // Stores use the lower half of the GQR and multiply by the power of two, then cut off the
  // fraction and stop at the limits of the type. With scale 2, 1.5 becomes 6 and -0.3 becomes
  // -1.2, stored as -1. An integer store writes NaN as 0. Plain single stores ignore the scale,
  // turn denormals into zeros of the same sign and quieten NaNs; 0x00800000, the smallest normal
  // number, passes unchanged.
  const Case cases[] = {
      {0x0004, Pair(300, -5), 0xFF00555555555555, 0xFF55555555555555},
      {0x0004, Pair(nan, 1.9f), 0x0001555555555555, 0x0055555555555555},
      {0x3D04, Pair(20, 2047), 0x02FF555555555555, 0x0255555555555555},
      {0x3D04, Pair(-1, INFINITY), 0x00FF555555555555, 0x0055555555555555},
      {0x0006, Pair(-200, 200), 0x807F555555555555, 0x8055555555555555},
      {0x0006, Pair(nan, -1.9f), 0x00FF555555555555, 0x0055555555555555},
      {0x0007, Pair(-40000, 40000), 0x80007FFF55555555, 0x8000555555555555},
      {0x0007, Pair(-1.9f, nan), 0xFFFF000055555555, 0xFFFF555555555555},
      {0x0207, Pair(1.5f, -0.3f), 0x0006FFFF55555555, 0x0006555555555555},
      {0x0005, Pair(65535.5f, -1), 0xFFFF000055555555, 0xFFFF555555555555},
      {0x1F05, Pair(1, 0x1p-31f), 0xFFFF000155555555, 0xFFFF555555555555},
      {0x1F00, Pair(1, 2), 0x3F80000040000000, 0x3F80000055555555},
      {0x0000, 0x0000000180000001, 0x0000000080000000, 0x0000000055555555},
      {0x0000, 0x807FFFFF7F800001, 0x800000007FC00001, 0x8000000055555555},
      {0x0000, 0x0080000000800000, 0x0080000000800000, 0x0080000055555555},
  };
  for (const Case& c : cases) {
    int way = 0;
    for (const u64 stored : StoreEveryWay<0>(c.gqr, c.value)) {
      EXPECT_EQ(stored, c.pair) << std::hex << c.gqr << " value " << c.value << " way " << way++;
    }
    way = 0;
    for (const u64 stored : StoreEveryWay<1>(c.gqr, c.value)) {
      EXPECT_EQ(stored, c.single) << std::hex << c.gqr << " value " << c.value << " way " << way++;
    }
  }
}

// The game's flush mode must not reach into conversions.
TEST_F(QuantizedAccess, DoesNotDependOnTheFloatingPointMode) {
  GqrScope context(0);
  context.context.fpscr = kFpscrNi;
  // Sets the host's mode to match the guest register, as it would be while a game runs with
  // flushing on.
  VrkApplyHostNiMode(kFpscrNi);
  Memory::Write64(kAddress, 0x0000000180000001);
  // Both halves are denormal and must arrive intact. The store below does turn its denormal into a
  // signed zero, but that is its rule in either mode.
  EXPECT_EQ((PPC_PsqLGeneric<0, 0>(0, kAddress)), 0x0000000180000001u);
  PPC_PsqStGeneric<0, 0>(0, kAddress, 0x7F80000180000001);
  EXPECT_EQ(Memory::Read64(kAddress), 0x7FC0000180000000u);
}

TEST_F(QuantizedAccessDeathTest, EndsAtReservedTypesAndWithoutAContext) {
  // The context is created inside the lambda, so the death can only come from the reserved type
  // and not from a lack of context. Type 1 is tried for loads and type 3 for stores.
  const auto loadReserved = [] {
    const GqrScope context(0x00010000);
    PPC_PsqLGeneric<0, 0>(0x00010000, kAddress);
  };
  const auto storeReserved = [] {
    const GqrScope context(0x00000003);
    PPC_PsqStGeneric<1, 0>(0x00000003, kAddress, 0);
  };
  EXPECT_DEATH(loadReserved(), "");
  EXPECT_DEATH(storeReserved(), "");
  // This form has no GQR argument and must look it up in a context, and none is in scope here.
  EXPECT_DEATH(PPC_PsqL(kAddress, 0, 0), "");
}

}  // namespace
