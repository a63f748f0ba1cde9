/*
 * Writes guest memory through one access path or address window and reads it back through another,
 * so that the paths check each other. Guest data is big-endian whatever the host is, which the
 * tests prove by looking at single bytes. Unmapped addresses throw AccessViolation, while the Try
 * variants return false. In the register window, 32-bit accesses go to the installed device
 * functions instead of memory. Where zero is expected without a write, the test relies on memory
 * that starts cleared.
 */
#include "guest_memory.h"

#include <algorithm>
#include <bit>
#include <string>

#include "console_memory.h"
#include "embedded_image.h"
#include "guest_access.h"
#include "memory/device_window.h"
#include "memory/system_registers.h"
#include "quantized_access.h"

namespace {

using GuestMemory = ConsoleMemory;

TEST_F(GuestMemory, EveryWindowOntoAMemoryShowsTheSameBytes) {
  struct Case {
    u32 written;
    u32 read;
  };
  constexpr Case kCases[] = {
      {0x00001234, 0x80001234}, {0x80001238, 0xC0001238}, {0xC17FFFFC, 0x017FFFFC},
      {0x10000010, 0x90000010}, {0x97FFFFF8, 0xD7FFFFF8}, {0xD0000020, 0x10000020},
  };
  // Six increments change just the low byte, so the first byte in guest order stays 0x11
  // throughout; stored little-endian, the first case would show 0x45 there.
  u32 value = 0x11223344;
  for (const Case& c : kCases) {
    Memory::Write32(c.written, ++value);
    EXPECT_EQ(Memory::Read32(c.read), value) << std::hex << c.written;
    EXPECT_EQ(Guest::Load<u32>(c.read), value) << std::hex << c.written;
    EXPECT_EQ(*Memory::GetPointer(c.read), 0x11) << std::hex << c.written;
  }
  // The extra memory right above the first one is no mirror of it.
  Memory::Write32(0x81800000, 7);
  EXPECT_EQ(Memory::Read32(0x80000000), 0u);
}

TEST_F(GuestMemory, KnowsWhichRangesAreContiguousMemory) {
  struct Case {
    u32 address;
    u64 length;
    bool mapped;
  };
  // A range must lie in one host block: 4 bytes from 0x817FFFFE end at 0x81800001, in the extra
  // memory, and are refused although both sides are mapped. 4 bytes from 0xFFFFFFFF pass the end
  // of the address space, and a length of ~0 makes even a 64-bit sum of address and length wrap,
  // here to 0x7FFFFFFF.
  constexpr Case kCases[] = {
      {0x80000000, 0x1800000, true}, {0x80000000, 0x1800001, false},  // two memories, two stores
      {0x817FFFFF, 1, true},         {0x817FFFFE, 4, false},         {0x81A00000, 4, false},
      {0x81900000, 0x100000, true},  {0x90000000, 0x8000000, true},  {0x97FFFFFC, 8, false},
      {0xE0100FFC, 4, true},         {0xE0100FFD, 4, false},         {0xCC003000, 4, false},
      {0xFFFFFFFF, 4, false},        {0x80000000, ~u64{0}, false},   {0x800FFFFC, 8, true},
  };
  for (const Case& c : kCases) {
    EXPECT_EQ(Memory::Contains(c.address, c.length), c.mapped) << std::hex << c.address;
  }
}

TEST_F(GuestMemory, ReportsAndThrowsWhereNothingIsMapped) {
  testing::internal::CaptureStderr();
  try {
    Memory::GetPointer(0x81A00000, 4);
    ADD_FAILURE() << "no exception";
  } catch (const Memory::AccessViolation& violation) {
    EXPECT_EQ(violation.address, 0x81A00000u);
    EXPECT_EQ(violation.length, 4u);
    EXPECT_STREQ(violation.what(),
                 "Memory access violation at 0x81A00000 (+0x4) :: no mapped region");
  }
  const std::string report = testing::internal::GetCapturedStderr();
  EXPECT_NE(report.find("[memory] AccessViolation ctx=(null) addr=0x81a00000 len=4 "
                        "reason=no mapped region\n"),
            std::string::npos);
  EXPECT_NE(report.find("[memory]   #0 absolute=0x"), std::string::npos);

  testing::internal::CaptureStderr();
  EXPECT_FALSE(Memory::TryWrite32(0x70000000, 1));
  EXPECT_TRUE(Memory::TryWrite32(0x80000000, 1));
  testing::internal::GetCapturedStderr();
}

// Each boundary takes another way through the tables; all must store the same bytes.
TEST_F(GuestMemory, WritesAcrossEveryKindOfBoundary) {
  constexpr u32 kAddresses[] = {
      0x80000100,  // plain
      0x800FFFFC,  // into the next MiB
      0x816FFFFD,  // into the last MiB, which has no direct way
      0x817FFFF8,  // the last bytes
      0x81900000,  // a MiB without a following one
      0xE00FFFFB,  // into the partly mapped end of the locked cache
      0xE0100FF8,
  };
  constexpr u64 kValue = 0x0102030405060708;
  for (const u32 address : kAddresses) {
    Memory::Write64(address, kValue);
    EXPECT_EQ(Memory::Read64(address), kValue) << std::hex << address;
    for (u32 i = 0; i < 8; ++i) EXPECT_EQ(Memory::Read8(address + i), i + 1) << std::hex << address;
    // Replaces bytes 3 and 4, which leaves 01 02 03 AB CD 06 07 08; the word at offset 2 is then
    // 03 AB CD 06. At 0x800FFFFC this write itself has one byte on each side of the MiB boundary.
    Memory::Write16(address + 3, 0xABCD);
    EXPECT_EQ(Memory::Read32(address + 2), 0x03ABCD06u) << std::hex << address;
    MemoryInline::WriteResolvedFallbackFloat64(address, -2.0);
    EXPECT_EQ(MemoryInline::ReadResolvedFallbackFloat64(address), -2.0) << std::hex << address;
  }
}

TEST_F(GuestMemory, StoresSinglesWithoutRounding) {
  struct Case {
    u64 value;
    u32 stored;
  };
  // One unit of a single at 1.0 is 0x20000000 in the fraction of the double. 0x30000000 is
  // therefore 1.5 units and gives 0x3F800001, where rounding to even would give 0x3F800002. Below
  // exponent 897 the single is denormal, and the fraction moves right together with its hidden
  // bit: exponent 896 is 2^-127, or 0x00400000 units of 2^-149, and exponent 874 is one such unit.
  constexpr Case kCases[] = {
      {std::bit_cast<u64>(1.0), 0x3F800000}, {std::bit_cast<u64>(-0.0), 0x80000000},
      {0x3FF0000030000000, 0x3F800001},  // 1.5 units: cut off, not rounded
      {0x3800000000000000, 0x00400000},  // exponent 896: the largest denormals
      {0x3700000000000000, 0x00000040},  // exponent 880
      {0xB6A0000000000000, 0x80000001},  // exponent 874: the smallest
      {0x7FF4000000000001, 0x7FA00000},  // a NaN keeps its payload
      {0x7FF0000000000000, 0x7F800000},
  };
  for (const Case& c : kCases) {
    Memory::WriteFloat32(0x80000000, std::bit_cast<f64>(c.value));
    EXPECT_EQ(Memory::Read32(0x80000000), c.stored) << std::hex << c.value;
    Guest::StoreFloat32(0x80000004, std::bit_cast<f64>(c.value));
    EXPECT_EQ(Memory::Read32(0x80000004), c.stored) << std::hex << c.value;
  }
}

TEST_F(GuestMemory, MovesRegisterGroupsInOrderOnBothPaths) {
  u32 registers[4] = {1, 2, 3, 4};
  u32 loaded[4] = {};
  Guest::StoreWords(0x80000010, registers, 4);
  Guest::LoadWords(0xC0000010, loaded, 4);
  EXPECT_TRUE(std::equal(registers, registers + 4, loaded));

  // Ends beyond the address space, whose last byte has no memory: the first word already throws.
  testing::internal::CaptureStderr();
  EXPECT_THROW(Guest::StoreWords(0xFFFFFFF8, registers, 4), Memory::AccessViolation);
  testing::internal::GetCapturedStderr();

  // A group that wraps or touches a register must go element by element.
  struct Case {
    u32 first;
    u32 distance;
    bool plain;
  };
  // The distance leads to the last byte that counts, not past it. 0xFFFFFF48 + 0xB7 is 0xFFFFFFFF
  // and fits; one more wraps to 0. 0xCBFFFFFC + 3 stops right below the registers, + 4 reaches
  // 0xCC000000, and 0xCDFFFFFF is the last address of the window.
  constexpr Case kCases[] = {
      {0x80000000, 0xB7, true}, {0xFFFFFF48, 0xB7, true}, {0xFFFFFF49, 0xB7, false},
      {0xCBFFFFFC, 3, true},    {0xCBFFFFFC, 4, false},   {0xCDFFFFFF, 1, false},
      {0xCE000000, 0x17, true},
  };
  for (const Case& c : kCases) {
    EXPECT_EQ(Guest::IsPlainGroup(c.first, c.distance), c.plain) << std::hex << c.first;
  }
}

TEST_F(GuestMemory, SendsAccessesInTheRegisterWindowToTheRegisters) {
  constexpr u32 kSamplingControl = 0xCD006430;  // keeps what is written
  Memory::InstallDevices({.read32 = ReadKelvaneSystem32, .write32 = WriteKelvaneSystem32});
  Guest::Store<u32>(kSamplingControl, 0x1234);
  EXPECT_EQ(Guest::Load<u32>(kSamplingControl), 0x1234u);
  EXPECT_EQ(Memory::Read32(kSamplingControl), 0x1234u);
  // Only 32-bit functions are installed, so a 64-bit store has nowhere to go and throws. The
  // paired store starts one word below the register; the last check shows that neither attempt
  // changed it.
  EXPECT_THROW(Guest::StoreFloat64(kSamplingControl, 1), Memory::AccessViolation);
  EXPECT_THROW((Guest::PsqStore<0, 0>(0, kSamplingControl - 4, 0)), Memory::AccessViolation);
  EXPECT_EQ(Guest::Load<u32>(kSamplingControl), 0x1234u);
}

TEST_F(GuestMemory, EmbeddedSectionsAreCopiedOnce) {
  constexpr u32 kBuffer = 0x80100000;
  const u8 bytes[4] = {1, 2, 3, 4};
  // The second section lies at an unmapped address: it is left out without a line in the log, and
  // does not keep the first from loading.
  const EmbeddedSection sections[] = {{"_init", kBuffer, bytes, 4}, {"lost", 0x70000000, bytes, 4}};
  EXPECT_FALSE(EmbeddedSectionsLoaded());
  testing::internal::CaptureStdout();
  LoadEmbeddedSections(sections, 2);
  // Marks the loaded bytes: a second copy would bring back 0x01020304.
  Memory::Write32(kBuffer, 0x55);
  LoadEmbeddedSections(sections, 2);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "[runtime] Initializing embedded data sections...\n"
            "[runtime]   Loaded _init (4 bytes) @ 0x80100000\n");
  EXPECT_EQ(Memory::Read32(kBuffer), 0x55u);
  EXPECT_TRUE(EmbeddedSectionsLoaded());
}

TEST_F(GuestMemory, LosesEveryLookupAtAConsoleReset) {
  // Reset takes away the regions themselves, not just their contents as a repeated Init does.
  Memory::Reset();
  for (const u32 address : {0x00000000u, 0x80000000u, 0x90000000u, 0xE0000000u}) {
    EXPECT_FALSE(Memory::Contains(address, 1)) << std::hex << address;
  }
  EXPECT_TRUE(Memory::DescribeRegions().empty());
}

}  // namespace
