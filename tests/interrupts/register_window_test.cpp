// Registers as the game reaches them: by address, through the slow paths of guest memory.
#include <gtest/gtest.h>

#include <string>

#include "tests/interrupts/console_registers.h"
#include "tests/interrupts/device_doubles.h"

namespace {

class RegisterWindow : public ConsoleRegisters {
 protected:
  void SetUp() override {
    ConsoleRegisters::SetUp();
    g_devices = DeviceDoubles();
  }
};

struct Access {
  u32 address;
  int bits;  // 0: no access
  u32 value;
};

void Store(const Access& access) {
  if (access.bits == 16) Memory::Write16(access.address, static_cast<u16>(access.value));
  if (access.bits == 32) Memory::Write32(access.address, access.value);
}

// Any width but 16 is read as 32 bits, so a case must always give one of these two for its read.
u32 Load(const Access& access) {
  return access.bits == 16 ? Memory::Read16(access.address) : Memory::Read32(access.address);
}

TEST_F(RegisterWindow, StoresWhatEachBlockKeeps) {
  struct Case {
    const char* what;
    Access first, second;
    Access read;  // with the expected value
  };
  // The cases run in order on the same registers, and some build on others. The first mask case
  // leaves 5; the next stores 0x00010000, which sets bit 0 again, then 0x00010001, which both sets
  // and clears it, and 4 remains. Elsewhere low bits are dropped: 0x1234 becomes 0x1220 as a
  // multiple of 32, and a FIFO pointer of 0x1F becomes 0.
  constexpr Case kCases[] = {
      {"video line counters are not storage", {0xCC00206C, 16, 0x1234}, {}, {0xCC00206C, 16, 0}},
      {"video", {0xCC002000, 16, 0x0F06}, {}, {0xCC002000, 16, 0x0F06}},
      {"interrupt mask: high half sets", {0xCC003004, 32, 0x00050000}, {}, {0xCC003004, 32, 5}},
      {"interrupt mask: clearing wins",
       {0xCC003004, 32, 0x00010000},
       {0xCC003004, 32, 0x00010001},
       {0xCC003004, 32, 4}},
      {"pixel engine: bits 2 and 3 clear by 1",
       {0xCC00100A, 16, 0x0003},
       {0xCC00100A, 16, 0x000C},
       {0xCC00100A, 16, 0}},
      {"protected region: halves of a word",
       {0xCC004000, 32, 0x11112222},
       {0xCC004002, 16, 0x3333},
       {0xCC004000, 32, 0x11113333}},
      {"protected region: high half", {0xCC004004, 16, 0x4444}, {}, {0xCC004004, 32, 0x44440000}},
      {"last memory timer", {0xCC004058, 16, 7}, {}, {0xCC004058, 16, 7}},
      {"GPIO output: only the processor's pins",
       {0xCD0000C0, 32, 0xFFFFFFFF},
       {},
       {0xCD8000C0, 32, 0xC3A0}},
      {"GPIO input shows driven pins", {0xCD8000C4, 32, 0x0380}, {}, {0xCD8000C8, 32, 0x0380}},
      {"serial transfers are over at once", {0xCD006434, 32, 0x80000001}, {}, {0xCD006434, 32, 1}},
      {"external control word", {0xCD00680C, 32, 1}, {}, {0xCD00680C, 32, 0}},
      {"external data word", {0xCD006810, 32, 1}, {}, {0xCD006810, 32, 1}},
      {"wireless power", {0xCD8001D0, 32, 9}, {}, {0xCD8001D0, 32, 9}},
      {"FIFO pointers are multiples of 32",
       {0xCC00300C, 32, 0xFFFFFFFF},
       {0xCC00300C, 32, 0x1F},
       {0xCC00300C, 32, 0}},
      {"audio memory size", {0xCC005012, 16, 0xFFFF}, {}, {0xCC005012, 16, 0x7F}},
      {"audio DMA: whole blocks", {0xCC005032, 16, 0x1234}, {}, {0xCC005032, 16, 0x1220}},
  };
  for (const Case& c : kCases) {
    Store(c.first);
    Store(c.second);
    EXPECT_EQ(Load(c.read), c.read.value) << c.what;
  }
}

// Memory::Init clears the interrupt mask but leaves the video registers as they were. A test can't
// count on zeros there, then, and has to store what it wants to read.
TEST_F(RegisterWindow, PowerOnClearsSomeBlocksOnly) {
  Memory::Write32(0xCC003004, 0x00010000);
  Memory::Write16(0xCC002000, 0x0F06);
  Memory::Init(Memory::Config::WiiDefaults());
  EXPECT_EQ(Memory::Read32(0xCC003004), 0u);
  EXPECT_EQ(Memory::Read16(0xCC002000), 0x0F06);
}

// A register is refused not only for its address but also for the width, alignment or direction of
// the access. 0xCC003004 works with 32 bits and fails with 8 or 64, and 0xCD8000C8 can be read but
// not written.
TEST_F(RegisterWindow, RefusesWhatIsNotModelled) {
  struct Case {
    u32 address;
    int bits;
    bool write;
    const char* reason;  // how it begins
  };
  constexpr Case kCases[] = {
      {0xCC000000, 32, false, "MMIO read blocked (non-GPU); add HLE"},
      {0xCC000001, 16, false, "MMIO read blocked (non-GPU)"},
      {0xCC005000, 32, false, "MMIO read blocked (non-GPU)"},
      {0xCC005004, 16, true, "MMIO write blocked (non-GPU)"},
      {0xCC003000, 32, false, "MMIO read blocked (non-GPU)"},
      {0xCC003004, 8, false, "MMIO read blocked (non-GPU)"},
      {0xCC003004, 64, true, "MMIO write blocked (non-GPU)"},
      {0xCC003006, 32, true, "MMIO write blocked (non-GPU)"},
      {0xCD006024, 32, true, "MMIO write blocked (non-GPU)"},
      {0xCD8000C8, 32, true, "MMIO write blocked (non-GPU)"},
      {0xCC008000, 32, false, "GPU FIFO read blocked (the gather pipe is write-only)"},
  };
  for (const Case& c : kCases) {
    const u32 a = c.address;
    try {
      switch (c.bits) {
        // The cast to void gives both branches the same type, which the conditional operator needs
        // here.
        case 8: c.write ? Memory::Write8(a, 0) : void(Memory::Read8(a)); break;
        case 16: c.write ? Memory::Write16(a, 0) : void(Memory::Read16(a)); break;
        case 32: c.write ? Memory::Write32(a, 0) : void(Memory::Read32(a)); break;
        case 64: c.write ? Memory::Write64(a, 0) : void(Memory::Read64(a)); break;
      }
      // Reached only if the access didn't throw. The failure is noted and the remaining cases
      // still run.
      ADD_FAILURE() << std::hex << a << " was accepted";
    } catch (const Memory::AccessViolation& violation) {
      // Compares only the beginning, so a case can leave out the rest of the message.
      EXPECT_TRUE(violation.reason.starts_with(c.reason)) << std::hex << a << violation.reason;
      EXPECT_EQ(violation.address, a);
      EXPECT_EQ(violation.length, static_cast<u64>(c.bits / 8));
    }
  }
}

// The pipe keeps no addresses: a store to 0xCC0080F8 lands behind the others just like one to
// 0xCC008000. The bytes come highest first, and the 1.0 goes in as a single-precision number,
// 0x3F800000, which makes 1 + 2 + 8 + 4 = 15 bytes.
TEST_F(RegisterWindow, GatherPipeTakesEveryWidthInGuestOrder) {
  Memory::Write8(0xCC008000, 0x61);
  Memory::Write16(0xCC008000, 0x0102);
  Memory::Write64(0xCC0080F8, 0x1111222233334444);
  Memory::WriteFloat32(0xCC008000, 1.0);
  EXPECT_EQ(g_devices.pipe, (std::vector<u8>{0x61, 1, 2, 0x11, 0x11, 0x22, 0x22, 0x33, 0x33, 0x44,
                                             0x44, 0x3F, 0x80, 0, 0}));
}

TEST_F(RegisterWindow, TokenReadWaitsForCommandsWithoutConsumerThread) {
  Memory::Read16(0xCC00100E);
  g_devices.consumerThread = true;
  Memory::Read16(0xCC00100E);
  // Only the first read flushes. With a consumer thread the second one must leave the stream
  // alone, so the count stays at 1.
  EXPECT_EQ(g_devices.streamFlushes, 1);
}

}  // namespace
