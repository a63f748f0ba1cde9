/*
 * Reads the pads, asks for one sample of the first remote, and hands what it learns to the game's
 * report call.
 */
#include "controllers.h"

#include "drifmoor/os/entries.h"
#include "drifmoor/pads/entries.h"
#include "program.h"

namespace {

constexpr u32 kData = kGameData + 0x9000;
constexpr u32 kPads = kData;  // four records of 12 bytes
constexpr u32 kRemote = kData + 0x40;
constexpr u32 kFormat = kData + 0x200;

}  // namespace

void AskForControllers() {
  func_801AF2F0();
  func_801BF5C4();
  func_801AF44C(kPads);
  // Byte 10 of the record is signed: 0xFF has to print as -1, not 255.
  const s32 pad = static_cast<s8>(Memory::Read8(kPads + 10));
  StoreText(kFormat, "controllers: pad %d, %d samples of a remote, which is %d");
  Call(func_801A25D0, {kFormat, static_cast<u32>(pad), func_80197380(0, kRemote, 1),
                       static_cast<u32>(func_801C0990(0, 0))});
}
