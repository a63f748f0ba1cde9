/*
 * Lays two code tables and a format into the game's memory, asks the console five questions, and
 * passes the answers to the game's report call in the order the format names them.
 */
#include "console.h"

#include "drifmoor/os/entries.h"
#include "program.h"

namespace {

constexpr u32 kFormat = kGameData + 0x5000;
constexpr u32 kSerial = kGameData + 0x5100;

// The game's own tables of codes, each entry a number and a text.
void StoreCodeTables() {
  constexpr u32 kAreas = 0x8029CEB0;
  constexpr u32 kRegions = 0x8029CEF8;
  u32 entry = kAreas;
  // The texts are split after \x02 and \x04 because the E that follows would count as another
  // hexadecimal digit.
  for (const std::string_view area : {"\x01USA",
                                      "\x02"
                                      "EUR",
                                      "\xFF"}) {
    StoreText(entry, area);
    // One byte for the number, three for the letters and one for a closing zero.
    entry += 5;
  }
  entry = kRegions;
  for (const std::string_view region : {"\x03US",
                                        "\x04"
                                        "EU",
                                        "\xFF"}) {
    StoreText(entry, region);
    entry += 4;
  }
}

}  // namespace

void AskAboutConsole() {
  StoreCodeTables();
  StoreText(kFormat, "console: wide=%d area=%d region=%d code=%s serial=%d");
  const u32 serial = func_801B2460(kSerial);
  Call(func_801A25D0, {kFormat, func_801B1BE4(), static_cast<u32>(func_801B23A0()),
                       static_cast<u32>(func_801B24C8()), func_801B2424(), serial});
}
