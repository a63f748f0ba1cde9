/*
 * Writes a save, closes it and moves it into a new folder, then opens it at its new path and reads
 * as many bytes as its length says. Each step needs the one before.
 */
#include "files.h"

#include "drifmoor/nand/entries.h"
#include "drifmoor/os/entries.h"
#include "program.h"

namespace {

constexpr u32 kData = kGameData + 0x6000;
constexpr u32 kPath = kData;
constexpr u32 kFolder = kData + 0x40;
constexpr u32 kFormat = kData + 0x80;
constexpr u32 kFile = kData + 0x100;
constexpr u32 kBytes = kData + 0x200;
constexpr u32 kReadBack = kData + 0x240;
constexpr u32 kLength = kData + 0x280;

constexpr u32 kRead = 1, kWrite = 2;

}  // namespace

void KeepProgress() {
  func_8019E18C();
  StoreText(kPath, "progress.sav");
  StoreText(kFolder, "kept");
  StoreText(kBytes, "level 7");
  func_8019B43C(kPath);
  func_8019CB74(kPath, kFile, kWrite);
  func_8019B884(kFile, kBytes, 7);
  func_8019CF28(kFile);
  func_8019BBE0(kFolder);
  func_8019BEE8(kPath, kFolder);

  StoreText(kPath, "kept/progress.sav");
  func_8019C800(kPath, kFile, kRead);
  func_8019BF4C(kFile, kLength);
  // The seven bytes were saved without a closing zero, so %s relies on one already standing behind
  // them.
  func_8019B7A4(kFile, kReadBack, Memory::Read32(kLength));
  func_8019CA80(kFile);
  StoreText(kFormat, "progress: %d bytes, %s");
  Call(func_801A25D0, {kFormat, Memory::Read32(kLength), kReadBack});
}
