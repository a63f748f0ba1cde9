// Loads and stores as translated guest code makes them.
//
// The whole guest address space lies at one fixed host address, so that an access is a single
// byte-swapping move at base + address. Only hardware registers must be told apart; nothing else
// is tested. An address without memory ends in a fatal report (a fault, not an exception).
// Guest CPU thread only; host code uses guest_memory.h.
//
// Here and in the other headers of translated code everything small is always inlined. In a large function
// the compiler would call what is only `inline`, and save the floating-point registers around each call.
//
// Addresses are u32 and wrap: compute `base + displacement` in u32.
#pragma once

#include <bit>

#include "memory_inline.h"
#include "platform/big_endian.h"
#include "platform/types.h"

namespace Guest {

// Translated code has this number compiled in: it can't move.
inline constexpr u64 kFlatBase = 0x100000000000;

[[gnu::always_inline]] inline u8* Flat(u32 address) { return reinterpret_cast<u8*>(kFlatBase + address); }

inline constexpr u32 kRegisterWindow = 0xCC000000;

// Whether the address belongs to hardware registers. Nearly all addresses lie below them, where one
// comparison does; the exact test by mask made a loop of stores 1.5 times as long instead of 1.04.
[[gnu::always_inline]] inline bool IsRegister(u32 address) {
  if (address < kRegisterWindow) [[likely]]
    return false;
  asm("" : "+r"(address));  // else the compiler finds that the exact test alone would do
  return MemoryInline::IsRegisterWindow(address);
}

// ---- No test at all: for addresses that can't be registers (the stack, constants).

template <typename T>
[[gnu::always_inline]] inline T LoadPlain(u32 address) {
  return LoadBigEndian<T>(Flat(address));
}
template <typename T>
[[gnu::always_inline]] inline void StorePlain(u32 address, T value) {
  StoreBigEndian<T>(Flat(address), value);
}

// ---- Any address. T is u8, u16, u32 or u64; a signed 16-bit load casts the result.

template <typename T>
[[gnu::always_inline]] inline T Load(u32 address) {
  if (IsRegister(address)) [[unlikely]] {
    return MemoryInline::ReadSlow<T>(address);
  }
  return LoadPlain<T>(address);
}
template <typename T>
[[gnu::always_inline]] inline void Store(u32 address, T value) {
  if (IsRegister(address)) [[unlikely]] {
    return MemoryInline::WriteSlow<T>(address, value);
  }
  StorePlain<T>(address, value);
}

// lfs, lfd, stfs, stfd. A single widens on load; its store cuts bits off instead of rounding.
[[gnu::always_inline]] inline f64 LoadFloat32(u32 address) {
  // One widening for both ways lets the compiler remember that this is a single.
  f32 value;
  if (IsRegister(address)) [[unlikely]] {
    value = MemoryInline::ReadFloat32Slow(address);
  } else {
    value = std::bit_cast<f32>(LoadPlain<u32>(address));
  }
  return value;
}
[[gnu::always_inline]] inline f64 LoadFloat64(u32 address) {
  if (IsRegister(address)) [[unlikely]] {
    return MemoryInline::ReadFloat64Slow(address);
  }
  return std::bit_cast<f64>(LoadPlain<u64>(address));
}
[[gnu::always_inline]] inline void StoreFloat32(u32 address, f64 value) {
  if (IsRegister(address)) [[unlikely]] {
    return MemoryInline::WriteFloat32Slow(address, value);
  }
  StorePlain<u32>(address, MemoryInline::SingleStoreBits(value));
}
[[gnu::always_inline]] inline void StoreFloat64(u32 address, f64 value) {
  if (IsRegister(address)) [[unlikely]] {
    return MemoryInline::WriteFloat64Slow(address, value);
  }
  StorePlain<u64>(address, std::bit_cast<u64>(value));
}

// ---- Groups of accesses off one base register: one test for all of them.

// Whether plain accesses will do from the first byte to the one `distance` further on.
[[gnu::always_inline]] inline bool IsPlainGroup(u32 first, u32 distance) {
  if (first < kRegisterWindow - distance) [[likely]]
    return true;
  asm("" : "+r"(first));
  const u32 last = first + distance;
  return last >= first && !MemoryInline::IsRegisterWindow(first) &&
         !MemoryInline::IsRegisterWindow(last);
}

struct PlainGroup {
  u8* host;

  template <typename T>
  [[gnu::always_inline]] T Load(u32 displacement) const {
    return LoadBigEndian<T>(host + displacement);
  }
  template <typename T>
  [[gnu::always_inline]] void Store(u32 displacement, T value) const {
    StoreBigEndian<T>(host + displacement, value);
  }
};

// Each element finds its own way, in guest order.
struct CheckedGroup {
  u32 address;

  template <typename T>
  [[gnu::always_inline]] T Load(u32 displacement) const {
    return MemoryInline::ReadResolvedFallback<T>(address + displacement);
  }
  template <typename T>
  [[gnu::always_inline]] void Store(u32 displacement, T value) const {
    MemoryInline::WriteResolvedFallback<T>(address + displacement, value);
  }
};

// Runs the body on the `size` bytes from `first`, compiled once for each kind of group:
//   AccessGroup(r3, 12, [&](auto record) { r4 = record.template Load<u32>(8); });
template <typename Body>
[[gnu::always_inline]] inline void AccessGroup(u32 first, u32 size, Body body) {
  if (IsPlainGroup(first, size - 1)) [[likely]] {
    body(PlainGroup{Flat(first)});
  } else {
    body(CheckedGroup{first});
  }
}

// lmw and stmw: `count` registers from or to consecutive words.
[[gnu::always_inline]] inline void LoadWords(u32 address, u32* registers, u32 count) {
  AccessGroup(address, count * 4, [=](auto words) {
    for (u32 i = 0; i < count; ++i) registers[i] = words.template Load<u32>(i * 4);
  });
}
[[gnu::always_inline]] inline void StoreWords(u32 address, const u32* registers, u32 count) {
  AccessGroup(address, count * 4, [=](auto words) {
    for (u32 i = 0; i < count; ++i) words.template Store<u32>(i * 4, registers[i]);
  });
}

}  // namespace Guest
