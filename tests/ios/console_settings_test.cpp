/*
 * Checks how the console's settings are encoded, read back, judged and created. Images from the
 * encoder, and texts scrambled by the test's own code, are written below a temporary root, from
 * which Settings::Read has to give the same names and values. Settings::Ensure makes the file
 * once, with a serial taken from the clock, and leaves a file that is already there as it is, even
 * a damaged one.
 */
#include "ios/console_settings.h"

#include <gtest/gtest.h>

#include <set>

#include "tests/support/temporary_folder.h"

namespace {

using Settings = RuntimeNandSettings;

std::string Encoded(const std::string& serial) {
  const auto image = Settings::EncodeNew(serial);
  return image ? std::string(image->begin(), image->end()) : "";
}

// The console's scrambling, bit by bit as its documentation tells it.
std::string Scramble(std::string text) {
  text.resize(256);
  u32 key = 0x73B5DBFA;
  for (char& character : text) {
    // Only the key's lowest byte is used, and the key turns left by one bit after each character:
    // FA, then F4. An A (41) at the start becomes BB.
    character = static_cast<char>(character ^ static_cast<char>(key));
    key = (key << 1) | (key >> 31);
  }
  return text;
}

class ConsoleSettings : public testing::Test {
 protected:
  void Write(const std::string& bytes) { WriteFile(Settings::FilePath(root_.Path()), bytes); }
  std::optional<Settings::Map> Read() { return Settings::Read(root_.Path()); }
  TemporaryFolder root_;
};

TEST_F(ConsoleSettings, EveryNewFileReadsBack) {
  const Settings::Map expected = {{"AREA", "EUR"},    {"MODEL", "RVL-001(EUR)"}, {"DVD", "0"},
                                  {"MPCH", "0x7FFE"}, {"CODE", "LEH"},           {"VIDEO", "PAL"},
                                  {"GAME", "EU"}};
  // Many serials, since a byte of zero in the scrambled text moves a line.
  std::set<size_t> lengths;
  for (int i = 0; i < 200; ++i) {
    const std::string serial = Settings::GenerateSerial(1'700'000'000 + i * 1'234'567);
    const std::string bytes = Encoded(serial);
    ASSERT_EQ(bytes.size(), 256u);
    // The first zero ends the scrambled text, so nothing but zeros may follow it.
    const size_t end = bytes.find('\0');
    lengths.insert(end);
    EXPECT_EQ(bytes.find_first_not_of('\0', end), std::string::npos) << serial;
    Write(bytes);
    Settings::Map all = expected;
    all["SERNO"] = serial;
    ASSERT_EQ(Read(), all) << serial;
  }
  EXPECT_GT(lengths.size(), 1u) << "no line was ever moved";
}

TEST_F(ConsoleSettings, ReadsAFileOfARealConsole) {
  // A line without a name or without an equals sign is skipped, a value begins behind the first
  // equals sign, the first of two AREA lines counts, and what follows the 256 bytes is ignored.
  Write(Scramble("AREA=USA\r\n=none\r\nno value\r\nCODE=LU\r\nA=b=c\r\nAREA=JPN\r\n") + "more");
  EXPECT_EQ(Read(), (Settings::Map{{"AREA", "USA"}, {"CODE", "LU"}, {"A", "b=c"}}));
  // One byte short of the full size is refused, even though the line itself is whole.
  Write(Scramble("AREA=USA").substr(0, 255));
  EXPECT_FALSE(Read());
}

TEST(ConsoleIdentity, NeedsAllFourFields) {
  const Settings::Map good = {
      {"SERNO", "123456789"}, {"CODE", "LEH"}, {"AREA", "EUR"}, {"GAME", "EU"}};
  EXPECT_TRUE(Settings::HasIdentity(good));
  const std::pair<const char*, const char*> bad[] = {
      {"SERNO", ""}, {"SERNO", "1234567890"}, {"SERNO", "000"}, {"SERNO", "12a"},
      {"CODE", ""},  {"CODE", "ABCDEF"},      {"AREA", "EURO"}, {"GAME", "EUR"}};
  for (const auto& [name, value] : bad) {
    // Each case changes a single field in a fresh copy, so a refusal can only come from that
    // field.
    Settings::Map changed = good;
    changed[name] = value;
    EXPECT_FALSE(Settings::HasIdentity(changed)) << name << "=" << value;
    changed.erase(name);
    EXPECT_FALSE(Settings::HasIdentity(changed)) << name;
  }
}

TEST_F(ConsoleSettings, AreCreatedOnceAndNeverRepaired) {
  std::string message;
  EXPECT_FALSE(Settings::Ensure(root_.Path(), message, -1));
  EXPECT_EQ(message, "Cannot initialize NAND settings: invalid system clock");
  // The serial is made of the clock's last nine digits, as 700000123 below. Here they are all
  // zeros, and a serial of zeros is no identity.
  EXPECT_FALSE(Settings::Ensure(root_.Path(), message, 1'000'000'000));

  EXPECT_TRUE(Settings::Ensure(root_.Path(), message, 1'700'000'123));
  // A later clock changes nothing; the serial stays that of the first call.
  EXPECT_TRUE(Settings::Ensure(root_.Path(), message, 1'800'000'000));
  EXPECT_EQ(Read()->at("SERNO"), "700000123");
  const std::filesystem::directory_iterator files(Settings::FilePath(root_.Path()).parent_path());
  EXPECT_EQ(std::distance(begin(files), end(files)), 1);  // nothing temporary is left

  Write("damaged");
  EXPECT_FALSE(Settings::Ensure(root_.Path(), message, 1'700'000'123));
  EXPECT_EQ(message,
            "Existing NAND setting.txt is unreadable or invalid; restore it from this console's "
            "backup");
  EXPECT_EQ(ReadFile(Settings::FilePath(root_.Path())), "damaged");
}

}  // namespace
