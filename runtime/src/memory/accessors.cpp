// The memory accesses that are too rare or too long to be compiled into their callers.

#include "guest_memory.h"
#include "memory/executable_ranges.h"

namespace MemoryInline {

// Looks for the host address of a store in a MiB that isn't open as a whole. If the MiB has a
// sparse table, that decides for each 4 KiB page, otherwise the page table's valid length does.
// Null means that there is no direct way.
u8* WritableHostOfMixedSlice(u32 address, u32 size) {
  const u32 offset = address & (kSliceSize - 1);
  u8* host = nullptr;
  if (const s64* pages = g_sparseWritablePageTables[address >> 20]) {
    // For 0x80345678 the MiB is 0x803, the offset 0x45678 and the page index 0x45.
    const s64 bias = pages[offset >> 12];
    if (bias == 0) return nullptr;
    host = HostFromBias(bias, address);
  } else {
    const PageTableEntry& slice = g_pageTable[address >> 20];
    // The last byte counts, too: with 0x10000 valid bytes, 4 bytes at offset 0xFFFE would end at
    // 0x10002 and are refused.
    if (slice.host == nullptr || offset + size > slice.validBytes) return nullptr;
    host = slice.host + offset;
  }
  // A store can begin in an open page and end in a guarded one: 4 bytes at 0x80004FFE reach
  // 0x80005001, so pages 0x80004 and 0x80005 are both looked up.
  const u32 lastPage = (address + size - 1) >> 12;
  const bool guarded = RecompMod::g_executableWriteGuardPages[address >> 12] != 0 ||
                       RecompMod::g_executableWriteGuardPages[lastPage] != 0;
  return guarded ? nullptr : host;
}

template <typename T>
T ReadFromMixedSlice(u32 address) {
  const PageTableEntry& slice = g_pageTable[address >> 20];
  const u32 offset = address & (kSliceSize - 1);
  // Direct only if the value ends within the valid bytes and no waiting deferred read touches the
  // MiB, since its bytes may not exist yet.
  if (offset + sizeof(T) <= slice.validBytes && g_deferredReadCoveredPages[address >> 20] == 0) {
    return LoadBigEndian<T>(slice.host + offset);
  }
  return ReadSlow<T>(address);
}
// The template's body is in this file alone, so a width that other files call has to be
// instantiated here, or linking fails.
template u8 ReadFromMixedSlice<u8>(u32);
template u16 ReadFromMixedSlice<u16>(u32);
template u32 ReadFromMixedSlice<u32>(u32);
template u64 ReadFromMixedSlice<u64>(u32);

template <typename T>
void WriteToMixedSlice(u32 address, T value) {
  u8* host = WritableHost<sizeof(T)>(address);
  if (host == nullptr) return WriteSlow<T>(address, value);
  StoreBigEndian<T>(host, value);
}
template void WriteToMixedSlice<u8>(u32, u8);
template void WriteToMixedSlice<u16>(u32, u16);
template void WriteToMixedSlice<u32>(u32, u32);
template void WriteToMixedSlice<u64>(u32, u64);

template <typename T>
T ReadCheckedRam(u32 address) {
  // Comes before the load, because the producer of a waiting range has to fill it first. If that
  // fails, this throws and nothing is loaded.
  ResolveDeferredReads(address, sizeof(T));
  return LoadBigEndian<T>(Memory::GetPointer(address, sizeof(T)));
}
template u8 ReadCheckedRam<u8>(u32);
template u16 ReadCheckedRam<u16>(u32);
template u32 ReadCheckedRam<u32>(u32);
template u64 ReadCheckedRam<u64>(u32);

template <typename T>
void WriteCheckedRam(u32 address, T value) {
  // Asked before the store: a forbidden one ends the process while the old bytes are still in
  // place.
  RecompMod::HandleExecutableWrite(address, sizeof(T), value);
  StoreBigEndian<T>(Memory::GetPointer(address, sizeof(T)), value);
}
template void WriteCheckedRam<u8>(u32, u8);
template void WriteCheckedRam<u16>(u32, u16);
template void WriteCheckedRam<u32>(u32, u32);
template void WriteCheckedRam<u64>(u32, u64);

template <typename T>
T ReadResolvedFallback(u32 address) {
  return Read<T>(address);
}
template u8 ReadResolvedFallback<u8>(u32);
template u16 ReadResolvedFallback<u16>(u32);
template u32 ReadResolvedFallback<u32>(u32);
template u64 ReadResolvedFallback<u64>(u32);

template <typename T>
void WriteResolvedFallback(u32 address, T value) {
  Write<T>(address, value);
}
template void WriteResolvedFallback<u8>(u32, u8);
template void WriteResolvedFallback<u16>(u32, u16);
template void WriteResolvedFallback<u32>(u32, u32);
template void WriteResolvedFallback<u64>(u32, u64);

// The float forms have slow paths of their own: registers refuse floats.

f32 ReadResolvedFallbackFloat32(u32 address) {
  const u8* host = ReadableHost(address);
  // Loaded as an integer, so that the bytes are in host order before the bits are taken as a
  // float.
  return host != nullptr ? std::bit_cast<f32>(LoadBigEndian<u32>(host)) : ReadFloat32Slow(address);
}

f64 ReadResolvedFallbackFloat64(u32 address) {
  const u8* host = ReadableHost(address);
  return host != nullptr ? std::bit_cast<f64>(LoadBigEndian<u64>(host)) : ReadFloat64Slow(address);
}

void WriteResolvedFallbackFloat32(u32 address, f64 value) { Memory::WriteFloat32(address, value); }

void WriteResolvedFallbackFloat64(u32 address, f64 value) {
  u8* host = WritableHost<8>(address);
  if (host == nullptr) return WriteFloat64Slow(address, value);
  StoreBigEndian<u64>(host, std::bit_cast<u64>(value));
}

}  // namespace MemoryInline

namespace Memory {

void WriteFloat32(u32 address, f64 value) {
  u8* host = MemoryInline::WritableHost<4>(address);
  if (host == nullptr) return MemoryInline::WriteFloat32Slow(address, value);
  // The value is brought down to its 32-bit form first and put into guest byte order after that.
  StoreBigEndian<u32>(host, MemoryInline::SingleStoreBits(value));
}

bool TryWrite32(u32 address, u32 value) noexcept {
  try {
    Write32(address, value);
    // Only an access violation becomes false. Another exception would leave a noexcept function
    // and so end the process.
    return true;
  } catch (const AccessViolation&) {
    return false;
  }
}

}  // namespace Memory
