/*
 * Derives the running title's id from the game code in guest memory, and a data folder path from
 * an id. Nothing is cached, so each call sees what memory holds then.
 */
#include "ios/title_identity.h"

#include <fmt/format.h>

#include "guest_memory.h"

namespace {

constexpr u32 kGameCodeAddress = 0x80000000;
constexpr u32 kFallbackCode = 0x5156384B;  // "QV8K"
constexpr u64 kGames = u64{0x00010000} << 32;

bool IsLetterOrDigit(u8 character) {
  return (character >= '0' && character <= '9') || (character >= 'A' && character <= 'Z') ||
         (character >= 'a' && character <= 'z');
}

}  // namespace

u32 CurrentVrkTitleIdLo() {
  if (!Memory::Contains(kGameCodeAddress, 4)) return kFallbackCode;
  const u32 code = Memory::Read32(kGameCodeAddress);
  // One byte that is no letter or digit, such as a zero in unfilled memory, rejects the whole
  // code.
  for (int shift = 0; shift < 32; shift += 8) {
    if (!IsLetterOrDigit(static_cast<u8>(code >> shift))) return kFallbackCode;
  }
  return code;
}

u64 CurrentVrkTitleId() { return kGames | CurrentVrkTitleIdLo(); }

// 0x000100005156384B gives "/title/00010000/5156384b/data".
std::string TitleDataFolder(u64 titleId) {
  return fmt::format("/title/{:08x}/{:08x}/data", titleId >> 32, titleId & 0xFFFFFFFF);
}
