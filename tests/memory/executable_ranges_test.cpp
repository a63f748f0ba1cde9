/*
 * Registers ranges of guest code and checks which stores are then stopped, from host code and from
 * the guest. A forbidden store ends the process with a report, and StoreInto aborts after one that
 * passes. Both ways are deaths, so the expected text on standard error tells them apart.
 */
#include "memory/executable_ranges.h"

#include <cstdio>
#include <cstdlib>

#include "console_memory.h"
#include "cpu_context_scope.h"
#include "guest_access.h"

namespace {

using ExecutableRangesDeathTest = ConsoleMemory;

// Registration lasts as long as a process, so every case runs in one of its own.
template <typename Store>
void StoreInto(u32 start, u32 end, const char* label, Store store) {
  RecompMod::RegisterExecutableRange(start, end, label);
  store();
  std::fprintf(stderr, "store allowed\n");
  std::abort();
}

TEST_F(ExecutableRangesDeathTest, StopsStoresByHostCodeOnEveryWay) {
  // The range's end is exclusive and one overlapping byte is enough. Four bytes at 0x80003FFE
  // reach two bytes into the code and are stopped, while eight at 0x80003FF8 end exactly at
  // 0x80004000 and pass. 0xC0004000 is the uncached view of the same memory.
  struct Case {
    u32 address;
    u32 size;
    const char* outcome;
  };
  constexpr Case kCases[] = {
      {0x80004FFE, 4, "range:   0x80004000-0x80005000 0x80004000-0x80005000\n"},
      {0x80003FFE, 4, "width:   4"},
      {0xC0004000, 1, "uncached"},
      {0x80004100, 8, "value:   0x0000000000000007"},
      {0x80005000, 4, "store allowed"},
      {0x80003FF8, 8, "store allowed"},
      {0x80200000, 4, "store allowed"},
  };
  for (const Case& c : kCases) {
    const auto store = [&] {
      if (c.size == 1) Memory::Write8(c.address, 7);
      if (c.size == 4) Memory::Write32(c.address, 7);
      if (c.size == 8) Memory::Write64(c.address, 7);
    };
    EXPECT_DEATH(StoreInto(0x80004000, 0x80005000, "", store), c.outcome) << std::hex << c.address;
  }
}

TEST_F(ExecutableRangesDeathTest, LetsTheGameRelocateItsFirstModule) {
  // The exception needs both the label "StaticR.rel text" and a caller that qualifies by its link
  // register: 0x8000A123 does, 0x8000A400 doesn't. The context must be current during the stores,
  // as that is where the caller is found. Both the guest's store and the host's have to pass.
  const auto storeFrom = [](u32 caller) {
    return [caller] {
      CpuContext context{};
      context.gpr[1] = 0x81700000;
      context.lr = caller;
      const CpuContextScope scope(&context);
      Guest::StorePlain<u32>(0x90001000, 1);
      Memory::Write32(0x90001000, 2);
    };
  };
  EXPECT_DEATH(StoreInto(0x90001000, 0x90002000, "StaticR.rel text", storeFrom(0x8000A123)),
               "store allowed");
  EXPECT_DEATH(StoreInto(0x90001000, 0x90002000, "StaticR.rel text", storeFrom(0x8000A400)),
               "caller lr: 0x8000A400");
  EXPECT_DEATH(StoreInto(0x90001000, 0x90002000, "text", storeFrom(0x8000A123)),
               "executable runtime writes are forbidden");
}

TEST_F(ExecutableRangesDeathTest, KeepsTheDirectWayForOpenPagesOfAMixedMiB) {
  const auto inspect = [](u32 start, u32 end) {
    StoreInto(start, end, "code", [=] {
      // The tables have one entry per MiB, so 0x80104000 belongs to slice 0x801. The open page is
      // probed at 0x80180000, in the middle of it. Code on one page leaves that address writable
      // through the page table, but code that fills the MiB leaves no table and closes it as well.
      const u32 slice = start >> 20;
      std::fprintf(stderr, "bias=%d sparse=%d ", MemoryInline::g_fullWritablePageBias[slice] != 0,
                   MemoryInline::g_sparseWritablePageTables[slice] != nullptr);
      std::fprintf(stderr, "open=%d closed=%d ",
                   MemoryInline::WritableHost<4>((start & ~0xFFFFFu) + 0x80000) != nullptr,
                   MemoryInline::WritableHost<4>(start) == nullptr);
    });
  };
  EXPECT_DEATH(inspect(0x80104000, 0x80105000), "bias=0 sparse=1 open=1 closed=1");
  EXPECT_DEATH(inspect(0x80100000, 0x80200000), "bias=0 sparse=0 open=0 closed=1");
}

// Runs in the test process itself, where no range is registered because the other cases register
// theirs in children. An objection would end the whole program, even for the second call's
// enormous size.
TEST_F(ExecutableRangesDeathTest, NeverObjectsWithoutRegisteredCode) {
  RecompMod::HandleExecutableWrite(0x80004000, 4, 0);
  RecompMod::CheckExecutableWrite(0, ~u64{0}, 0);
}

}  // namespace
