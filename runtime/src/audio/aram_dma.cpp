/*
 * Emulates the registers of a memory DMA that finishes within the store that starts it. Address
 * writes are only stored; a length write runs Copy at once, so both addresses must be set before
 * it. Copy then moves the registers on and tells the DSP control register that the transfer is
 * over. An address that belongs to no register here gives no value or false.
 */
#include "audio/aram_dma.h"

#include <cstdio>
#include <mutex>
#include <vector>

#include "audio/dsp_registers.h"
#include "guest_memory.h"

namespace {

constexpr u32 kInfo = 0xCC005012;
constexpr u32 kMainAddress = 0xCC005020;
constexpr u32 kAramAddress = 0xCC005024;
constexpr u32 kLength = 0xCC005028;

constexpr u32 kFromAram = 0x80000000;  // the direction, in the length register
// Also drops the high bits: length 0x80000045 copies 0x40 bytes, and main address 0x80001234
// becomes 0x1220.
constexpr u32 kBlocks = 0x03FFFFE0;    // whole blocks of 32 bytes
constexpr u32 kAramBase = 0x10000000;

u16 g_info = 0;
u32 g_mainAddress = 0;
u32 g_aramAddress = 0;
u32 g_length = 0;

void Copy() {
  const u32 length = g_length & kBlocks;
  if (length == 0) return;  // nothing to copy, and no interrupt
  const u32 main = g_mainAddress & kBlocks;
  const u32 aram = g_aramAddress & kBlocks;
  // Both ranges are checked before a byte moves, so after this throw the registers still hold what
  // was written and no completion is signalled.
  if (!Memory::Contains(main, length) || !Memory::Contains(kAramBase + aram, length)) {
    throw Memory::AccessViolation(main, length, "invalid Kelvane ARAM DMA range");
  }
  const bool fromAram = (g_length & kFromAram) != 0;
  const u32 source = fromAram ? kAramBase + aram : main;
  const u32 destination = fromAram ? main : kAramBase + aram;

  // The ranges may overlap, and each store must pass the guard of guest code.
  std::vector<u8> bytes(length);
  for (u32 i = 0; i < length; ++i) bytes[i] = Memory::Read8(source + i);
  for (u32 i = 0; i < length; ++i) Memory::Write8(destination + i, bytes[i]);

  // The addresses now stand behind the copied blocks, so another length write alone continues
  // there.
  g_mainAddress = main + length;
  g_aramAddress = aram + length;
  // The count reads back as zero, while the direction bit stays.
  g_length &= kFromAram;
  {
    const std::lock_guard lock(g_kelvaneDspMutex);
    g_kelvaneDspControl.FinishAramDma();
  }
  std::fprintf(stderr, "[audio] [kelvane-aram-dma] source=0x%x destination=0x%x length=0x%x\n",
               source, destination, length);
}

}  // namespace

std::optional<u16> ReadKelvaneAram16(u32 address) {
  if (address == kInfo) return g_info;
  return std::nullopt;
}

bool WriteKelvaneAram16(u32 address, u16 value) {
  if (address != kInfo) return false;
  g_info = value & 0x7F;
  return true;
}

std::optional<u32> ReadKelvaneAram32(u32 address) {
  switch (address) {
    case kMainAddress: return g_mainAddress;
    case kAramAddress: return g_aramAddress;
    case kLength: return g_length;
    default: return std::nullopt;
  }
}

bool WriteKelvaneAram32(u32 address, u32 value) {
  switch (address) {
    case kMainAddress: g_mainAddress = value; return true;
    case kAramAddress: g_aramAddress = value; return true;
    case kLength:
      g_length = value;
      Copy();
      return true;
    default: return false;
  }
}

void ResetKelvaneAram() {
  g_info = 0;
  g_mainAddress = g_aramAddress = g_length = 0;
}
