// The conversation between game and I/O processor: registers, replies, disc drive, state device.
#include "ios/ipc_registers.h"

#include <algorithm>

#include "small_console.h"

namespace {

class IpcRegisters : public SmallConsole {};

TEST_F(IpcRegisters, AReplyWaitsForItsTimeAndForTheOneBefore) {
  // The drive keeps each read in waiting until the test puts it into finished, so the test decides
  // when a read ends and how.
  g_disc.takesReads = true;
  const s32 drive = Open("/dev/di");
  constexpr u32 kFirst = kPacket + 0x100, kSecond = kPacket + 0x200;
  const auto submit = [&](u32 packet, u32 offset) {
    // Both reads share this command block, so its numbers have to be taken over before Submit
    // returns.
    Memory::Write32(kInput + 4, 64);
    Memory::Write32(kInput + 8, offset);
    Submit(packet, kIoctl, drive, {0x71, kInput, 32, kOutput, 64});
  };
  submit(kFirst, 0x80000000);
  submit(kSecond, 2);
  ASSERT_EQ(g_disc.waiting.size(), 2u);
  // The offset counts words of four bytes, and 0x80000000 * 4 no longer fits in 32 bits.
  EXPECT_EQ(g_disc.waiting[0].offset, 0x200000000u);
  EXPECT_EQ(g_disc.waiting[0].delay, 200u);
  EXPECT_TRUE(KelvaneIpcWorkInFlight());
  EXPECT_EQ(Memory::Read32(kControl) & 0x07, 0x02u);  // executed, no reply

  // The first is due in 20 ms, the second at once.
  g_disc.remainingMicros = 20'000;
  g_disc.finished.push_back(g_disc.waiting[0]);
  MemoryKelvaneIpcPollControl();
  // The second read is ready while the first still has its time to wait. It must not overtake, so
  // no reply shows yet.
  g_disc.remainingMicros = 0;
  g_disc.succeeds = false;
  g_disc.finished.push_back(g_disc.waiting[1]);
  MemoryKelvaneIpcPollControl();
  EXPECT_EQ(Memory::Read32(kControl) & 0x04, 0u);

  // Polling is what publishes a reply once its time has come, so the loop polls until both bits
  // are set.
  u32 control = 0;
  while ((control & 0x14) != 0x14) control = MemoryKelvaneIpcPollControl();
  EXPECT_EQ(Memory::Read32(kReplyMessage), kFirst);
  // The answer is 1 for the read that succeeded, and 2 below for the one that failed.
  EXPECT_EQ(Memory::Read32(kFirst + 4), 1u);
  EXPECT_EQ(Memory::Read32(kFlags), 0x40000000u);
  // Writing a one to a flag clears it.
  Memory::Write32(kFlags, 0x40000000);
  EXPECT_EQ(Memory::Read32(kFlags), 0u);

  Memory::Write32(kControl, 0x34);  // the acknowledgement itself publishes the next
  EXPECT_EQ(Memory::Read32(kReplyMessage), kSecond);
  EXPECT_EQ(Memory::Read32(kSecond + 4), 2u);
  EXPECT_EQ(Memory::Read32(kFlags), 0x40000000u);
  Memory::Write32(kControl, 0x34);
  // With no reply left to publish, the register goes back to 0.
  EXPECT_EQ(Memory::Read32(kReplyMessage), 0u);
  EXPECT_FALSE(KelvaneIpcWorkInFlight());
}

TEST_F(IpcRegisters, ASlowDriveTakesItsTime) {
  g_disc.takesReads = true;
  // Set for these two requests only, since the environment belongs to the whole process and other
  // tests count on the faster drive.
  setenv("OXBARROW_KELVANE_FAST_DISC_READS", "0", 1);
  const s32 drive = Open("/dev/di");
  for (const u32 length : {0u, 0x8000u}) {
    Memory::Write32(kInput + 4, length);
    Submit(kPacket, kIoctl, drive, {0x71, kInput, 32, kOutput, 0x8000});
  }
  unsetenv("OXBARROW_KELVANE_FAST_DISC_READS");
  // 600 for the read as such, and 977 more for its 0x8000 bytes.
  EXPECT_EQ(g_disc.waiting[0].delay, 600u);
  EXPECT_EQ(g_disc.waiting[1].delay, 1577u);
  // Both replies are taken, so that nothing stays in flight when the test ends.
  g_disc.finished = g_disc.waiting;
  TakeReply(kPacket, kIoctl);
  TakeReply(kPacket, kIoctl);
}

TEST_F(IpcRegisters, TheDiscDriveAnswers) {
  const s32 old = Open("/dev/di");
  const s32 drive = Open("/dev/di");
  // A second open gives the next descriptor and replaces the first, which the following test uses
  // as one that is no longer served.
  EXPECT_EQ(drive, old + 1);

  EXPECT_EQ(Request(kIoctl, drive, {0x12, 0, 0, kOutput, 32}), 1);
  EXPECT_EQ(Memory::Read64(kOutput), 0x0000000220060526u);
  EXPECT_EQ(Memory::Read32(kOutput + 8), 0x41000000u);
  EXPECT_EQ(Request(kIoctl, drive, {0x7A, 0, 0, kOutput, 4}), 1);
  EXPECT_EQ(Memory::Read32(kOutput), 0u);
  EXPECT_EQ(Request(kIoctl, drive, {0x86, 0, 0, 0, 0}), 1);

  Memory::Write32(kInput + 4, 3);
  Memory::Write32(kInput + 8, 0x11);
  EXPECT_EQ(Request(kIoctl, drive, {0x71, kInput, 32, kOutput, 3}), 1);
  // Offset 0x11 is byte 0x44 of the disc, and the three bytes there are 44, 45 and 46. The fourth
  // wasn't asked for and is still 0 from the answer before.
  EXPECT_EQ(Memory::Read32(kOutput), 0x44454600u);
}

TEST_F(IpcRegisters, ARequestThatNobodyServesEndsTheGame) {
  const u32 old = Open("/dev/di");
  const u32 drive = Open("/dev/di");
  const u32 state = Open("/dev/stm/immediate");
  const u32 events = Open("/dev/stm/eventhook");
  const u32 closed = Open("/dev/sha");
  EXPECT_EQ(Request(kClose, closed, {}), 0);
  // The command block asks for 8 bytes, so an output of 7 is one too small. The other short sizes
  // miss by one as well: 11 of 12 and 31 of 32.
  Memory::Write32(kInput + 4, 8);
  const struct {
    const char* what;
    u32 command, fd;
    std::initializer_list<u32> arguments;
  } cases[] = {
      {"no such command", 9, drive, {}},
      {"a replaced descriptor", kClose, old, {}},
      {"a closed descriptor", kIoctlv, closed, {0, 1, 2, kInput}},
      {"a question the drive doesn't know", kIoctl, drive, {0x13, 0, 0, kOutput, 32}},
      {"a short answer buffer", kIoctl, drive, {0x12, 0, 0, kOutput, 11}},
      {"a short command block", kIoctl, drive, {0x71, kInput, 31, kOutput, 8}},
      {"more bytes than the buffer holds", kIoctl, drive, {0x71, kInput, 32, kOutput, 7}},
      {"a destination outside memory", kIoctl, drive, {0x71, kInput, 32, 0x70000000, 8}},
      {"a stream of the drive", kRead, drive, {kOutput, 4}},
      {"a state nobody knows", kIoctl, state, {1, 0, 0, 0, 0}},
      {"an event nobody knows", kIoctl, events, {0x1001, 0, 0, 0, 0}},
  };
  for (const auto& c : cases) {
    EXPECT_THROW(Submit(kPacket, c.command, c.fd, c.arguments), Memory::AccessViolation) << c.what;
    // The bit stays set, as the request was never executed, and nothing may be left in flight for
    // the next case.
    EXPECT_EQ(Memory::Read32(kControl) & 1, 1u) << c.what;
    EXPECT_FALSE(KelvaneIpcWorkInFlight()) << c.what;
  }
  // Each message register goes one way: the game writes kMessage and reads kReplyMessage.
  EXPECT_THROW(Memory::Read32(kMessage), Memory::AccessViolation);
  EXPECT_THROW(Memory::Write32(kReplyMessage, 0), Memory::AccessViolation);
}

// A game that uses sockets makes hundreds a second, for hours.
TEST_F(IpcRegisters, RepeatedRequestsDontFillTheLog) {
  constexpr u32 kGetTitleId = 32;
  const u32 device = Open("/dev/es");
  const u32 answer = Vectors({{kOutput, 8}});
  testing::internal::CaptureStderr();
  for (int i = 0; i < 1000; ++i) {
    ASSERT_EQ(Request(kIoctlv, device, {kGetTitleId, 0, 1, answer}), 0);
  }
  const std::string log = testing::internal::GetCapturedStderr();
  // A thousand requests may log something, but not a line each.
  EXPECT_LT(std::ranges::count(log, '\n'), 200);
}

TEST_F(IpcRegisters, TheStateDeviceDimsAndWaits) {
  const u32 state = Open("/dev/stm/immediate");
  // Words 4 to 6 name the bits to take out of words 0 to 2: all of 0x1111, the upper byte of
  // 0x2222 and none of 0x3333.
  const u32 words[7] = {0x1111, 0x2222, 0x3333, 0, 0xFFFFFFFF, 0xFF00, 0};
  for (u32 i = 0; i < 7; ++i) Memory::Write32(kInput + i * 4, words[i]);
  // One byte short gives an error code here, not an exception as with the disc drive.
  EXPECT_EQ(Request(kIoctl, state, {0x5001, kInput, 27, kOutput, 32}), -4);
  EXPECT_EQ(Request(kIoctl, state, {0x5001, kInput, 28, kOutput, 32}), 0);
  EXPECT_EQ(Memory::Read32(kOutput + 12), 6u);
  EXPECT_EQ(Request(kIoctl, state, {0x5001, kInput, 28, kOutput, 32}), 0);
  EXPECT_EQ(Memory::Read32(kOutput), 0u);
  EXPECT_EQ(Memory::Read32(kOutput + 4), 0x0022u);
  EXPECT_EQ(Memory::Read32(kOutput + 8), 0x3333u);
  EXPECT_EQ(Request(kIoctl, state, {0x6002, 0, 0, 0, 0}), 0);

  const u32 events = Open("/dev/stm/eventhook");
  Submit(kPacket, kIoctl, events, {0x1000, 0, 0, 0, 0});
  // This request waits for an event that may never come, so it doesn't count as work in flight.
  // KELVANE_IOS_CompleteAsync answers it later.
  EXPECT_FALSE(KelvaneIpcWorkInFlight());
  KELVANE_IOS_CompleteAsync(kPacket, 7, kIoctl);
  EXPECT_EQ(TakeReply(kPacket, kIoctl), 7);
}

}  // namespace
