/*
 * Stores through the flat access path and looks at the bytes through its own loads and through
 * Memory, so that both must reach the same memory. Accesses that must fail end the process with a
 * report; they run as death tests, where a child dies and the parent matches its stderr against a
 * pattern. Guest code is registered inside such a child too, which leaves the pages of the parent
 * writable for other tests.
 */
#include "memory/flat_address_space.h"

#include <string>

#include "console_memory.h"
#include "guest_access.h"
#include "memory/executable_ranges.h"

namespace {

using FlatAddressSpace = ConsoleMemory;
using FlatAddressSpaceDeathTest = ConsoleMemory;

TEST_F(FlatAddressSpace, ShowsTheConsolesMirrors) {
  Guest::StorePlain<u32>(0x80001234, 0xDEADBEEF);
  EXPECT_EQ(Guest::LoadPlain<u32>(0x00001234), 0xDEADBEEF);
  EXPECT_EQ(*Memory::GetPointer(0xC0001234), 0xDE);
  EXPECT_EQ(GuestFlat::HostPointer(0x00001234), Memory::GetPointer(0xC0001234));
  EXPECT_EQ(GuestFlat::HostPointer(0x70000000), nullptr);
}

TEST_F(FlatAddressSpace, IsMappedOnceAndClearedAgain) {
  Memory::Write32(0x80000000, 1);
  Memory::Write32(0x90000000, 1);
  Memory::Init(Memory::Config::WiiDefaults());
  EXPECT_EQ(Guest::LoadPlain<u32>(0x80000000), 0u);
  EXPECT_EQ(Memory::Read32(0x90000000), 0u);

  Memory::Config other = Memory::Config::WiiDefaults();
  // The Init above has settled the layout: the same one again only clears the bytes, while a last
  // region of another size throws.
  other.regions.back().size = 0x1000;
  EXPECT_THROW(Memory::Init(other), std::runtime_error);
}

TEST_F(FlatAddressSpaceDeathTest, EndsTheRunAtForbiddenAccesses) {
  struct Case {
    u32 address;
    bool isWrite;
    const char* report;
  };
  constexpr Case kCases[] = {
      {0x70000000, false, "FATAL unmapped guest address\n.*0x70000000\n.*read"},
      {0x81A00000, true, "FATAL unmapped guest address\n.*0x81A00000\n.*write"},
      {0xCC003000, false, "FATAL MMIO read blocked .non-GPU."},
      {0xCC003000, true, "FATAL MMIO write blocked .non-GPU."},
      {0xCC008000, true, "FATAL GPU FIFO write reached the flat memory path"},
      {0xCC008000, false, "FATAL GPU FIFO read blocked"},
  };
  for (const Case& c : kCases) {
    const auto touch = [&] {
      if (c.isWrite) {
        Guest::StorePlain<u32>(c.address, 1);
      } else {
        // volatile keeps the load alive: its value is not used, and a load that is dropped could
        // not end the child.
        volatile u32 value = Guest::LoadPlain<u32>(c.address);
        (void)value;
      }
    };
    EXPECT_DEATH(touch(), c.report) << std::hex << c.address;
  }
}

TEST_F(FlatAddressSpaceDeathTest, ProtectsOnlyPagesThatLieWhollyInGuestCode) {
  // In a child process: guest code stays registered for as long as a process lives.
  const auto writeAround = [](u32 last) {
    RecompMod::RegisterExecutableRange(0x80004100, 0x80006000, "code");
    Guest::StorePlain<u32>(0x80004FFC, 1);  // partly code: the page is open
    Guest::StorePlain<u32>(0x80006000, 2);
    Guest::StorePlain<u32>(last, 3);
    std::fprintf(stderr, "all stores landed\n");
    // EXPECT_DEATH needs the child to end even when the stores succeed; the line printed before
    // tells this end from a refused store.
    std::abort();
  };
  // Code fills 0x80004100 to 0x80005FFF. Of the two 4 KiB pages that it touches, only the one at
  // 0x80005000 is closed, and its mirror at 0xC0005000 with it.
  EXPECT_DEATH(writeAround(0x80005000), "address: 0x80005000\n(.|\n)*forbidden");
  EXPECT_DEATH(writeAround(0xC0005FFC), "address: 0xC0005FFC\n(.|\n)*uncached");
  EXPECT_DEATH(writeAround(0x80004000), "all stores landed");
}

}  // namespace
