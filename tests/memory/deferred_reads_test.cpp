// Ranges whose contents are produced at the first read, by host code or by the guest.

#include "console_memory.h"
#include "guest_access.h"
#include "memory/flat_address_space.h"

namespace {

// Registered through the user pointer, so it must outlive its range. Run writes into the very
// range being produced, and that write must not call it again.
struct Producer {
  u32 address;
  u32 value;
  int calls = 0;

  static bool Run(void* user) {
    auto& producer = *static_cast<Producer*>(user);
    ++producer.calls;
    Memory::Write32(producer.address, producer.value);
    return true;
  }
};

using DeferredReads = ConsoleMemory;
using DeferredReadsDeathTest = ConsoleMemory;

TEST_F(DeferredReads, AreProducedOnceBeforeTheFirstRead) {
  const auto byHost = [](u32 address) { return Memory::Read32(address); };
  const auto byGuest = [](u32 address) { return Guest::LoadPlain<u32>(address); };
  // The same range is registered again on the second turn, after the first read used it up. Memory
  // still holds 42 by then, so only the call count shows that the guest's read ran the producer.
  for (u32 (*read)(u32) : {+byHost, +byGuest}) {
    Producer producer{0x80300010, 42};
    ASSERT_NE(Memory::RegisterDeferredRead(0x80300010, 0x2000, Producer::Run, &producer), 0u);
    EXPECT_EQ(read(0x80310000), 0u);  // elsewhere in the same MiB
    EXPECT_EQ(producer.calls, 0);
    EXPECT_EQ(read(0x80300010), 42u);
    EXPECT_EQ(read(0x80300010), 42u);
    EXPECT_EQ(producer.calls, 1);
  }
}

// The first range ends at 0x80401800 and the second begins at 0x80401900, both within the 4 KiB
// from 0x80401000. Producing the first mustn't open that page to the guest's direct reads, or the
// second would be read as 0.
TEST_F(DeferredReads, StayHiddenFromTheGuestOnAPageTheyShare) {
  Producer first{0x80400000, 1};
  Producer second{0x80401900, 2};
  Memory::RegisterDeferredRead(0x80400000, 0x1800, Producer::Run, &first);
  Memory::RegisterDeferredRead(0x80401900, 0x100, Producer::Run, &second);
  EXPECT_EQ(Memory::Read32(0x80400000), 1u);
  EXPECT_EQ(second.calls, 0);
  EXPECT_EQ(Guest::LoadPlain<u32>(0x80401900), 2u);
}

TEST_F(DeferredReads, AreRefusedWhenInvalidAndForgottenWhenCleared) {
  Producer producer{0x80500000, 1};
  EXPECT_EQ(Memory::RegisterDeferredRead(0x80500000, 0, Producer::Run, &producer), 0u);
  EXPECT_EQ(Memory::RegisterDeferredRead(0x80500000, 4, nullptr, &producer), 0u);
  // Two bytes from 0xFFFFFFFF would run past the end of the 32-bit address space.
  EXPECT_EQ(Memory::RegisterDeferredRead(0xFFFFFFFF, 2, Producer::Run, &producer), 0u);

  Memory::RegisterDeferredRead(0x80500000, 4, Producer::Run, &producer);
  Memory::ClearDeferredReads();
  EXPECT_EQ(Memory::Read32(0x80500000) + Guest::LoadPlain<u32>(0x80500000), 0u);
  EXPECT_EQ(producer.calls, 0);
}

TEST_F(DeferredReadsDeathTest, FailWithAnExceptionForTheHostAndAReportForTheGuest) {
  const auto fail = [](void*) { return false; };
  Memory::RegisterDeferredRead(0x80600000, 4, fail, nullptr);
  const auto readByGuest = [] {
    volatile u32 value = Guest::LoadPlain<u32>(0x80600000);
    (void)value;
  };
  // The guest's read ends a child process, so the range is still registered here for the host's
  // read. The volatile variable keeps the unused load from being dropped.
  EXPECT_DEATH(readByGuest(), "deferred read materialization failed");
  EXPECT_THROW(Memory::Read32(0x80600000), Memory::AccessViolation);
}

}  // namespace
