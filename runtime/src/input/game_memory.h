// The game's words and objects that input reads and writes.
//
// The hooks around the player's view run where nothing may throw, also while the game loads and its
// pointers lead nowhere: they read through TryRead.
#pragma once

#include <bit>
#include <optional>

#include "guest_memory.h"
#include "memory/game_addresses.h"

// The records of the game's remote library for channel 0.
namespace RemoteControlBlock {
inline constexpr u32 kRemoteCalibration = 0x874;
inline constexpr u32 kNunchukCalibration = 0x88E;
inline constexpr u32 kExtensionCallback = 0x8A0;
inline constexpr u32 kConnectCallback = 0x8A4;
inline constexpr u32 kSize = 0x8E0;
}  // namespace RemoteControlBlock

// Low memory is mapped too, so a null pointer has to be recognised.
template <typename T>
std::optional<T> TryRead(u32 address) {
  if (address == 0 || !Memory::Contains(address, sizeof(T))) return std::nullopt;
  if constexpr (sizeof(T) == 1) return static_cast<T>(Memory::Read8(address));
  if constexpr (sizeof(T) == 4) return std::bit_cast<T>(Memory::Read32(address));
}

// The word at the end of a chain of pointers: each offset is added to the address read before it.
template <typename... Offsets>
std::optional<u32> TryFollow(u32 address, Offsets... offsets) {
  std::optional<u32> value = TryRead<u32>(address);
  const auto step = [&value](u32 offset) {
    value = value.value_or(0) != 0 ? TryRead<u32>(*value + offset) : std::nullopt;
  };
  (step(static_cast<u32>(offsets)), ...);
  return value;
}
