// The fast ways into guest memory, small enough to be compiled into every caller, and the
// slow paths that decide whatever they can't.
//
// Three tables with an entry per MiB of guest addresses lead to host memory. An entry ("bias")
// is the host address of the MiB's first byte, minus its guest address, plus one; 0 means that
// there is no direct way. An access of up to 8 bytes may run from a MiB with a bias into the
// next one. The tables change only at start, when guest code is registered, and for lazily
// produced ranges, so lookups take no lock.
//
// Most host code wants the functions of guest_memory.h instead.
#pragma once

#include <bit>
#include <type_traits>

#include "known_singles.h"
#include "platform/big_endian.h"
#include "platform/types.h"

namespace RecompMod {

// A byte per 4 KiB page: 1 when the page holds guest code, so that stores need permission.
extern u8 g_executableWriteGuardPages[0x100000];

}  // namespace RecompMod

namespace MemoryInline {

inline constexpr u32 kSliceCount = 4096;
inline constexpr u32 kSliceSize = 0x100000;

// What part of a MiB lies in one mapped region, for regions that don't fill it.
struct PageTableEntry {
  u8* host;
  u32 validBytes;
};

extern PageTableEntry g_pageTable[kSliceCount];
extern s64 g_fullPageBias[kSliceCount];
extern s64 g_fullReadablePageBias[kSliceCount];  // 0 too where a lazily produced range lies
extern s64 g_fullWritablePageBias[kSliceCount];  // 0 too where guest code lies
// Null, or a bias for each of the 256 pages of a MiB that only partly holds guest code.
extern s64* g_sparseWritablePageTables[kSliceCount];
extern u8 g_deferredReadCoveredPages[kSliceCount];

// The 32 MiB where the console's hardware registers answer instead of memory.
[[gnu::always_inline]] constexpr bool IsRegisterWindow(u32 address) { return (address & 0xFE000000) == 0xCC000000; }
// Stores here feed the graphics processor.
[[gnu::always_inline]] constexpr bool IsGatherPipe(u32 address) { return (address & 0xFFFFFF00) == 0xCC008000; }

// ---- Slow paths: registers, lazily produced ranges, guest code, unmapped addresses.
// All may throw Memory::AccessViolation. Floats are bit patterns, never converted, but for
// WriteFloat32Slow, which stores a double as SingleStoreBits does.
u8 Read8Slow(u32 address);
u16 Read16Slow(u32 address);
u32 Read32Slow(u32 address);
u64 Read64Slow(u32 address);
f32 ReadFloat32Slow(u32 address);
f64 ReadFloat64Slow(u32 address);
void Write8Slow(u32 address, u8 value);
void Write16Slow(u32 address, u16 value);
void Write32Slow(u32 address, u32 value);
void Write64Slow(u32 address, u64 value);
void WriteFloat32Slow(u32 address, f64 value);
void WriteFloat64Slow(u32 address, f64 value);

// Where the slow paths go for an address outside the register window: produce what is still
// missing, ask the guard of guest code, then read or write. T is u8, u16, u32 or u64.
template <typename T>
T ReadCheckedRam(u32 address);
template <typename T>
void WriteCheckedRam(u32 address, T value);

// Produces every lazily produced range that overlaps the given one. Always true; throws
// Memory::AccessViolation when a producer fails. Its producers run without any lock held.
bool ResolveDeferredReads(u32 address, u64 size);

// ---- One element of a group of accesses by translated code, used when the group as a whole
// might leave plain memory. T is u8, u16, u32 or u64.
template <typename T>
T ReadResolvedFallback(u32 address);
f32 ReadResolvedFallbackFloat32(u32 address);
f64 ReadResolvedFallbackFloat64(u32 address);
template <typename T>
void WriteResolvedFallback(u32 address, T value);
void WriteResolvedFallbackFloat32(u32 address, f64 value);
void WriteResolvedFallbackFloat64(u32 address, f64 value);

// ---- The inline paths themselves.

[[gnu::always_inline]] inline u8* HostFromBias(s64 bias, u32 address) {
  return reinterpret_cast<u8*>(bias + static_cast<s64>(u64{address}) - 1);
}

// Where to read up to 8 bytes; null: use a slow path.
[[gnu::always_inline]] inline const u8* ReadableHost(u32 address) {
  const s64 bias = g_fullReadablePageBias[address >> 20];
  return bias != 0 ? HostFromBias(bias, address) : nullptr;
}

// A store into the next MiB could reach guest code there.
template <u32 kSize>
[[gnu::always_inline]] constexpr bool StaysInSlice(u32 address) {
  return kSize == 1 || (address & (kSliceSize - 1)) <= kSliceSize - kSize;
}

// The rare part of WritableHost: MiBs with guest code in them, and partly mapped ones.
u8* WritableHostOfMixedSlice(u32 address, u32 size);

// Where to write kSize bytes; null: use a slow path.
template <u32 kSize>
[[gnu::always_inline]] inline u8* WritableHost(u32 address) {
  if (!StaysInSlice<kSize>(address)) [[unlikely]]
    return nullptr;
  const s64 bias = g_fullWritablePageBias[address >> 20];
  if (bias != 0) [[likely]]
    return HostFromBias(bias, address);
  return WritableHostOfMixedSlice(address, kSize);
}

template <typename T>
[[gnu::always_inline]] inline T ReadSlow(u32 address) {
  if constexpr (sizeof(T) == 1) return static_cast<T>(Read8Slow(address));
  if constexpr (sizeof(T) == 2) return static_cast<T>(Read16Slow(address));
  if constexpr (sizeof(T) == 4) return static_cast<T>(Read32Slow(address));
  if constexpr (sizeof(T) == 8) return static_cast<T>(Read64Slow(address));
}

template <typename T>
[[gnu::always_inline]] inline void WriteSlow(u32 address, T value) {
  if constexpr (sizeof(T) == 1) Write8Slow(address, static_cast<u8>(value));
  if constexpr (sizeof(T) == 2) Write16Slow(address, static_cast<u16>(value));
  if constexpr (sizeof(T) == 4) Write32Slow(address, static_cast<u32>(value));
  if constexpr (sizeof(T) == 8) Write64Slow(address, static_cast<u64>(value));
}

// Read and Write where the MiB as a whole has no direct way: it may still be plain memory, as the
// last MiB of each region is.
template <typename T>
T ReadFromMixedSlice(u32 address);
template <typename T>
void WriteToMixedSlice(u32 address, T value);

// What ReadableHost and WritableHost would lead to; spelled out, the compiler tests once.
template <typename T>
[[gnu::always_inline]] inline T Read(u32 address) {
  const s64 bias = g_fullReadablePageBias[address >> 20];
  if (bias != 0) [[likely]]
    return LoadBigEndian<T>(HostFromBias(bias, address));
  return ReadFromMixedSlice<T>(address);
}

template <typename T>
[[gnu::always_inline]] inline void Write(u32 address, T value) {
  const s64 bias = g_fullWritablePageBias[address >> 20];
  if (bias != 0 && StaysInSlice<sizeof(T)>(address)) [[likely]] {
    return StoreBigEndian<T>(HostFromBias(bias, address), value);
  }
  WriteToMixedSlice<T>(address, value);
}

// The 32 bits that the console's store-single instruction writes for a register value. It cuts
// bits off instead of rounding; only values too small for a normal single become denormal.
[[gnu::always_inline]] constexpr u32 SingleStoreBits(f64 value) {
  if (!std::is_constant_evaluated() && PpcIsKnownSingle(value)) return PpcKnownSingleBits(value);
  const u64 bits = std::bit_cast<u64>(value);
  const u32 exponent = static_cast<u32>(bits >> 52) & 0x7FF;
  if (exponent - 874 <= 896 - 874) [[unlikely]] {
    const u32 mantissa = static_cast<u32>(bits >> 21) | 0x80000000;
    return (static_cast<u32>(bits >> 32) & 0x80000000) | (mantissa >> (905 - exponent));
  }
  return (static_cast<u32>(bits >> 32) & 0xC0000000) | (static_cast<u32>(bits >> 29) & 0x3FFFFFFF);
}

}  // namespace MemoryInline
