// What the game finds in its memory when it reads its remote.
#include <gtest/gtest.h>

#include <bit>
#include <thread>

#include "guest_dispatch.h"
#include "guest_memory.h"
#include "input/event_service.h"
#include "input/input_blocked.h"
#include "input/kpad_status.h"
#include "input/mouse_look.h"
#include "input/wpad_packet.h"
#include "input_hooks.h"
#include "tests/input/input_room.h"
#include "tests/support/temporary_folder.h"

namespace {

// Calls the input hooks directly with guest addresses and checks what they answer and which bytes
// they leave in guest memory. The Send functions play the part of the window, NextRetrace allows a
// new sample, and Call runs one hook. Input state, callback list and guest memory are shared by
// the whole process, so the fixture gives the focus before a test and takes it away after. Checks
// that need environment variables run in child processes, which report through their exit codes.
// The DeathTest suite has to come first, because one of its tests needs a process that has taken
// no sample yet.
constexpr u32 kRecord = 0x80500000;
constexpr u32 kBlock = 0x80510000;
constexpr u32 kBlockWord = 0x8060C630;

// Floats are compared by their bits, so a -0 in the record (0x80000000) would not pass for 0.
u32 F(f32 value) { return std::bit_cast<u32>(value); }

// Each call of a guest callback: its function's number, r3 and r4.
struct Callback {
  int function;
  u32 r3, r4;
  bool operator==(const Callback&) const = default;
};
std::vector<Callback> g_callbacks;

// The number is a template argument because a guest callback receives nothing but the context;
// each number makes a function of its own to register.
template <int kNumber>
void OnCallback(CpuContext* context) {
  // Noted before the nested call, so that the list keeps the order in which callbacks began, and a
  // callback that is wrongly repeated from within shows up as a second entry.
  g_callbacks.push_back({kNumber, context->gpr[3], context->gpr[4]});
  KelvaneInputServiceEvents();  // a callback may reach the next poll
}

void RegisterCallbacks() {
  for (const auto& [address, function] : {std::pair{0x80001000u, &OnCallback<1>},
                                          {0x80001004u, &OnCallback<2>},
                                          {0x80001008u, &OnCallback<3>}}) {
    TranslatedFunctionRegistry::Register({.guestAddress = address,
                                          .name = "callback",
                                          .hostEntry = function,
                                          .invoke = function,
                                          .kind = kNative});
  }
  // By the PowerPC convention r1 is the stack pointer, which guest callbacks may need.
  GetPersistentCpuContext()->gpr[1] = 0x81700000;
}

class RemoteReads : public testing::Test {
 protected:
  void SetUp() override {
    // For a moment after the view was steered, the pointer rests in the middle.
    while (KelvaneMouseLook::Active()) std::this_thread::yield();
    SendFocus(true);
  }
  // Losing the focus releases keys and buttons, so nothing a test left pressed reaches the next
  // one.
  void TearDown() override { SendFocus(false); }

  // Moves to the next retrace first: a second read within the same one returns 0 and leaves the
  // record as it was.
  static u32 Read() {
    NextRetrace();
    return static_cast<u32>(Call(KelvaneInputTryReadKpad, 0, kRecord, 1).result);
  }
  static u32 Word(u32 offset) { return Memory::Read32(kRecord + offset); }
};

// Before any sample exists. The suite's name makes it run first.
TEST(RemoteReadsDeathTest, StepAsideWhenKeyboardAndMouseAreOff) {
  const auto run = [] {
    setenv("OXBARROW_KELVANE_KEYBOARD_MOUSE", "0", 1);
    SendFocus(true);
    const bool aside = !Call(KelvaneInputTryReadKpad, 0, kRecord, 1).answered &&
                       !Call(KelvaneInputTryReadUnifiedWpad, 0, kRecord, 1).answered &&
                       !Call(KelvaneInputTryProbe, 0, kRecord).answered;
    // Info is answered even with keyboard and mouse off, but with other values than in
    // InfoIsGivenAtOnce: 0 instead of 1 at offset 8, and 0x04020100 instead of 0x04040100 at 0x14.
    const bool info = Call(KelvaneInputTryGetInfoAsync, 1, kRecord).answered &&
                      Memory::Read32(kRecord + 8) == 0 &&
                      Memory::Read32(kRecord + 0x14) == 0x04020100;
    // Set after the info above was answered, so that the same call is seen both ways: with this
    // variable at 0 it is left unanswered too.
    setenv("OXBARROW_KELVANE_WIIMOTE_BATTERY_FULL", "0", 1);
    const bool battery = !Call(KelvaneInputTryGetInfoAsync, 1, kRecord).answered;
    std::_Exit(aside && info && battery ? 5 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(5), "");
}

// For finding out what a player did: one record for each sample that differs.
TEST(RemoteReadsDeathTest, SamplesAreCapturedOnRequest) {
  const TemporaryFolder folder;
  // Runs in a child process and ends it in every case: 5 is success, 1 a wrong record, 3 an
  // exception from the read.
  const auto play = [&](const char* file) {
    setenv("OXBARROW_KELVANE_INPUT_CAPTURE_PATH", (folder / file).c_str(), 1);
    setenv("OXBARROW_KELVANE_SKIP_INTRO", "1", 1);
    Memory::Write32(kRetraceWord, 7);  // of every 16 retraces, 8 press A for the player
    SendFocus(true);
    // These samples fall on retraces 8, 9 and 10, in the half of the 16 where A is not pressed for
    // the player, so the key 1 shows alone as 0x200.
    for (const bool down : {true, true, false}) {
      SendKey(SDL_SCANCODE_1, down);
      NextRetrace();
      try {
        Call(KelvaneInputTryReadKpad, 0, kRecord, 1);
      } catch (const std::runtime_error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        std::_Exit(3);
      }
      if (Memory::Read32(kRecord) != (down ? 0x200u : 0u)) std::_Exit(1);
    }
    // The next retrace is 16, which begins a new round of 16 and its half with A pressed: 0x800
    // without any key.
    Memory::Write32(kRetraceWord, 15);
    NextRetrace();
    Call(KelvaneInputTryReadKpad, 0, kRecord, 1);
    std::_Exit(Memory::Read32(kRecord) == 0x800 ? 5 : 1);
  };
  EXPECT_EXIT(play("capture"), testing::ExitedWithCode(5), "");
  const std::string capture = ReadFile(folder / "capture");
  // Two records of 140 bytes: retrace 8 with the key down and retrace 10 with it up. Retrace 9
  // repeats the sample of 8 and adds nothing, and neither does the A at retrace 16.
  ASSERT_EQ(capture.size(), 280u);
  // Big-endian words: the retrace, the address of the record and the held buttons, here 8,
  // 0x80500000 and 0x200. The length 12 is given because the bytes contain zeros, at which a plain
  // literal would end.
  EXPECT_EQ(capture.substr(0, 12), std::string("\0\0\0\x08\x80\x50\0\0\0\0\x02\0", 12));
  EXPECT_EQ(capture.substr(140, 12), std::string("\0\0\0\x0A\x80\x50\0\0\0\0\0\0", 12));
  EXPECT_EXIT(play("no folder/capture"), testing::ExitedWithCode(3),
              "Cannot capture Kelvane input diagnostic");
}

// The tests before this one sample in child processes only, so this process still has no sample to
// make entries from.
TEST(RemoteReadsDeathTest, EntriesComeFromTheGameBeforeTheFirstSample) {
  EXPECT_FALSE(Call(KelvaneInputTryReadUnifiedWpad, 0, kRecord, 1).answered);
}

TEST_F(RemoteReads, ARecordIsExactToTheByte) {
  // In a window of 640 by 480 this is 480 / 320 - 1 = 0.5 and 120 / 240 - 1 = -0.5, the two
  // pointer values expected below.
  SendMotion(480, 120);
  SendButton(SDL_BUTTON_LEFT, true);
  SendKey(SDL_SCANCODE_W, true);
  // The pattern shows both a field that was left unwritten and a store behind the record, whose
  // last word is at 0x80.
  for (u32 i = 0; i < 0x100; i += 4) Memory::Write32(kRecord + i, 0xEEEEEEEE);
  ASSERT_EQ(Read(), 1u);
  const u32 expected[] = {
      0x0800,  0x0800,    0,    F(0),  F(-1), F(0),       F(1), F(0),  // buttons, acceleration
      F(0.5f), F(-0.5f),  0,    0,     0,     F(1),       F(0), 0,
      0,       0,                                          // pointer, horizon
      F(1),    F(0),      F(0), F(0),  F(-1), 0x01000205,  // distance, device
      F(0),    F(1),      F(0), F(-1), F(0),  F(1),       F(0), 0,
      0,       0xEEEEEEEE  // Nunchuk; behind the record
  };
  for (u32 i = 0; i < std::size(expected); ++i)
    EXPECT_EQ(Word(i * 4), expected[i]) << std::hex << i * 4;

  ASSERT_TRUE(Call(KelvaneInputTryReadUnifiedWpad, 0, kRecord + 0x200, 40).answered);
  // Numbers of two bytes are big-endian: the dots lie at 212 and 412 (1, 156), both with 534 (2,
  // 22) as their second number, and 1023 (3, 255) stands where there is no dot.
  const u8 entry[] = {0x08, 0,   0, 0,   0, 0, 0, 100,  // buttons, acceleration
                      0,    212, 2, 22,  0, 4, 0, 0,   1, 156, 2, 22,  0, 4, 1, 0,   // two dots
                      3,    255, 3, 255, 0, 0, 0, 0,   3, 255, 3, 255, 0, 0, 0, 0,   // and none
                      1,    0,   0, 0,   0, 0, 0, 100, 0, 100, 0, 0,   0, 0, 5, 0};  // Nunchuk
  static_assert(sizeof entry == 56);
  // 40 entries were asked for and 16 are written, all from the one current sample, hence the same
  // 56 bytes over and over.
  for (u32 i = 0; i < 16 * 56; ++i) {
    ASSERT_EQ(Memory::Read8(kRecord + 0x200 + i), entry[i % 56]) << i;
  }
  EXPECT_EQ(Memory::Read8(kRecord + 0x200 + 16 * 56), 0);  // never more than 16
}

TEST_F(RemoteReads, OneSampleARetrace) {
  SendKey(SDL_SCANCODE_1, true);
  EXPECT_EQ(Read(), 1u);
  // A mark that the second read in this retrace must leave alone.
  Memory::Write32(kRecord, 0x1234);
  EXPECT_EQ(Call(KelvaneInputTryReadKpad, 0, kRecord, 1).result, 0);
  EXPECT_EQ(Word(0), 0x1234u);

  struct Step {
    bool down;
    u32 held, pressed, released;
  };
  // The key is still down from the read above, so the first step shows it as held but not as
  // pressed. Pressed and released each show for one sample, at the change.
  for (const Step& step :
       {Step{true, 0x200, 0, 0}, Step{false, 0, 0, 0x200}, Step{true, 0x200, 0x200, 0},
        Step{false, 0, 0, 0x200}, Step{false, 0, 0, 0}}) {
    SendKey(SDL_SCANCODE_1, step.down);
    EXPECT_EQ(Read(), 1u);
    EXPECT_EQ(Word(0), step.held);
    EXPECT_EQ(Word(4), step.pressed);
    EXPECT_EQ(Word(8), step.released);
  }
}

TEST_F(RemoteReads, OnlyTheFirstChannelHasARemote) {
  // With a fresh retrace a result of 0 comes from the arguments, not from a sample that was
  // already taken.
  NextRetrace();
  for (const auto& [channel, address, records] : {std::tuple{1u, kRecord, 1u},
                                                  {3u, kRecord, 1u},
                                                  {9u, kRecord, 1u},
                                                  {0u, 0u, 1u},
                                                  {0u, kRecord, 0u}}) {
    const HookAnswer answer = Call(KelvaneInputTryReadKpad, channel, address, records);
    EXPECT_TRUE(answer.answered);
    EXPECT_EQ(answer.result, 0);
  }
  struct Row {
    u32 channel;
    s32 result;
    u32 kind;
  };
  // Channels 1 and 3 get -1 and a kind of 0. Channel 4 is out of range: it gets -4 and nothing is
  // stored, so the 0xEE stays.
  for (const Row& row : {Row{0, 0, 1}, Row{1, -1, 0}, Row{3, -1, 0}, Row{4, -4, 0xEE}}) {
    Memory::Write32(kRecord, 0xEE);
    EXPECT_EQ(Call(KelvaneInputTryProbe, row.channel, kRecord).result, row.result) << row.channel;
    EXPECT_EQ(Word(0), row.kind) << row.channel;
  }
}

// A buffer that isn't there ends the game with a report, like any store of the game to it.
TEST_F(RemoteReads, AMissingBufferIsTheGamesError) {
  testing::internal::CaptureStderr();
  // Without a new retrace the read would return 0 before it stored anything, and nothing would be
  // thrown.
  NextRetrace();
  EXPECT_THROW(Call(KelvaneInputTryReadKpad, 0, 0x81A00000, 1), Memory::AccessViolation);
  EXPECT_THROW(Call(KelvaneInputTryReadUnifiedWpad, 0, 0x81A00000, 1), Memory::AccessViolation);
  testing::internal::GetCapturedStderr();
}

TEST_F(RemoteReads, LosingTheFocusReleasesEverything) {
  SendKey(SDL_SCANCODE_SPACE, true);
  SendButton(SDL_BUTTON_LEFT, true);
  SendMotion(320, 240);
  Read();
  EXPECT_NE(Word(0), 0u);
  // No key or button is let go here; the loss of the focus alone has to clear them.
  SendFocus(false);
  Read();
  EXPECT_EQ(Word(0), 0u);
  EXPECT_EQ(Memory::Read8(kRecord + KpadStatus::kPointerValid), 0);
  SendFocus(true);
  Read();
  EXPECT_EQ(Word(0), 0u);  // until they are pressed anew
}

TEST_F(RemoteReads, TheOverlayKeepsTheInputToItself) {
  SendKey(SDL_SCANCODE_2, true);
  SendMotion(320, 240);
  // Unlike a loss of the focus, blocking hides the input without forgetting it: the 2 that is
  // still down shows again as 0x100 after the block, with no new press.
  InputBindings::SetInputBlocked(true);
  Read();
  EXPECT_EQ(Word(0), 0u);
  EXPECT_EQ(Memory::Read8(kRecord + KpadStatus::kPointerValid), 0);
  InputBindings::SetInputBlocked(false);
  Read();
  EXPECT_EQ(Word(0), 0x100u);
  EXPECT_EQ(Memory::Read8(kRecord + KpadStatus::kPointerValid), 2);
}

TEST_F(RemoteReads, ThePointerIsWhereTheCursorIsNow) {
  SendMotion(320, 240);
  // This place wins over the last motion event. 479 / 240 - 1 = 0.99583 is the lowest row of the
  // window.
  g_testCursor.place = {0, 479};
  Read();
  EXPECT_EQ(Word(0x20), F(-1));
  EXPECT_NEAR(std::bit_cast<f32>(Word(0x24)), 0.99583f, 1e-4);
  g_testCursor.place = {640, 100};  // the right edge is outside
  Read();
  EXPECT_EQ(Memory::Read8(kRecord + KpadStatus::kPointerValid), 0);
  // The cursor is shared by the tests; the next ones count on their motion events again.
  g_testCursor.place.reset();
}

TEST_F(RemoteReads, OtherExtensionsHaveTheirOwnFields) {
  WiiRemoteInput::KpadSample sample{};
  sample.acc[0] = 6;
  sample.classicPresent = true;
  sample.classicHold = 0x10;
  sample.classicLeftStick[0] = 0.5f;
  sample.classicRaw[3] = -512;
  sample.classicTriggerR = 255;
  // The same sample is written twice: the button stays held at 0x60, but counts as pressed at 0x64
  // only the first time. The trigger's 255 becomes 1.
  for (const u32 pressed : {0x10u, 0u}) {
    EXPECT_EQ(WriteStatus(2, kRecord, &sample), 1u);
    EXPECT_EQ(Word(0x5C), 0x02000008u);
    EXPECT_EQ(Word(0x60), 0x10u);
    EXPECT_EQ(Word(0x64), pressed);
    EXPECT_EQ(Word(0x6C), F(0.5f));
    EXPECT_EQ(Word(0x80), F(1));
  }
  const auto entry = KelvaneWpadPacket::Encode(&sample);
  // At the 100 for each unit seen in the exact entry above, an acceleration of 6 would be 600,
  // past the limit, so it is cut off instead of wrapping around.
  EXPECT_EQ(entry[2] << 8 | entry[3], 0xFE00);  // -512: the sensor's limit
  EXPECT_EQ(entry[0x2B], 0x10);
  EXPECT_EQ(entry[0x32] << 8 | entry[0x33], 0xFE00);
  EXPECT_EQ(entry[0x35], 255);
  EXPECT_EQ(entry[0x36], 8);

  // Without a sample no record is counted, yet both formats still get an 0xFF as their mark of it.
  EXPECT_EQ(WriteStatus(2, kRecord, nullptr), 0u);
  EXPECT_EQ(Word(0x5C) >> 16, 0x00FFu);
  EXPECT_EQ(KelvaneWpadPacket::Encode(nullptr)[0x29], 0xFF);
}

TEST_F(RemoteReads, EachCallbackLearnsOfTheRemoteOnce) {
  RegisterCallbacks();
  Memory::Write32(kBlockWord, kBlock);
  Memory::Write16(kBlock + 0x88E, 500);  // the Nunchuk brought its calibration
  // Services twice on purpose: the second round, like the nested one in OnCallback, must not call
  // anything again.
  const auto install = [](u32 connect, u32 extension) {
    Memory::Write32(kBlock + 0x8A4, connect);
    Memory::Write32(kBlock + 0x8A0, extension);
    g_callbacks.clear();
    KelvaneInputServiceEvents();
    KelvaneInputServiceEvents();
    return g_callbacks;
  };
  using Calls = std::vector<Callback>;
  EXPECT_EQ(install(0x80001000, 0x80001004), (Calls{{1, 0, 0}, {2, 0, 1}}));
  // The known connect callback is not called again. Taking the extension callback away makes it
  // count as new when it returns in the next line.
  EXPECT_EQ(install(0x80001000, 0), Calls{});
  EXPECT_EQ(install(0x80001008, 0x80001004), (Calls{{3, 0, 0}, {2, 0, 1}}));
  EXPECT_THROW(install(0x80001234, 0x80001004), std::runtime_error);
  // Takes the block away, so that later tests which service events don't find these callbacks.
  Memory::Write32(kBlockWord, 0);

  EXPECT_EQ(Memory::Read16(kBlock + 0x874), 512);
  EXPECT_EQ(Memory::Read16(kBlock + 0x87A), 612);
  EXPECT_EQ(Memory::Read16(kBlock + 0x890), 0);
}

TEST_F(RemoteReads, InfoIsGivenAtOnce) {
  RegisterCallbacks();
  // The list still holds the calls of earlier tests.
  g_callbacks.clear();
  EXPECT_EQ(Call(KelvaneInputTryGetInfoAsync, 2, kRecord, 0x80001000).result, 0);
  for (const auto& [offset, value] : {std::pair{0u, 1u}, {4u, 0u}, {8u, 1u}, {0x14u, 0x04040100u}})
    EXPECT_EQ(Word(offset), value);
  // The callback has run before the hook returned, with the channel 2 in r3 and the result 0 in
  // r4.
  EXPECT_EQ(g_callbacks, (std::vector<Callback>{{1, 2, 0}}));
  EXPECT_FALSE(Call(KelvaneInputTryGetInfoAsync, 4, kRecord).answered);
  EXPECT_THROW(Call(KelvaneInputTryGetInfoAsync, 0, 0, 0x80001234), std::runtime_error);
}

}  // namespace
