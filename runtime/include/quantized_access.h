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
#include <cstring>
#include <limits>
#include <type_traits>

#include "cpu_context_scope.h"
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

// ---- Conversions. Vector lanes are as in the u64: ps1 in lane 0, ps0 in lane 1, the rest unused.
// One byte shuffle turns the bytes of memory into lanes or back: order, width and place at once.

[[gnu::always_inline]] inline __m128 ToLanes(u64 pair) {
  // Duplicated, since the compiler sees through this form and keeps the pair in its register.
  return _mm_castsi128_ps(_mm_set1_epi64x(static_cast<s64>(pair)));
}
[[gnu::always_inline]] inline u64 FromLanes(__m128 lanes) {
  return static_cast<u64>(_mm_cvtsi128_si64(_mm_castps_si128(lanes)));
}

// Singles are moved as if they were u32.
template <typename T>
inline constexpr bool kIsSignedInteger = std::is_signed_v<T>&& std::is_integral_v<T>;

// Shuffle controls, a byte for each byte of the result; 0x80 gives 0. Signed elements land at the
// top of their lane, from where a shift extends the sign.
template <typename T, u32 kWidth>
constexpr u64 LaneControl() {
  u64 control = 0x8080808080808080;
  for (u32 element = 0; element < (kWidth == 0 ? 2 : 1); ++element) {
    for (u32 byte = 0; byte < sizeof(T); ++byte) {
      const u32 inLane = kIsSignedInteger<T> ? 3 - byte : sizeof(T) - 1 - byte;
      const u32 shift = ((1 - element) * 4 + inLane) * 8;
      control = (control & ~(u64{0xFF} << shift)) | u64{element * sizeof(T) + byte} << shift;
    }
  }
  return control;
}
template <typename T, u32 kWidth>
constexpr u64 MemoryControl() {
  u64 control = 0x8080808080808080;
  for (u32 element = 0; element < (kWidth == 0 ? 2 : 1); ++element) {
    for (u32 byte = 0; byte < sizeof(T); ++byte) {
      const u32 shift = (element * sizeof(T) + byte) * 8;
      const u64 source = (1 - element) * 4 + sizeof(T) - 1 - byte;
      control = (control & ~(u64{0xFF} << shift)) | source << shift;
    }
  }
  return control;
}
[[gnu::always_inline]] inline __m128i Shuffle(__m128i bytes, u64 control) {
  return _mm_shuffle_epi8(bytes, _mm_set_epi64x(-1, static_cast<s64>(control)));
}

[[gnu::always_inline]] inline __m128 QuietNans(__m128 lanes) {
  const __m128 quietBit = _mm_castsi128_ps(_mm_set1_epi32(0x00400000));
  return _mm_or_ps(lanes, _mm_and_ps(_mm_cmpunord_ps(lanes, lanes), quietBit));
}

// What a store of singles does: denormals become a zero of their sign, NaNs become quiet. Adding
// -0.0 changes nothing else, and in the game's usual mode the addition flushes denormals too: that
// took a load with a store from 1.5 to 0.9 ns.
[[gnu::always_inline]] inline __m128 StoredSingles(__m128 lanes) {
  __m128 negativeZero = _mm_set1_ps(-0.0f);
  asm("" : "+x"(negativeZero));  // the compiler would drop the addition
  lanes = _mm_add_ps(lanes, negativeZero);
  if (g_vrkHostNiActive != 0) [[likely]]
    return lanes;
  const __m128i bits = _mm_castps_si128(lanes);
  const __m128i exponents = _mm_and_si128(bits, _mm_set1_epi32(0x7F800000));
  const __m128i small = _mm_cmpeq_epi32(exponents, _mm_setzero_si128());
  return _mm_castsi128_ps(_mm_andnot_si128(_mm_srli_epi32(small, 1), bits));
}

// 2^scale for a store, 2^-scale for a load. Scale 0 needs no branch: 1.0 changes no value.
struct ScaleFactors {
  f32 store[64];
  f32 load[64];
};
inline constexpr ScaleFactors kScaleFactors = [] {
  ScaleFactors factors{};
  for (s32 scale = 0; scale < 64; ++scale) {
    const s32 exponent = scale < 32 ? scale : scale - 64;
    factors.store[scale] = std::bit_cast<f32>((127 + exponent) << 23);
    factors.load[scale] = std::bit_cast<f32>((127 - exponent) << 23);
  }
  return factors;
}();

template <typename T, u32 kWidth>
[[gnu::always_inline]] inline __m128 Dequantize(__m128i bytes, u32 scale) {
  __m128i elements = Shuffle(bytes, LaneControl<T, kWidth>());
  if constexpr (kIsSignedInteger<T>) elements = _mm_srai_epi32(elements, 32 - sizeof(T) * 8);
  return _mm_mul_ps(_mm_cvtepi32_ps(elements), _mm_set1_ps(kScaleFactors.load[scale]));
}

template <typename T, u32 kWidth>
[[gnu::always_inline]] inline __m128i Quantize(__m128 lanes, u32 scale) {
  constexpr f32 kLowest = static_cast<f32>(std::numeric_limits<T>::min());
  constexpr f32 kHighest = static_cast<f32>(std::numeric_limits<T>::max());
  const __m128 scaled = _mm_mul_ps(lanes, _mm_set1_ps(kScaleFactors.store[scale]));
  // In this order of operands a NaN passes both limits; its conversion gives 0x80000000, whose low
  // bits are the 0 that the console stores.
  const __m128 limited =
      _mm_max_ps(_mm_set1_ps(kLowest), _mm_min_ps(_mm_set1_ps(kHighest), scaled));
  return Shuffle(_mm_cvttps_epi32(limited), MemoryControl<T, kWidth>());
}

// ---- Address classes. They move U-sized pieces of memory as they lie there, in the low bytes of
// a vector. The only 8-byte pieces are pairs of singles.

template <typename U>
[[gnu::always_inline]] inline __m128i ToBytes(U value) {
  if constexpr (sizeof(U) == 8) return _mm_cvtsi64_si128(static_cast<s64>(value));
  return _mm_cvtsi32_si128(static_cast<s32>(value));
}
template <typename U>
[[gnu::always_inline]] inline U FromBytes(__m128i bytes) {
  if constexpr (sizeof(U) == 8) return static_cast<U>(_mm_cvtsi128_si64(bytes));
  return static_cast<U>(_mm_cvtsi128_si32(bytes));
}
template <typename U>
[[gnu::always_inline]] inline __m128i LoadBytes(const u8* host) {
  U value;
  std::memcpy(&value, host, sizeof(U));
  return ToBytes(value);
}
template <typename U>
[[gnu::always_inline]] inline void StoreBytes(u8* host, __m128i bytes) {
  const U value = FromBytes<U>(bytes);
  std::memcpy(host, &value, sizeof(U));
}

struct GeneralPlace {
  u32 address;

  template <typename U>
  [[gnu::always_inline]] __m128i Load() const {
    if constexpr (sizeof(U) == 8) return LoadBytes<U>(Guest::Flat(address));
    const s64 bias = MemoryInline::g_fullReadablePageBias[address >> 20];
    if (bias != 0) [[likely]]
      return LoadBytes<U>(MemoryInline::HostFromBias(bias, address));
    return ToBytes(ByteSwap(MemoryInline::ReadFromMixedSlice<U>(address)));
  }
  template <typename U>
  [[gnu::always_inline]] void Store(__m128i bytes) const {
    if constexpr (sizeof(U) == 8) {
      if (Guest::IsPlainGroup(address, 7)) return StoreBytes<U>(Guest::Flat(address), bytes);
    } else {
      const s64 bias = MemoryInline::g_fullWritablePageBias[address >> 20];
      if (bias != 0 && MemoryInline::StaysInSlice<sizeof(U)>(address)) [[likely]] {
        return StoreBytes<U>(MemoryInline::HostFromBias(bias, address), bytes);
      }
    }
    MemoryInline::WriteToMixedSlice<U>(address, ByteSwap(FromBytes<U>(bytes)));
  }
};

struct StackPlace {
  u32 address;

  template <typename U>
  [[gnu::always_inline]] u8* Host() const {
    const s64 bias = MemoryInline::g_fullPageBias[address >> 20];
    if (bias != 0) [[likely]]
      return MemoryInline::HostFromBias(bias, address);
    const MemoryInline::PageTableEntry& slice = MemoryInline::g_pageTable[address >> 20];
    const u32 offset = address & (MemoryInline::kSliceSize - 1);
    return slice.host != nullptr && offset + sizeof(U) <= slice.validBytes ? slice.host + offset
                                                                           : nullptr;
  }
  template <typename U>
  [[gnu::always_inline]] __m128i Load() const {
    if (const u8* host = Host<U>()) [[likely]]
      return LoadBytes<U>(host);
    return ToBytes(ByteSwap(MemoryInline::ReadResolvedFallback<U>(address)));
  }
  template <typename U>
  [[gnu::always_inline]] void Store(__m128i bytes) const {
    if (u8* host = Host<U>()) [[likely]]
      return StoreBytes<U>(host, bytes);
    MemoryInline::WriteResolvedFallback<U>(address, ByteSwap(FromBytes<U>(bytes)));
  }
};

struct ResolvedPlace {
  u8* host;  // of the element itself; null: not resolved
  u32 address;

  ResolvedPlace(u8* groupHost, u32 offset, u32 guestAddress)
      : host(groupHost != nullptr ? groupHost + offset : nullptr), address(guestAddress) {}

  template <typename U>
  [[gnu::always_inline]] __m128i Load() const {
    if (host != nullptr) [[likely]]
      return LoadBytes<U>(host);
    return ToBytes(ByteSwap(MemoryInline::ReadResolvedFallback<U>(address)));
  }
  template <typename U>
  [[gnu::always_inline]] void Store(__m128i bytes) const {
    if (host != nullptr) [[likely]]
      return StoreBytes<U>(host, bytes);
    MemoryInline::WriteResolvedFallback<U>(address, ByteSwap(FromBytes<U>(bytes)));
  }
};

// ---- One load or store of each kind, at any place.

// The memory of one element, or of two.
template <typename T, u32 kWidth>
using Piece = std::conditional_t<
    (sizeof(T) == 4), std::conditional_t<kWidth == 0, u64, u32>,
    std::conditional_t<(sizeof(T) == 2), std::conditional_t<kWidth == 0, u32, u16>,
                       std::conditional_t<kWidth == 0, u16, u8>>>;

// A load of one value leaves lane 0 empty for its 1.0.
template <u32 kWidth>
[[gnu::always_inline]] inline u64 LoadedPair(__m128 lanes) {
  return FromLanes(lanes) | (kWidth == 0 ? 0 : std::bit_cast<u32>(1.0f));
}

template <u32 kWidth, typename Place>
[[gnu::always_inline]] inline u64 LoadSingles(const Place& place) {
  const __m128i bytes = place.template Load<Piece<u32, kWidth>>();
  const __m128 lanes = _mm_castsi128_ps(Shuffle(bytes, LaneControl<u32, kWidth>()));
  // A single value keeps its NaN as it is, a pair does not.
  return LoadedPair<kWidth>(kWidth == 0 ? QuietNans(lanes) : lanes);
}

template <u32 kWidth, typename T, typename Place>
[[gnu::always_inline]] inline u64 LoadIntegers(const Place& place, u32 scale) {
  const __m128i bytes = place.template Load<Piece<T, kWidth>>();
  return LoadedPair<kWidth>(Dequantize<T, kWidth>(bytes, scale));
}

template <u32 kWidth, typename Place>
[[gnu::always_inline]] inline void StoreSingles(const Place& place, u64 value) {
  const __m128i lanes = _mm_castps_si128(StoredSingles(ToLanes(value)));
  place.template Store<Piece<u32, kWidth>>(Shuffle(lanes, MemoryControl<u32, kWidth>()));
}

template <u32 kWidth, typename T, typename Place>
[[gnu::always_inline]] inline void StoreIntegers(const Place& place, u64 value, u32 scale) {
  place.template Store<Piece<T, kWidth>>(Quantize<T, kWidth>(ToLanes(value), scale));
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

[[gnu::always_inline]] inline u64 PpcLoadSinglePsqFloatFastInline(u32 address) {
  return Quantized::LoadSingles<1>(Quantized::GeneralPlace{address});
}
[[gnu::always_inline]] inline u64 PpcLoadPairPsqFloatStackInline(u32 address) {
  return Quantized::LoadSingles<0>(Quantized::StackPlace{address});
}
[[gnu::always_inline]] inline u64 PpcLoadSinglePsqFloatStackInline(u32 address) {
  return Quantized::LoadSingles<1>(Quantized::StackPlace{address});
}
[[gnu::always_inline]] inline void PpcStorePairPsqFloatFastInline(u32 address, u64 value) {
  Quantized::StoreSingles<0>(Quantized::GeneralPlace{address}, value);
}
[[gnu::always_inline]] inline void PpcStoreSinglePsqFloatFastInline(u32 address, u64 value) {
  Quantized::StoreSingles<1>(Quantized::GeneralPlace{address}, value);
}
[[gnu::always_inline]] inline void PpcStorePairPsqFloatStackInline(u32 address, u64 value) {
  Quantized::StoreSingles<0>(Quantized::StackPlace{address}, value);
}
[[gnu::always_inline]] inline void PpcStoreSinglePsqFloatStackInline(u32 address, u64 value) {
  Quantized::StoreSingles<1>(Quantized::StackPlace{address}, value);
}
template <typename T>
[[gnu::always_inline]] inline u64 PpcLoadPairPsqIntegerFastInline(u32 address, u32 scale) {
  return Quantized::LoadIntegers<0, T>(Quantized::GeneralPlace{address}, scale);
}
template <typename T>
[[gnu::always_inline]] inline u64 PpcLoadSinglePsqQuantizedFastInline(u32 address, u32 scale) {
  return Quantized::LoadIntegers<1, T>(Quantized::GeneralPlace{address}, scale);
}
template <typename T>
[[gnu::always_inline]] inline void PpcStorePairPsqQuantizedFastInline(u32 address, u64 value, u32 scale) {
  Quantized::StoreIntegers<0, T>(Quantized::GeneralPlace{address}, value, scale);
}
template <typename T>
[[gnu::always_inline]] inline void PpcStoreSinglePsqQuantizedFastInline(u32 address, u64 value, u32 scale) {
  Quantized::StoreIntegers<1, T>(Quantized::GeneralPlace{address}, value, scale);
}
template <typename T>
[[gnu::always_inline]] inline void PpcStorePairPsqQuantizedStackInline(u32 address, u64 value, u32 scale) {
  Quantized::StoreIntegers<0, T>(Quantized::StackPlace{address}, value, scale);
}
template <typename T>
[[gnu::always_inline]] inline void PpcStoreSinglePsqQuantizedStackInline(u32 address, u64 value, u32 scale) {
  Quantized::StoreIntegers<1, T>(Quantized::StackPlace{address}, value, scale);
}
// Writes two elements that are quantised already. T is u8 or u16.
template <typename T>
[[gnu::always_inline]] inline void PpcWritePairPsqStackInline(u32 address, T first, T second) {
  using Pair = Quantized::Piece<T, 0>;
  const Pair elements = static_cast<Pair>((Pair{first} << (sizeof(T) * 8)) | second);
  Quantized::StackPlace{address}.Store<Pair>(Quantized::ToBytes(ByteSwap(elements)));
}
[[gnu::always_inline]] inline void PpcStorePairPsqU8Scale61Fallback(u32 address, u64 value) {
  PpcStorePairPsqQuantizedFastInline<u8>(address, value, 61);
}

// ---- psq_l and psq_st as translated code writes them: plain singles inline, the rest by call.

namespace Guest {

template <u32 kWidth, u32 kIndex>
[[gnu::always_inline]] inline u64 PsqLoad(u32 gqr, u32 address) {
  if ((gqr >> 16 & 7) == 0) [[likely]] {
    return Quantized::LoadSingles<kWidth>(Quantized::GeneralPlace{address});
  }
  return PPC_PsqLGeneric<kWidth, kIndex>(gqr, address);
}
template <u32 kWidth, u32 kIndex>
[[gnu::always_inline]] inline void PsqStore(u32 gqr, u32 address, u64 value) {
  if ((gqr & 7) == 0) [[likely]] {
    return Quantized::StoreSingles<kWidth>(Quantized::GeneralPlace{address}, value);
  }
  PPC_PsqStGeneric<kWidth, kIndex>(gqr, address, value);
}
template <u32 kWidth, u32 kIndex>
[[gnu::always_inline]] inline u64 PsqLoadStack(u32 gqr, u32 address) {
  if ((gqr >> 16 & 7) == 0) [[likely]] {
    return Quantized::LoadSingles<kWidth>(Quantized::StackPlace{address});
  }
  return PPC_PsqLStackGeneric<kWidth, kIndex>(gqr, address);
}
template <u32 kWidth, u32 kIndex>
[[gnu::always_inline]] inline void PsqStoreStack(u32 gqr, u32 address, u64 value) {
  if ((gqr & 7) == 0) [[likely]] {
    return Quantized::StoreSingles<kWidth>(Quantized::StackPlace{address}, value);
  }
  PPC_PsqStStackGeneric<kWidth, kIndex>(gqr, address, value);
}

}  // namespace Guest
