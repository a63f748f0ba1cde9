// Quantised loads and stores of paired singles (psq_l, psq_st and their forms).
//
// A quantisation register (GQR) chooses at run time how values lie in memory: as singles, or as
// signed or unsigned integers of 8 or 16 bits with a power-of-two scale. The instruction fixes how
// many values move (kWidth 0: a pair, 1: one value) and which GQR rules (kIndex).
//
// A pair travels as u64: ps0 in the high word, ps1 in the low one. A load of one value sets ps1
// to 1.0; a store of one writes ps0.
//
// Translated code calls PsqLoad and PsqStore (at the end), which keep plain singles inline. The
// PPC_ functions serve the rest, in three address classes:
//   general   any address; stores ask the guard of guest code
//   stack     off r1, always plain memory: neither guard nor lazily produced ranges are tested
//   resolved  the caller found a host pointer for a group of accesses; null: it found none
//
// Guest CPU thread only, no state. Bad addresses throw Memory::AccessViolation; a GQR type that
// the processor reserves ends the process.
#pragma once

#include <smmintrin.h>

#include <bit>
#include <cstdlib>
#include <type_traits>

#include "guest_access.h"
#include "memory_inline.h"
#include "platform/types.h"

// The forms that read the GQR from the thread's current context, for any configuration.
extern "C" u64 PPC_PsqL(u32 address, u32 width, u32 index);
extern "C" void PPC_PsqSt(u32 address, u64 value, u32 width, u32 index);

namespace Quantized {

enum class Type : u32 { Single = 0, U8 = 4, U16 = 5, S8 = 6, S16 = 7 };  // 1 to 3 are reserved

// One direction of a GQR.
struct Format {
  Type type;
  u32 scale;  // the field as it stands: six bits, two's complement
};
constexpr Format LoadFormat(u32 gqr) { return {Type((gqr >> 16) & 7), (gqr >> 24) & 0x3F}; }
constexpr Format StoreFormat(u32 gqr) { return {Type(gqr & 7), (gqr >> 8) & 0x3F}; }

inline constexpr u64 kPs1One = 0x3F800000;

// 2^scale as the bits of a single. Negative scales wrap into the sign, as they should.
constexpr f32 ScaleFactor(u32 scale) {
  const s32 exponent = static_cast<s32>(scale << 26) >> 26;
  return std::bit_cast<f32>(static_cast<u32>(127 + exponent) << 23);
}
constexpr f32 InverseScaleFactor(u32 scale) {
  const s32 exponent = static_cast<s32>(scale << 26) >> 26;
  return std::bit_cast<f32>(static_cast<u32>(127 - exponent) << 23);
}

// ---- Conversions. Vector lanes: ps1 in lane 0, ps0 in lane 1, just as in the u64. An element
// pair is one big-endian number whose high half belongs to ps0, so no lane ever moves.

template <typename T>
using PairOf = std::conditional_t<sizeof(T) == 1, u16, u32>;

inline __m128 ToLanes(u64 pair) {
  return _mm_castsi128_ps(_mm_cvtsi64_si128(static_cast<s64>(pair)));
}
inline u64 FromLanes(__m128 lanes) {
  return static_cast<u64>(_mm_cvtsi128_si64(_mm_castps_si128(lanes)));
}

inline __m128 QuietNans(__m128 lanes) {
  const __m128 quietBit = _mm_castsi128_ps(_mm_set1_epi32(0x00400000));
  return _mm_or_ps(lanes, _mm_and_ps(_mm_cmpunord_ps(lanes, lanes), quietBit));
}

// What a store of singles does: denormals become a zero of their sign, NaNs become quiet.
inline u64 StoredSingles(u64 pair) {
  const __m128 lanes = QuietNans(ToLanes(pair));
  const __m128i magnitudeBits = _mm_set1_epi32(0x7FFFFFFF);
  const __m128i magnitude = _mm_and_si128(_mm_castps_si128(lanes), magnitudeBits);
  const __m128i small = _mm_cmpgt_epi32(_mm_set1_epi32(0x00800000), magnitude);
  return FromLanes(_mm_andnot_ps(_mm_castsi128_ps(_mm_and_si128(small, magnitudeBits)), lanes));
}

template <typename T>
inline __m128i WidenElements(u32 elements) {
  const __m128i packed = _mm_cvtsi32_si128(static_cast<s32>(elements));
  if constexpr (std::is_same_v<T, u8>) return _mm_cvtepu8_epi32(packed);
  if constexpr (std::is_same_v<T, s8>) return _mm_cvtepi8_epi32(packed);
  if constexpr (std::is_same_v<T, u16>) return _mm_cvtepu16_epi32(packed);
  if constexpr (std::is_same_v<T, s16>) return _mm_cvtepi16_epi32(packed);
}

// Multiplying by 1.0 changes no integer, so scale 0 needs no branch.
template <typename T>
inline u64 Dequantize(u32 elements, u32 scale) {
  const __m128 factor = _mm_set1_ps(InverseScaleFactor(scale));
  return FromLanes(_mm_mul_ps(_mm_cvtepi32_ps(WidenElements<T>(elements)), factor));
}

// Two elements as one number, ps0's in the high half.
template <typename T>
inline PairOf<T> Quantize(u64 pair, u32 scale) {
  constexpr f32 kLowest = std::is_signed_v<T> ? -static_cast<f32>(1 << (sizeof(T) * 8 - 1)) : 0.0f;
  constexpr f32 kHighest =
      static_cast<f32>((1 << (sizeof(T) * 8 - (std::is_signed_v<T> ? 1 : 0))) - 1);
  const __m128 scaled = _mm_mul_ps(ToLanes(pair), _mm_set1_ps(ScaleFactor(scale)));
  // In this order of operands a NaN passes both limits; its conversion gives 0x80000000, whose low
  // bits are the 0 that the console stores.
  const __m128 limited =
      _mm_max_ps(_mm_set1_ps(kLowest), _mm_min_ps(_mm_set1_ps(kHighest), scaled));
  const u64 words = static_cast<u64>(_mm_cvtsi128_si64(_mm_cvttps_epi32(limited)));
  constexpr u32 kBits = sizeof(T) * 8;
  return static_cast<PairOf<T>>(((words >> 32) << kBits) | static_cast<T>(words) % (1ull << kBits));
}

// ---- Address classes. The only 8-byte accesses are pairs of singles.

struct GeneralPlace {
  u32 address;

  template <typename U>
  U Read() const {
    if constexpr (sizeof(U) == 8) return Guest::LoadPlain<U>(address);
    return MemoryInline::Read<U>(address);
  }
  template <typename U>
  void Write(U value) const {
    if constexpr (sizeof(U) == 8) {
      if (Guest::IsPlainGroup(address, 7)) [[likely]] return Guest::StorePlain<U>(address, value);
    }
    MemoryInline::Write<U>(address, value);
  }
};

struct StackPlace {
  u32 address;

  u8* Host(u32 size) const {
    const s64 bias = MemoryInline::g_fullPageBias[address >> 20];
    if (bias != 0) [[likely]] return MemoryInline::HostFromBias(bias, address);
    const MemoryInline::PageTableEntry& slice = MemoryInline::g_pageTable[address >> 20];
    const u32 offset = address & (MemoryInline::kSliceSize - 1);
    return slice.host != nullptr && offset + size <= slice.validBytes ? slice.host + offset
                                                                      : nullptr;
  }
  template <typename U>
  U Read() const {
    const u8* host = Host(sizeof(U));
    if (host != nullptr) [[likely]] return LoadBigEndian<U>(host);
    return MemoryInline::Read<U>(address);
  }
  template <typename U>
  void Write(U value) const {
    u8* host = Host(sizeof(U));
    if (host != nullptr) [[likely]] return StoreBigEndian<U>(host, value);
    MemoryInline::Write<U>(address, value);
  }
};

struct ResolvedPlace {
  u8* host;  // of the element itself; null: not resolved
  u32 address;

  ResolvedPlace(u8* groupHost, u32 offset, u32 guestAddress)
      : host(groupHost != nullptr ? groupHost + offset : nullptr), address(guestAddress) {}

  template <typename U>
  U Read() const {
    if (host != nullptr) [[likely]] return LoadBigEndian<U>(host);
    return MemoryInline::ReadResolvedFallback<U>(address);
  }
  template <typename U>
  void Write(U value) const {
    if (host != nullptr) [[likely]] return StoreBigEndian<U>(host, value);
    MemoryInline::WriteResolvedFallback<U>(address, value);
  }
};

// ---- One load or store of each kind, at any place.

template <u32 kWidth, typename Place>
inline u64 LoadSingles(const Place& place) {
  // A single value keeps its NaN as it is, a pair does not.
  if constexpr (kWidth != 0) return (u64{place.template Read<u32>()} << 32) | kPs1One;
  return FromLanes(QuietNans(ToLanes(place.template Read<u64>())));
}

template <u32 kWidth, typename T, typename Place>
inline u64 LoadIntegers(const Place& place, u32 scale) {
  if constexpr (kWidth != 0) {
    const u32 element = place.template Read<std::make_unsigned_t<T>>();
    return (Dequantize<T>(element, scale) << 32) | kPs1One;
  }
  return Dequantize<T>(place.template Read<PairOf<T>>(), scale);
}

template <u32 kWidth, typename Place>
inline void StoreSingles(const Place& place, u64 value) {
  const u64 stored = StoredSingles(value);
  if constexpr (kWidth != 0) return place.template Write<u32>(static_cast<u32>(stored >> 32));
  place.template Write<u64>(stored);
}

template <u32 kWidth, typename T, typename Place>
inline void StoreIntegers(const Place& place, u64 value, u32 scale) {
  using Element = std::make_unsigned_t<T>;
  const PairOf<T> elements = Quantize<T>(value, scale);
  if constexpr (kWidth != 0) {
    return place.template Write<Element>(static_cast<Element>(elements >> (sizeof(T) * 8)));
  }
  place.template Write<PairOf<T>>(elements);
}

// The game never programs a reserved type, so `reserved` only has to end somewhere sensible.
template <u32 kWidth, typename Place, typename Reserved>
inline u64 Load(const Place& place, Format format, Reserved reserved) {
  switch (format.type) {
    case Type::Single: return LoadSingles<kWidth>(place);
    case Type::U8: return LoadIntegers<kWidth, u8>(place, format.scale);
    case Type::U16: return LoadIntegers<kWidth, u16>(place, format.scale);
    case Type::S8: return LoadIntegers<kWidth, s8>(place, format.scale);
    case Type::S16: return LoadIntegers<kWidth, s16>(place, format.scale);
  }
  return reserved();
}

template <u32 kWidth, typename Place, typename Reserved>
inline void Store(const Place& place, u64 value, Format format, Reserved reserved) {
  switch (format.type) {
    case Type::Single: return StoreSingles<kWidth>(place, value);
    case Type::U8: return StoreIntegers<kWidth, u8>(place, value, format.scale);
    case Type::U16: return StoreIntegers<kWidth, u16>(place, value, format.scale);
    case Type::S8: return StoreIntegers<kWidth, s8>(place, value, format.scale);
    case Type::S16: return StoreIntegers<kWidth, s16>(place, value, format.scale);
  }
  reserved();
}

[[noreturn]] inline u64 StopAtReservedType() { std::abort(); }

}  // namespace Quantized

// ---- Any configuration, decoded completely.

template <u32 kWidth, bool kStack>
u64 PPC_PsqLStateFallback(u32 gqr, u32 address) {
  using Place = std::conditional_t<kStack, Quantized::StackPlace, Quantized::GeneralPlace>;
  return Quantized::Load<kWidth>(Place{address}, Quantized::LoadFormat(gqr),
                                 Quantized::StopAtReservedType);
}
template <u32 kWidth, bool kStack>
void PPC_PsqStStateFallback(u32 gqr, u32 address, u64 value) {
  using Place = std::conditional_t<kStack, Quantized::StackPlace, Quantized::GeneralPlace>;
  Quantized::Store<kWidth>(Place{address}, value, Quantized::StoreFormat(gqr),
                           Quantized::StopAtReservedType);
}
template <u32 kWidth>
u64 PPC_PsqLResolvedStateFallback(u32 gqr, u8* host, u32 offset, u32 address) {
  if (host == nullptr) return PPC_PsqLStateFallback<kWidth, false>(gqr, address);
  return Quantized::Load<kWidth>(Quantized::ResolvedPlace(host, offset, address),
                                 Quantized::LoadFormat(gqr), Quantized::StopAtReservedType);
}
template <u32 kWidth>
void PPC_PsqStResolvedStateFallback(u32 gqr, u8* host, u32 offset, u32 address, u64 value) {
  if (host == nullptr) return PPC_PsqStStateFallback<kWidth, false>(gqr, address, value);
  Quantized::Store<kWidth>(Quantized::ResolvedPlace(host, offset, address), value,
                           Quantized::StoreFormat(gqr), Quantized::StopAtReservedType);
}

// ---- What translated code calls when its GQR does not select plain singles. `gqr` is the value
// of GQR kIndex. All configurations are fast; a reserved type goes to PPC_PsqL or PPC_PsqSt.

template <u32 kWidth, u32 kIndex>
u64 PPC_PsqLGeneric(u32 gqr, u32 address) {
  return Quantized::Load<kWidth>(Quantized::GeneralPlace{address}, Quantized::LoadFormat(gqr),
                                 [=] { return PPC_PsqL(address, kWidth, kIndex); });
}
template <u32 kWidth, u32 kIndex>
u64 PPC_PsqLStackGeneric(u32 gqr, u32 address) {
  return Quantized::Load<kWidth>(Quantized::StackPlace{address}, Quantized::LoadFormat(gqr),
                                 [=] { return PPC_PsqL(address, kWidth, kIndex); });
}
template <u32 kWidth, u32 kIndex>
u64 PPC_PsqLResolvedGeneric(u32 gqr, u8* host, u32 offset, u32 address) {
  return Quantized::Load<kWidth>(Quantized::ResolvedPlace(host, offset, address),
                                 Quantized::LoadFormat(gqr),
                                 [=] { return PPC_PsqL(address, kWidth, kIndex); });
}
template <u32 kWidth, u32 kIndex>
void PPC_PsqStGeneric(u32 gqr, u32 address, u64 value) {
  Quantized::Store<kWidth>(Quantized::GeneralPlace{address}, value, Quantized::StoreFormat(gqr),
                           [=] { PPC_PsqSt(address, value, kWidth, kIndex); });
}
template <u32 kWidth, u32 kIndex>
void PPC_PsqStStackGeneric(u32 gqr, u32 address, u64 value) {
  Quantized::Store<kWidth>(Quantized::StackPlace{address}, value, Quantized::StoreFormat(gqr),
                           [=] { PPC_PsqSt(address, value, kWidth, kIndex); });
}
template <u32 kWidth, u32 kIndex>
void PPC_PsqStResolvedGeneric(u32 gqr, u8* host, u32 offset, u32 address, u64 value) {
  Quantized::Store<kWidth>(Quantized::ResolvedPlace(host, offset, address), value,
                           Quantized::StoreFormat(gqr),
                           [=] { PPC_PsqSt(address, value, kWidth, kIndex); });
}

// The GQR's value was proved at translation time: everything but the access folds away.
template <u32 kWidth, u32 kIndex, u32 kGqr>
u64 PPC_PsqLKnownResolvedFallback(u32 address) {
  return PPC_PsqLStateFallback<kWidth, false>(kGqr, address);
}
template <u32 kWidth, u32 kIndex, u32 kGqr>
void PPC_PsqStKnownResolvedFallback(u32 address, u64 value) {
  PPC_PsqStStateFallback<kWidth, false>(kGqr, address, value);
}

// ---- Single configurations by name. `scale` is the six-bit field.

inline u64 PpcLoadSinglePsqFloatFastInline(u32 address) {
  return Quantized::LoadSingles<1>(Quantized::GeneralPlace{address});
}
inline u64 PpcLoadPairPsqFloatStackInline(u32 address) {
  return Quantized::LoadSingles<0>(Quantized::StackPlace{address});
}
inline u64 PpcLoadSinglePsqFloatStackInline(u32 address) {
  return Quantized::LoadSingles<1>(Quantized::StackPlace{address});
}
inline void PpcStorePairPsqFloatFastInline(u32 address, u64 value) {
  Quantized::StoreSingles<0>(Quantized::GeneralPlace{address}, value);
}
inline void PpcStoreSinglePsqFloatFastInline(u32 address, u64 value) {
  Quantized::StoreSingles<1>(Quantized::GeneralPlace{address}, value);
}
inline void PpcStorePairPsqFloatStackInline(u32 address, u64 value) {
  Quantized::StoreSingles<0>(Quantized::StackPlace{address}, value);
}
inline void PpcStoreSinglePsqFloatStackInline(u32 address, u64 value) {
  Quantized::StoreSingles<1>(Quantized::StackPlace{address}, value);
}
template <typename T>
inline u64 PpcLoadPairPsqIntegerFastInline(u32 address, u32 scale) {
  return Quantized::LoadIntegers<0, T>(Quantized::GeneralPlace{address}, scale);
}
template <typename T>
inline u64 PpcLoadSinglePsqQuantizedFastInline(u32 address, u32 scale) {
  return Quantized::LoadIntegers<1, T>(Quantized::GeneralPlace{address}, scale);
}
template <typename T>
inline void PpcStorePairPsqQuantizedFastInline(u32 address, u64 value, u32 scale) {
  Quantized::StoreIntegers<0, T>(Quantized::GeneralPlace{address}, value, scale);
}
template <typename T>
inline void PpcStoreSinglePsqQuantizedFastInline(u32 address, u64 value, u32 scale) {
  Quantized::StoreIntegers<1, T>(Quantized::GeneralPlace{address}, value, scale);
}
template <typename T>
inline void PpcStorePairPsqQuantizedStackInline(u32 address, u64 value, u32 scale) {
  Quantized::StoreIntegers<0, T>(Quantized::StackPlace{address}, value, scale);
}
template <typename T>
inline void PpcStoreSinglePsqQuantizedStackInline(u32 address, u64 value, u32 scale) {
  Quantized::StoreIntegers<1, T>(Quantized::StackPlace{address}, value, scale);
}
// Writes two elements that are quantised already. T is u8 or u16.
template <typename T>
inline void PpcWritePairPsqStackInline(u32 address, T first, T second) {
  using Pair = Quantized::PairOf<T>;
  const Pair elements = static_cast<Pair>((Pair{first} << (sizeof(T) * 8)) | second);
  Quantized::StackPlace{address}.Write<Pair>(elements);
}
inline void PpcStorePairPsqU8Scale61Fallback(u32 address, u64 value) {
  PpcStorePairPsqQuantizedFastInline<u8>(address, value, 61);
}

// ---- psq_l and psq_st as translated code writes them: plain singles inline, the rest by call.

namespace Guest {

template <u32 kWidth, u32 kIndex>
inline u64 PsqLoad(u32 gqr, u32 address) {
  if ((gqr >> 16 & 7) == 0) [[likely]] {
    return Quantized::LoadSingles<kWidth>(Quantized::GeneralPlace{address});
  }
  return PPC_PsqLGeneric<kWidth, kIndex>(gqr, address);
}
template <u32 kWidth, u32 kIndex>
inline void PsqStore(u32 gqr, u32 address, u64 value) {
  if ((gqr & 7) == 0) [[likely]] {
    return Quantized::StoreSingles<kWidth>(Quantized::GeneralPlace{address}, value);
  }
  PPC_PsqStGeneric<kWidth, kIndex>(gqr, address, value);
}
template <u32 kWidth, u32 kIndex>
inline u64 PsqLoadStack(u32 gqr, u32 address) {
  if ((gqr >> 16 & 7) == 0) [[likely]] {
    return Quantized::LoadSingles<kWidth>(Quantized::StackPlace{address});
  }
  return PPC_PsqLStackGeneric<kWidth, kIndex>(gqr, address);
}
template <u32 kWidth, u32 kIndex>
inline void PsqStoreStack(u32 gqr, u32 address, u64 value) {
  if ((gqr & 7) == 0) [[likely]] {
    return Quantized::StoreSingles<kWidth>(Quantized::StackPlace{address}, value);
  }
  PPC_PsqStStackGeneric<kWidth, kIndex>(gqr, address, value);
}

}  // namespace Guest
