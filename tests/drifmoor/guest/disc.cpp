/*
 * Reads 0x1000 bytes of the disc's first file from 0x40 onwards, saves as many as arrived, and
 * unpacks two small streams written by hand, one of them damaged.
 */
#include "disc.h"

#include "drifmoor/dvd/entries.h"
#include "drifmoor/nand/entries.h"
#include "drifmoor/os/entries.h"
#include "program.h"

namespace {

constexpr u32 kData = kGameData + 0xA000;
constexpr u32 kDiscFile = kData;
constexpr u32 kSavedFile = kData + 0x100;
constexpr u32 kPath = kData + 0x200;
constexpr u32 kFormat = kData + 0x240;
constexpr u32 kPacked = kData + 0x300;
constexpr u32 kText = kData + 0x400;
constexpr u32 kBytes = kData + 0x1000;

u32 Unpack(u32 length, std::string_view stream) {
  StoreText(kPacked, "Yaz0");
  Memory::Write32(kPacked + 4, length);
  for (u32 i = 0; i < stream.size(); ++i) {
    Memory::Write8(kPacked + 16 + i, static_cast<u8>(stream[i]));
  }
  return static_cast<u32>(func_80218C2C(kPacked, kText));
}

}  // namespace

void ReadDisc() {
  constexpr u32 kLength = 0x1000, kOffset = 0x40;
  func_8015EA1C();
  // The word at 0x80000038 points to the disc's file table. Its first 12 bytes describe the root,
  // so the next entry is taken, with the disc offset at + 4.
  const u32 firstFile = Memory::Read32(0x80000038) + 12;
  Memory::Write32(kDiscFile + 0x30, Memory::Read32(firstFile + 4));
  const s32 read = func_8015E834(kDiscFile, kBytes, kLength, kOffset);
  StoreText(kPath, "from_disc.bin");
  func_8019C800(kPath, kSavedFile, 2);
  func_8019B884(kSavedFile, kBytes, static_cast<u32>(read));
  func_8019CA80(kSavedFile);

  // "fire", then all of it again from four bytes before.
  StoreText(kFormat, "disc: %d bytes read, %d unpacked: %s");
  // 0xF0 marks four plain bytes; 0x60 0x03 then copies 6 + 2 bytes from 3 + 1 back, 12 in all.
  const u32 unpacked = Unpack(12, std::string_view("\xF0"
                                                   "fire\x60\x03",
                                                   7));
  Call(func_801A25D0, {kFormat, static_cast<u32>(read), unpacked, kText});
}

// The first token already copies, 3 bytes from 1 back, before there is any output.
void UnpackDamage() { Unpack(9, std::string_view("\0\x10\0", 3)); }
