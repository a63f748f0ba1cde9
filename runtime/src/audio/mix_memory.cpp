/*
 * Reaches guest memory by arithmetic on two cached host pointers, one for each main memory.
 * RefreshMixMemoryMap has to fill them first; until then lookups fail and the worker would skip
 * its accesses. The 16-bit and 32-bit accessors ask MixHost, and on null the thread decides: the
 * main thread falls back to Memory, the worker reads 0 or drops the write.
 */
#include "audio/mix_memory.h"

#include <atomic>
#include <cstdio>

#include "guest_memory.h"

namespace AxDspHle {

thread_local constinit bool t_onMixWorker = false;

namespace {

constexpr u32 kMem1Size = 0x1800000;
constexpr u32 kMem2Size = 0x8000000;

u8* g_mixMem1 = nullptr;
u8* g_mixMem2 = nullptr;

u8* WholeRegion(u32 address, u32 size) {
  return Memory::Contains(address, size) ? Memory::GetPointer(address, size) : nullptr;
}

void ReportSkippedAccess(u32 address, u32 size) {
  static std::atomic<bool> reported{false};
  if (reported.exchange(true)) return;
  std::fprintf(stderr,
               "[audio] worker skipped a guest access outside MEM1/MEM2 at 0x%08X (%u bytes)\n",
               address, size);
  std::fflush(stderr);
}

}  // namespace

void RefreshMixMemoryMap() {
  g_mixMem1 = WholeRegion(0x80000000, kMem1Size);
  g_mixMem2 = WholeRegion(0x90000000, kMem2Size);
}

bool MixMemoryIsMapped() { return g_mixMem1 != nullptr; }

u8* MixHost(u32 address, u32 size) {
  const u32 offset = address & 0x0FFFFFFF;
  u8* region = nullptr;
  u32 regionSize = 0;
  // Three top digits lead to the same memory: 0x80001000 and 0xC0001000 both end at g_mixMem1 +
  // 0x1000.
  switch (address >> 28) {
    case 0x0:
    case 0x8:
    case 0xC:
      region = g_mixMem1;
      regionSize = kMem1Size;
      break;
    case 0x1:
    case 0x9:
    case 0xD:
      region = g_mixMem2;
      regionSize = kMem2Size;
      break;
    default: break;
  }
  // The sum is made in 64 bits, so a huge size can't wrap around and pass. Two bytes at offset
  // 0x17FFFFF reach 0x1800001, one past the first memory, and give null.
  return region && u64{offset} + size <= regionSize ? region + offset : nullptr;
}

u16 MixRead16(u32 address) {
  if (const u8* host = MixHost(address, 2)) return LoadBigEndian<u16>(host);
  if (!t_onMixWorker) return Memory::Read16(address);
  ReportSkippedAccess(address, 2);
  return 0;
}

void MixWrite16(u32 address, u16 value) {
  if (u8* host = MixHost(address, 2)) return StoreBigEndian(host, value);
  if (!t_onMixWorker) return Memory::Write16(address, value);
  ReportSkippedAccess(address, 2);
}

void ReadGuestS32Buffer(u32 address, s32* samples, u32 count) {
  const u8* host = MixHost(address, count * 4);
  if (!host && t_onMixWorker) ReportSkippedAccess(address, count * 4);
  for (u32 i = 0; i < count; ++i) {
    if (host) {
      samples[i] = LoadBigEndian<s32>(host + i * 4);
    } else {
      samples[i] = t_onMixWorker ? 0 : static_cast<s32>(Memory::Read32(address + i * 4));
    }
  }
}

void WriteGuestS32Buffer(u32 address, const s32* samples, u32 count) {
  if (address == 0) return;
  u8* host = MixHost(address, count * 4);
  if (!host && t_onMixWorker) return ReportSkippedAccess(address, count * 4);
  for (u32 i = 0; i < count; ++i) {
    if (host) {
      StoreBigEndian(host + i * 4, samples[i]);
    } else {
      Memory::Write32(address + i * 4, static_cast<u32>(samples[i]));
    }
  }
}

u8 ReadSoundByte(u32 address) {
  // This mask spans exactly the second memory, so no offset can leave it. The one below spans 32
  // MB, more than the first memory has, hence the comparison there.
  if ((address & 0x10000000) != 0) return g_mixMem2 ? g_mixMem2[address & 0x7FFFFFF] : 0;
  const u32 offset = address & 0x1FFFFFF;
  return g_mixMem1 && offset < kMem1Size ? g_mixMem1[offset] : 0;
}

}  // namespace AxDspHle
