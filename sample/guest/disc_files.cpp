// Finds files in the disc's table and reads them.
#include "disc_files.h"

#include "io_requests.h"
#include "result_block.h"

namespace {

// The console leaves the table's address in this word; without it, it lies at the end of memory.
constexpr u32 kTableWord = 0x80000038;
constexpr u32 kDefaultTable = 0x97DC0000;
constexpr u32 kRowSize = 12;  // kind and name, place, size

bool SameText(u32 a, u32 b) {
  for (; lbz(a) == lbz(b); ++a, ++b) {
    if (lbz(a) == 0) return true;
  }
  return false;
}

}  // namespace

// r3 = a file's name. r3 = its place on the disc in words, 0 when there is none; r4 = its size
G(80012640) {
  const u32 name = r(3);
  const u32 given = lw(kTableWord);
  const u32 table = given != 0 ? given : kDefaultTable;
  const u32 rows = lw(table + 8);
  const u32 names = table + rows * kRowSize;
  for (u32 row = table + kRowSize; row < names; row += kRowSize) {
    const u32 kindAndName = lw(row);
    if (kindAndName >> 24 != 0 || !SameText(names + kindAndName, name)) continue;
    r(3) = lw(row + 4);
    r(4) = lw(row + 8);
    return;
  }
  r(3) = r(4) = 0;
}

// Reads r5 bytes from place r4 to memory at r3. r3 = 1: done
G(80012650) {
  constexpr u32 kReadCommand = 0x71;
  constexpr u32 kCommandBlock = 0x20;
  const Frame frame(c, 0x20);
  const u32 destination = r(3);
  const u32 length = r(5);
  const u32 block = Io::OwnPlace() + Io::kInput;
  sw(block, kReadCommand << 24);
  sw(block + 4, length);
  sw(block + 8, r(4));
  r(3) = Io::Request(c, IoCommand::kIoctl, lw(Io::kDiscDrive),
                     {kReadCommand, block, kCommandBlock, destination, length});
  if (r(3) == 1) sw(Result::kDiscBytes, lw(Result::kDiscBytes) + length);
}

// Loads file r3 to r4. r3 = its size, 0 when it can't be had
G(80012664) {
  const Frame frame(c, 0x20);
  const u32 destination = r(4);
  CALL(80012640);
  const u32 size = r(4);
  if (r(3) == 0) return;
  r(4) = r(3);
  r(5) = size;
  r(3) = destination;
  CALL(80012650);
  r(3) = r(3) == 1 ? size : 0;
}

// The loader thread: brings the art into memory while the game goes on.
G(80012660) {
  const Frame frame(c, 0x20);
  r(3) = kAssetsName;
  r(4) = Disc::kAssets;
  CALL(80012664);
  sw(Disc::kAssetsLoaded, r(3));
}
