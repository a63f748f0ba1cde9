// The processor's special registers, and the copies that two of them start.
#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "ppc_helpers.h"
#include "tests/memory/console_memory.h"

namespace {

constexpr u32 kBuffer = 0x80100000;

class SpecialRegisters : public ConsoleMemory {
 protected:
  void SetUp() override {
    ConsoleMemory::SetUp();
    // The bytes 1 to 64 hold no zero, so a copied line can't be mistaken for untouched memory. The
    // first word reads 0x01020304.
    for (u32 i = 0; i < 64; ++i) Memory::Write8(kBuffer + i, static_cast<u8>(i + 1));
  }

  CpuContext context{};
  // The register calls take no context; they find the one this scope sets. It is declared behind
  // the context, so it ends before what it points to.
  CpuContextScope scope{&context};
};

TEST_F(SpecialRegisters, HoldWhatIsWritten) {
  struct Held {
    u32 spr;
    const u32& field;
  };
  const Held held[] = {{1, context.xer},      {8, context.lr},     {9, context.ctr},
                       {26, context.srr0},    {27, context.srr1},  {912, context.gqr[0]},
                       {919, context.gqr[7]}, {920, context.hid2}, {1008, context.hid0},
                       {1009, context.hid1}};
  for (const Held& h : held) {
    PPC_WriteSpr(h.spr, 0x1000 + h.spr);
    EXPECT_EQ(h.field, 0x1000 + h.spr) << h.spr;
    EXPECT_EQ(PPC_ReadSpr(h.spr), 0x1000 + h.spr) << h.spr;
    // Lasts to the end of this turn of the loop. Without a context a write is dropped and a read
    // gives 0, and the next turn has its context back.
    const CpuContextScope none(nullptr);
    PPC_WriteSpr(h.spr, 5);
    EXPECT_EQ(PPC_ReadSpr(h.spr), 0u) << h.spr;
  }
  struct Access {
    u32 spr;
    int warnings;  // of two reads
  };
  // Register 1019 warns once for two reads, 3000 warns for both.
  for (const Access& a : {Access{287, 0}, Access{22, 0}, Access{1019, 1}, Access{3000, 2}}) {
    testing::internal::CaptureStderr();
    PPC_ReadSpr(a.spr);
    PPC_ReadSpr(a.spr);
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), a.warnings) << log;
  }
  EXPECT_EQ(PPC_ReadSpr(287), 0x00087200u);
  PPC_WriteSpr(1019, 5);
  EXPECT_EQ(PPC_ReadSpr(1019), 5u);
}

TEST_F(SpecialRegisters, StartLockedCacheTransfers) {
  constexpr u32 kEnabled = 0x10000000, kStart = 2, kLoad = 0x10;
  struct Refusal {
    u32 hid2, upper, lower;
    const char* reason;
  };
  const Refusal refusals[] = {
      {kEnabled, 0x00100000, 0x3020 | kStart, "Kelvane LC DMA exceeds 16 KiB locked cache"},
      {0, 0x00100000, 0x3000 | kStart, "Kelvane LC DMA requires enabled locked cache"},
      {kEnabled, 0x80100000, kStart, "Kelvane LC DMA memory range is not resident RAM"},
      {kEnabled, 0x0F000000, kStart, "Kelvane LC DMA memory range is not resident RAM"},
  };
  // A length of zero stands for 128 lines of 32 bytes. From 0x3000 they end exactly at 0x4000, the
  // end of the 16 KiB, and from 0x3020 they pass it by one line.
  for (const Refusal& r : refusals) {
    context.hid2 = r.hid2;
    PPC_WriteSpr(922, r.upper);
    try {
      PPC_WriteSpr(923, r.lower);
      ADD_FAILURE() << r.reason;
    } catch (const std::runtime_error& error) {
      EXPECT_STREQ(error.what(), r.reason);
    }
  }

  context.hid2 = kEnabled;
  constexpr u32 kPhysical = kBuffer - 0x80000000;
  PPC_WriteSpr(922, kPhysical);
  // One line of 32 bytes at 0x3FE0 ends at 0x4000, so it just fits.
  PPC_WriteSpr(923, 0x3FE0 | (1 << 2) | kLoad);
  EXPECT_EQ(Memory::Read32(0xE0003FE0), 0u) << "nothing happens without the trigger";
  PPC_WriteSpr(923, 0x3FE0 | (1 << 2) | kLoad | kStart);
  EXPECT_EQ(PPC_ReadSpr(923), 0x3FE0u | (1 << 2) | kLoad);
  EXPECT_EQ(std::memcmp(Memory::GetPointer(0xE0003FE0, 32), Memory::GetPointer(kBuffer, 32), 32),
            0);

  PPC_WriteSpr(922, (kPhysical + 0x1000) | 1);  // four lines more
  // The upper register gives 1 << 2 lines and this one 2, so 6 * 32 = 0xC0 bytes go out from
  // 0x3F40. The line loaded at 0x3FE0 is the last of them and lands at 0xA0; the word at 0xC0
  // shows that nothing follows.
  PPC_WriteSpr(923, 0x3F40 | (2 << 2) | kStart);
  EXPECT_EQ(Memory::Read32(kBuffer + 0x1000 + 0xA0), 0x01020304u);
  EXPECT_EQ(Memory::Read32(kBuffer + 0x1000 + 0xC0), 0u);
}

}  // namespace
