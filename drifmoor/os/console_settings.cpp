// What the game asks about the console it runs on: the player's configuration, and the identity in
// the console's own settings file.
#include <algorithm>
#include <cstdio>
#include <optional>
#include <string>

#include "config/user_config.h"
#include "drifmoor/os/functions.h"
#include "guest_memory.h"
#include "ios/console_settings.h"

namespace {

// The game's tables of codes: a number and a text with its zero byte, until the number 255.
struct CodeTable {
  u32 address;
  // The number, the text and its zero byte: 5 leaves room for three characters, 4 for two.
  u32 entrySize;
  // Bounds the search if the number 255 doesn't turn up.
  u32 entries;
};
constexpr CodeTable kAreas{0x8029CEB0, 5, 13};
constexpr CodeTable kRegions{0x8029CEF8, 4, 4};

// Answers the number in front of the matching text. It comes from one byte, so it can't be
// mistaken for the -1 that means not found.
s32 FindCode(const CodeTable& table, const std::string& code) {
  constexpr u8 kEnd = 255;
  const u32 textSize = table.entrySize - 1;
  for (u32 i = 0; i < table.entries; ++i) {
    const u32 entry = table.address + i * table.entrySize;
    if (!Memory::Contains(entry, table.entrySize)) return -1;
    const u8* bytes = Memory::GetPointer(entry, table.entrySize);
    if (bytes[0] == kEnd) return -1;
    // A longer code can't match, and comparing it would read beyond the entry: four characters and
    // a zero byte don't fit in the four bytes of an area's text.
    if (code.size() >= textSize) continue;
    // The zero byte is compared too, so that a code doesn't match an entry that merely begins with
    // it.
    if (std::equal(code.c_str(), code.c_str() + code.size() + 1, bytes + 1)) return bytes[0];
  }
  return -1;
}

std::optional<u32> SerialNumber(const std::string& digits) {
  // Nine digits reach 999999999 at most, which fits in 32 bits; ten could overflow.
  constexpr size_t kMostDigits = 9;
  if (digits.empty() || digits.size() > kMostDigits) return std::nullopt;
  u32 number = 0;
  for (const char digit : digits) {
    // One character that isn't a digit spoils the whole number. Leading zeros are lost: "0012"
    // becomes 12.
    if (digit < '0' || digit > '9') return std::nullopt;
    number = number * 10 + static_cast<u32>(digit - '0');
  }
  return number;
}

}  // namespace

u32 SCCheckStatus_HLE() { return 0; }
u32 SCGetEuRgb60Mode_HLE() { return 1; }

u32 SCGetAspectRatio_HLE() {
  const RuntimeUserConfig& config = RuntimeConfigFile::Get();
  // Either setting is enough for 1, the wide picture.
  return config.widescreen.Value() || config.force_16_9.Value();
}

s32 SCGetProductArea_HLE() {
  return FindCode(kAreas, RuntimeConsoleIdentity::Current().productArea);
}
s32 SCGetProductGameRegion_HLE() {
  return FindCode(kRegions, RuntimeConsoleIdentity::Current().gameRegion);
}

// Copies the text to a fixed place in guest memory and answers its address. Each call writes over
// the last text there. The answer is 0 when the text with its zero byte doesn't fit in guest
// memory.
u32 SCGetProductCode_HLE() {
  constexpr u32 kText = 0x803869E0;
  const std::string& code = RuntimeConsoleIdentity::Current().productCode;
  const size_t size = code.size() + 1;
  if (!Memory::Contains(kText, size)) return 0;
  for (u32 i = 0; i < size; ++i) Memory::Write8(kText + i, static_cast<u8>(code.c_str()[i]));
  return kText;
}

u32 SCGetProductSN_HLE(u32 result) {
  const std::optional<u32> number = SerialNumber(RuntimeConsoleIdentity::Current().serial);
  // Checked together before the write: an answer of 0 means that the game's word is untouched.
  if (!number || result == 0 || !Memory::Contains(result, 4)) return 0;
  Memory::Write32(result, *number);
  return 1;
}

u32 OS__IsTitleInstalled(u32 titleHigh, u32 titleLow) {
  std::fprintf(stderr, "[hle] CINS: OSIsTitleInstalled(0x%08X%08X) -> 1 (stubbed as installed)\n",
               titleHigh, titleLow);
  return 1;
}

u32 OS__CheckInstall(u32 blocks, u32 titleHigh, u32 titleLow, u32 result) {
  constexpr u32 kThereIsRoom = 3;
  std::fprintf(stderr, "[hle] OS__CheckInstall(blocks=%u, 0x%08X%08X) -> success (stubbed)\n",
               blocks, titleHigh, titleLow);
  // The verdict goes through the pointer, while the 0 returned below only says that the call
  // worked. A null pointer is allowed and just gets no verdict.
  if (result != 0) Memory::Write32(result, kThereIsRoom);
  return 0;
}
