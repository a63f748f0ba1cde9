// The extra device for mods, asked through the registers as a game does.
#include "overlay/emulator_device.h"

#include <chrono>
#include <thread>

#include "config/user_config.h"
#include "ios/device_front_end.h"
#include "overlay/discord_presence.h"
#include "tests/ios/small_console.h"
#include "tests/overlay/chat_program.h"
#include "tests/support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;

class Emulator : public SmallConsole {
 protected:
  void SetUp() override {
    SmallConsole::SetUp();
    // The device must be attached before the Open below can find it.
    AttachIosDevice(EmulatorDevice());
    fd_ = static_cast<u32>(Open("/dev/dolphin"));
  }
  // The first buffers, as many as inputs says, go in and the rest come out. Ten buffers with
  // inputs 10 leave 0 outputs; inputs above the number of buffers would wrap round.
  s32 Ask(u32 code, u32 inputs, std::initializer_list<Buffer> buffers) {
    return Request(kIoctlv, fd_,
                   {code, inputs, static_cast<u32>(buffers.size()) - inputs, Vectors(buffers)});
  }
  // A size other than 4 is read back as 64 bits.
  u64 Number(u32 code, u32 size) {
    EXPECT_EQ(Ask(code, 0, {{kOutput, size}}), 0) << code;
    return size == 4 ? Memory::Read32(kOutput) : Memory::Read64(kOutput);
  }
  u32 fd_ = 0;
};

TEST_F(Emulator, TellsAboutItself) {
  const u64 elapsed = Number(1, 4), time = Number(10, 8);
  std::this_thread::sleep_for(30ms);
  for (const u64 passed : {Number(1, 4) - elapsed, Number(10, 8) - time}) {
    // Both counters run in milliseconds, so the 30 ms of sleep must show, with one to spare. The
    // upper limit leaves room for a slow machine.
    EXPECT_GE(passed, 29u);
    EXPECT_LT(passed, 2000u);
  }
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  EXPECT_NEAR(static_cast<f64>(time), static_cast<f64>(now / 1ms), 5000);
  EXPECT_EQ(Number(3, 4), 100u);
  EXPECT_EQ(Number(5, 4), 729'000'000u);
  // The name has 22 letters and its closing zero makes 23. A buffer of 22 is refused in the next
  // test.
  EXPECT_EQ(Ask(2, 0, {{kOutput, 23}}), 0);
  EXPECT_EQ(Text(kOutput, 23), std::string("Oxbarrow-DolphinDevice\0", 23));
  EXPECT_EQ(Ask(6, 0, {{kOutput, 8}}), 0);
  EXPECT_EQ(Text(kOutput, 8), std::string("QX7N01\0\0", 8));
  EXPECT_EQ(Request(kIoctlv, fd_, {4, 0, 0, 0}), 0);
}

TEST_F(Emulator, RefusesWithoutWritingAnything) {
  // The first request has a buffer too many, and the next three have one byte too few. Eight bytes
  // from 0x97FFFFFC would end at 0x98000004, and 7 gets a null address. 8 and 9 get one buffer
  // each, where the test below passes ten and none, and 11 is no known request.
  const struct {
    u32 code, inputs;
    std::initializer_list<Buffer> buffers;
  } cases[] = {
      {1, 0, {{kOutput, 4}, {kOutput, 4}}},
      {1, 0, {{kOutput, 3}}},
      {2, 0, {{kOutput, 22}}},
      {6, 0, {{kOutput, 7}}},
      {10, 0, {{0x97FFFFFC, 8}}},
      {7, 1, {{0, 4}}},
      {8, 1, {{kInput, 4}}},
      {9, 1, {{kInput, 4}}},
      {11, 0, {{kOutput, 4}}},
  };
  for (const auto& [code, inputs, buffers] : cases) {
    // Written anew for each case, so that a refused request which still stored something is
    // noticed.
    Memory::Write32(kOutput, 0x12345678);
    EXPECT_EQ(Ask(code, inputs, buffers), -101) << code;
    EXPECT_EQ(Memory::Read32(kOutput), 0x12345678u) << code;
  }
  // 0xFFFFFFFF inputs and 1 output add up to 0 in 32 bits, so a check of the sum alone would let
  // this pass.
  EXPECT_EQ(Request(kIoctlv, fd_, {1, 0xFFFFFFFF, 1, 0}), -101);
  EXPECT_EQ(Request(kIoctl, fd_, {1, 0, 0, kOutput, 4}), -101);
}

TEST_F(Emulator, SpeaksForTheGame) {
  const TemporaryFolder folder;
  setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
  ChatProgram chat(folder / "discord-ipc-0");
  DiscordPresence::Initialize("", "nothing yet");
  // The text is handed over below with a length of 3, without a closing zero.
  PutText(kInput, "555");
  PutText(kInput + 0x10, "On the island");
  Memory::Write64(kInput + 0x20, 1234);
  Memory::Write32(kInput + 0x28, 2);
  Memory::Write32(kInput + 0x2C, 4);
  // A buffer of {0, 0} leaves its field out. Only the details, the start and the two party numbers
  // are given, at places 0, 6, 8 and 9.
  const auto announce = [&] {
    return Ask(8, 10,
               {{kInput + 0x10, 0x10},
                {0, 0},
                {0, 0},
                {0, 0},
                {0, 0},
                {0, 0},
                {kInput + 0x20, 8},
                {0, 0},
                {kInput + 0x28, 4},
                {kInput + 0x2C, 4}});
  };

  // With the setting off the requests still succeed, so the game sees no difference, but nobody
  // may be called.
  RuntimeConfigFile::Get().discord_enabled.Set(false);
  EXPECT_EQ(Ask(7, 1, {{kInput, 3}}), 0);
  EXPECT_EQ(announce(), 0);
  EXPECT_EQ(Request(kIoctlv, fd_, {9, 0, 0, 0}), 0);
  EXPECT_FALSE(chat.IsCalled(100ms));

  RuntimeConfigFile::Get().discord_enabled.Set(true);
  // The same client as before must connect now, so the request made while the setting was off
  // can't count as done.
  EXPECT_EQ(Ask(7, 1, {{kInput, 3}}), 0);
  EXPECT_EQ(chat.Greet(), R"({"v":1,"client_id":"555"})");
  // Takes the activity that follows the greeting out of the way, so that the next message is the
  // game's own.
  chat.Hear();
  EXPECT_EQ(announce(), 0);
  const std::string wanted =
      R"("activity":{"details":"On the island","timestamps":{"start":1234},"party":{"size":[2,4]},"instance":false})";
  EXPECT_NE(chat.Hear().text.find(wanted), std::string::npos);
  DiscordPresence::Shutdown();
}

}  // namespace
