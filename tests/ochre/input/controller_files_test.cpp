// What the controller layer keeps on disc, and what becomes of it when it is damaged.
#include <SDL3/SDL_init.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "ochre/core/config.h"
#include "ochre/input/controller_mapping.h"
#include "ochre/input/input.h"
#include "ochre/input/key_bindings.h"
#include "ochre/input/port_preferences.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_gamepad.h"

namespace {

using namespace ochre::input;

// The controller layer without a window, on a pad of its own.
class Session {
 public:
  // The configuration borrows the characters of folder_, so the path holds only while this object
  // lives. It is set before initialize(), and the pad is announced by hand because no event loop
  // runs here.
  explicit Session(const TemporaryFolder& folder) : folder_(folder.Path().string()) {
    ochre::g_config.configPath = folder_.c_str();
    initialize();
    pad_ = std::make_unique<VirtualGamepad>();
    add_controller(pad_->id());
  }
  // The layer lets go of the controller before the pad disappears, and SDL's subsystems stop last.
  // The next Session in the same process then starts them afresh and has to read its state from
  // the files.
  ~Session() {
    shutdown();
    pad_.reset();
    SDL_QuitSubSystem(SDL_INIT_JOYSTICK | SDL_INIT_HAPTIC | SDL_INIT_GAMEPAD);
  }

 private:
  std::string folder_;
  std::unique_ptr<VirtualGamepad> pad_;
};

// Made of the pad's name and its vendor and product numbers in hexadecimal, as mapping_file_name()
// builds it.
constexpr const char* kMappingFile = "Test Pad_12AB_00CD.controller";
constexpr const char* kKeyFile = "keyboard_bindings.dat";

// Searches the slots of port 0 for the one that feeds the given console button. Without such a
// slot, or with a count of 0, the answer is PAD_NATIVE_NONE.
u32 NativeOf(u16 padButton) {
  u32 count = 0;
  const PADButtonMapping* slots = PADGetButtonMappings(0, &count);
  for (u32 i = 0; i < count; ++i) {
    if (slots[i].padButton == padButton) return slots[i].nativeButton;
  }
  return PAD_NATIVE_NONE;
}

// Mappings that differ from the defaults in each of their parts.
void SaveOwnMapping() {
  u32 count = 0;
  // Only the call matters here; neither the slots nor the count are used.
  PADGetButtonMappings(0, &count);
  PADSetButtonMapping(0, {SDL_GAMEPAD_BUTTON_NORTH, PAD_BUTTON_A});
  // The direction is taken from a button, so the native axis is -1. That is the -1 which Loaded()
  // reports.
  const PADAxisMapping axis = {-1, 1, SDL_GAMEPAD_BUTTON_WEST, PAD_AXIS_LEFT_X_POS};
  PADSetAxisMapping(0, &axis);
  PADGetDeadZones(0)->stickDeadZone = 1234;
  PADSetRumbleIntensity(0, 11, 22);
  PADSetKeyboardActive(3, true);
  PADSetKeyButtonBinding(3, {SDL_SCANCODE_J, PAD_BUTTON_A});
  PADSetKeyAxisBinding(3, {SDL_SCANCODE_K, PAD_AXIS_LEFT_X_POS});
  PADSerializeMappings();
}

// Puts one value from each part of port 0's mapping into a line, so that a case can show which
// parts survived. SaveOwnMapping() gives "3 -1 1234 11", where 3 is SDL's north button; the
// defaults give "0 0 8000 32767".
std::string Loaded() {
  u32 count = 0;
  const PADAxisMapping* axes = PADGetAxisMappings(0, &count);
  u16 low = 0, high = 0;
  PADGetRumbleIntensity(0, &low, &high);
  return fmt::format("{} {} {} {}", NativeOf(PAD_BUTTON_A), axes[0].nativeAxis,
                     PADGetDeadZones(0)->stickDeadZone, low);
}

TEST(ControllerFiles, KeepWhatIsWhole) {
  TemporaryFolder folder;
  {
    Session session(folder);
    SaveOwnMapping();
  }
  const std::string saved = ReadFile(folder / kMappingFile);
  // The places patched below are offsets into this exact layout, so a changed size must stop the
  // test first.
  ASSERT_EQ(saved.size(), 302u);
  struct Case {
    const char* name;
    size_t place;
    std::string bytes;
    const char* expected;  // A's button, first axis, dead zone, rumble
  };
  // A wrong mark or version discards the whole file, while a damaged field costs only its own
  // part. The dead zone 1234 is 0x04D2, low byte first; 0x80 in its high byte makes 0x80D2 =
  // 32978, more than a stick can reach, and 8000 returns while the rest stays.
  const Case cases[] = {
      {"as saved", 0, "", "3 -1 1234 11"},
      {"no such file", 0, "XTRL", "0 0 8000 32767"},
      {"a later version", 4, "\4", "0 0 8000 32767"},
      {"dead zone out of range", 35, "\x80", "3 -1 8000 11"},
      {"a button for nothing", 46, std::string(2, '\0'), "0 -1 1234 11"},
      {"an axis that no pad has", 138, "\6", "3 0 1234 11"},
  };
  for (const Case& c : cases) {
    // Each case damages a fresh copy, so that damage does not add up.
    std::string bytes = saved;
    bytes.replace(c.place, c.bytes.size(), c.bytes);
    WriteFile(folder / kMappingFile, bytes);
    Session session(folder);
    EXPECT_EQ(Loaded(), c.expected) << c.name;
  }
  // The first 100 bytes still hold the dead zone and A's button. The axes, patched at 138 above,
  // and the rumble lie behind the cut and fall back to defaults.
  WriteFile(folder / kMappingFile, saved.substr(0, 100));
  Session session(folder);
  EXPECT_EQ(Loaded(), "3 0 1234 32767") << "cut off";
}

TEST(ControllerFiles, KeepOtherPortsOfTheAdapter) {
  TemporaryFolder folder;
  // A file with a 32-byte header and four records of 266 bytes, one per port. The length is given
  // because the text contains zeros, and the filler x makes any rewritten record show.
  std::string old = "CTRL" + std::string("\3\0\0\0\1", 5);
  old.resize(32 + 4 * 266, 'x');
  const char* name = "GameCube Controller_057E_0337.controller";
  Session session(folder);
  VirtualGamepad adapter({"GameCube Controller", 0x057E, 0x0337, {}});
  add_controller(adapter.id());
  // The session's own pad holds port 0, so the adapter must have landed on port 1 for the calls
  // and offsets below to mean anything.
  ASSERT_EQ(PADGetName(1), std::string("GameCube Controller"));
  EXPECT_TRUE(PADIsGCAdapter(1));
  WriteFile(folder / name, old);
  PADRestoreDefaultMapping(1);
  PADSerializeMappings();
  EXPECT_EQ(ReadFile(folder / name), old) << "nothing was changed";
  PADGetDeadZones(1)->stickDeadZone = 1;
  PADSerializeMappings();
  const std::string now = ReadFile(folder / name);
  ASSERT_EQ(now.size(), old.size());
  // Only port 1's record, bytes 298 to 563, may differ. The records before and behind it must come
  // through byte for byte, although this program never filled them.
  EXPECT_EQ(now.substr(32, 266), old.substr(32, 266));
  EXPECT_NE(now.substr(32 + 266, 266), old.substr(32 + 266, 266));
  EXPECT_EQ(now.substr(32 + 2 * 266), old.substr(32 + 2 * 266));
}

// Both pads have the same name and numbers and therefore one file. Only port 0 is changed, and the
// untouched mapping of port 1 must not overwrite it when both are saved.
TEST(ControllerFiles, TwoPadsOfOneModelShareOne) {
  TemporaryFolder folder;
  {
    Session session(folder);
    VirtualGamepad second;
    add_controller(second.id());
    u32 count = 0;
    PADGetButtonMappings(0, &count);
    PADGetButtonMappings(1, &count);
    PADSetButtonMapping(0, {SDL_GAMEPAD_BUTTON_NORTH, PAD_BUTTON_A});
    PADSerializeMappings();
  }
  Session session(folder);
  EXPECT_EQ(NativeOf(PAD_BUTTON_A), u32{SDL_GAMEPAD_BUTTON_NORTH});
}

TEST(ControllerFiles, KeysKeepWhatIsWhole) {
  TemporaryFolder folder;
  {
    Session session(folder);
    SaveOwnMapping();
  }
  const std::string saved = ReadFile(folder / kKeyFile);
  ASSERT_EQ(saved.size(), 740u);
  // The file is a 32-byte header and four records of 177 bytes, 740 in all; port 3, which
  // SaveOwnMapping() binds, starts at 563. Its first byte is the switch, with the buttons and then
  // the axes behind it.
  constexpr size_t kPort = 32 + 3 * 177;
  struct Case {
    const char* name;
    size_t place;
    const char* bytes;
    s32 buttonKey, axisKey;
    u8 active;
  };
  const Case cases[] = {
      {"as saved", 0, "", SDL_SCANCODE_J, SDL_SCANCODE_K, 1},
      {"buttons damaged", kPort + 5, "\x55", -1, SDL_SCANCODE_K, 1},
      {"axes damaged", kPort + 101, "\x55", SDL_SCANCODE_J, -1, 1},
      {"another version's switch", kPort, "\2", SDL_SCANCODE_J, SDL_SCANCODE_K, 2},
      {"no such file", 0, "XBND", -1, -1, 0},
      {"a later version", 4, "\4", -1, -1, 0},
  };
  for (const Case& c : cases) {
    std::string bytes = saved;
    // strlen() gives the length of the patch, so a patch here cannot contain a zero byte.
    bytes.replace(c.place, std::strlen(c.bytes), c.bytes);
    WriteFile(folder / kKeyFile, bytes);
    Session session(folder);
    PADStatus status[kPadPorts];
    PADRead(status);  // a game that reads before anybody asked for the bindings
    EXPECT_EQ(port_keys(3).buttons[0].key, c.buttonKey) << c.name;
    EXPECT_EQ(port_keys(3).axes[0].key, c.axisKey) << c.name;
    EXPECT_EQ(port_keys(3).active, c.active) << c.name;
  }
}

TEST(ControllerFiles, PortsAreReadWholeOrNotAtAll) {
  PortPreferences ports;
  ports[0] = {PortPreference::kOwned, {"0123", "ab12", "/dev/x", 2}};
  ports[2].state = PortPreference::kLeftEmpty;
  const std::string bytes = format_port_preferences(ports);
  // Bytes behind the last record are ignored, whereas the loop below shows that a text short by
  // even one byte is refused.
  const auto read = parse_port_preferences(bytes + "more");
  ASSERT_TRUE(read);
  EXPECT_EQ((*read)[0].owner.path, "/dev/x");
  EXPECT_EQ((*read)[0].owner.connectSlot, 2);
  EXPECT_EQ((*read)[2].state, PortPreference::kLeftEmpty);
  for (size_t size = 0; size < bytes.size(); ++size) {
    EXPECT_FALSE(parse_port_preferences(bytes.substr(0, size))) << size;
  }
  // The older record: a state byte, then two strings, each behind a four-byte length. That makes 1
  // + 4 + 4 + 4 = 13 bytes with "guid" and an empty string, and 9 for an empty port. It knows no
  // connect slot, which is read as -1.
  const std::string record("\2\4\0\0\0guid\0\0\0\0", 13);
  const std::string none(9, '\0');
  const auto second =
      parse_port_preferences(std::string("CPRT\2\0\0\0", 8) + record + none + none + none);
  ASSERT_TRUE(second) << "the version before";
  EXPECT_EQ((*second)[0].owner.guid, "guid");
  EXPECT_EQ((*second)[0].owner.connectSlot, -1);
  std::string tooLong = bytes;
  // Place 9, after eight bytes of header and one of state, holds the length of the first string.
  // It becomes 0x0101 = 257, and 300 more bytes follow, so the refusal is due to the length and
  // not to a text that ends early.
  tooLong.replace(9, 4, std::string("\1\1\0\0", 4));
  EXPECT_FALSE(parse_port_preferences(tooLong + std::string(300, 'x')));
}

TEST(ControllerFiles, StrongerClaimsWin) {
  // Bluetooth and cable of one model, another model.
  const std::string radio = "050000004c050000c405000000010000";
  const std::string cable = "030000004c050000c405000000010000";
  const std::string other = "030000005e040000c405000000010000";
  struct Case {
    const char* name;
    ControllerIdentity owner, controller;
    s32 expected;
  };
  // The same model counts 2, the same slot 3, the same path 4 whatever the slot, and the same
  // serial 5; "1a" and "1-A" are equal. A serial that differs or has gone rules the pad out even
  // on the same path. Over another connection the serial alone still counts 1, but not for another
  // vendor's pad.
  const Case cases[] = {
      {"only the model", {cable, "", "", -1}, {cable, "", "/a", 0}, 2},
      {"its seat too", {cable, "", "/b", 0}, {cable, "", "/a", 0}, 3},
      {"its socket too", {cable, "", "/a", 1}, {cable, "", "/a", 0}, 4},
      {"all", {cable, "1a", "/a", 0}, {cable, "1-A", "/a", 0}, 5},
      {"another serial", {cable, "1a", "/a", 0}, {cable, "2a", "/a", 0}, 0},
      {"no serial any more", {cable, "1a", "/a", 0}, {cable, "", "/a", 0}, 0},
      {"by radio now", {cable, "1a", "/a", 0}, {radio, "1a", "", 0}, 1},
      {"another model's serial", {cable, "1a", "/a", 0}, {other, "1a", "", 0}, 0},
      {"nobody", {"", "", "", -1}, {"", "", "", 0}, 0},
  };
  for (const Case& c : cases)
    EXPECT_EQ(claim_strength(c.owner, c.controller), c.expected) << c.name;
}

TEST(ControllerFiles, StayInTheirFolder) {
  EXPECT_EQ(mapping_file_name("Pad", 0x12AB, 0xCD), "Pad_12AB_00CD.controller");
  // Separators and the line break become underscores. The dots may stay, since without a separator
  // they cannot lead out of the folder.
  EXPECT_EQ(mapping_file_name("../../a\\b\n", 1, 2), ".._.._a_b__0001_0002.controller");
}

// What a child process does to the files until it ends or is killed.
template <class Work>
pid_t StartChild(Work work) {
  // The parent gets the child's number at once. The child leaves through _exit(), so it neither
  // runs on into the remaining tests nor performs the parent's cleanup at exit.
  const pid_t child = fork();
  if (child != 0) return child;
  work();
  _exit(0);
}

TEST(ControllerFiles, SurviveAFullDisc) {
  TemporaryFolder folder;
  {
    Session session(folder);
    SaveOwnMapping();
    PADSetPortForIndex(0, 2);
  }
  const char* files[] = {kMappingFile, kKeyFile, "controller_ports.dat"};
  std::string before[3];
  for (int i = 0; i < 3; ++i) before[i] = ReadFile(folder / files[i]);
  const pid_t child = StartChild([&] {
    // Writing past the limit raises SIGXFSZ, which would end the process. Ignored, it lets the
    // write fail with an error, as on a full disc. Limit and signal setting die with the child.
    signal(SIGXFSZ, SIG_IGN);
    const rlimit full = {16, 16};
    setrlimit(RLIMIT_FSIZE, &full);
    Session session(folder);
    PADRestoreDefaultMapping(2);
    PADClearKeyBindings(3);
    PADSerializeMappings();
    PADSetPortForIndex(0, 1);
  });
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(ReadFile(folder / files[i]), before[i]) << files[i];
  // Just the three files may remain, so a failed save must not leave a half-written one beside
  // them.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 3);
}

TEST(ControllerFiles, SurviveAKill) {
  TemporaryFolder folder;
  for (int round = 0; round < 20; ++round) {
    const pid_t child = StartChild([&] {
      Session session(folder);
      while (true) {
        SaveOwnMapping();
        PADSetPortForIndex(0, 0);
      }
    });
    // A busy machine needs longer to start the first one.
    const auto isWriting = [&] { return std::filesystem::exists(folder / "controller_ports.dat"); };
    // Waits up to ten seconds for the first save. In later rounds the file is usually there
    // already, and the wait ends at once.
    for (int i = 0; i < 10'000 && !isWriting(); ++i) usleep(1'000);
    // From 50 to 107 ms, so that the kills fall on different moments of the endless saving.
    usleep(50'000 + 3'000 * static_cast<useconds_t>(round));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    // An empty result passes, because the kill may come before a file was first saved. Any other
    // size would be a file caught half written.
    const auto whole = [&](const char* file, size_t size) {
      const std::string bytes = ReadFile(folder / file);
      return bytes.empty() || bytes.size() == size;
    };
    EXPECT_TRUE(whole(kMappingFile, 302));
    EXPECT_TRUE(whole(kKeyFile, 740));
    const std::string ports = ReadFile(folder / "controller_ports.dat");
    EXPECT_TRUE(ports.empty() || parse_port_preferences(ports));
  }
  // Without this, the test would also pass if no round had ever saved anything.
  EXPECT_FALSE(ReadFile(folder / "controller_ports.dat").empty());
}

}  // namespace
