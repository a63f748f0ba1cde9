// The pixel side's registers as the game last wrote them.
//
// Threads: the decoding one.
#pragma once

#include <array>

#include "platform/types.h"

namespace KelvaneRawBp {

struct Registers {
  static constexpr u32 kAllBits = 0xFFFFFF;

  // A copy of the frame buffer into a texture.
  struct ColorCopy {
    u32 format;  // GXTexFmt of the destination
    u32 bytes;
    u16 width;
    u16 height;
    bool halfScale;
    bool operator==(const ColorCopy&) const = default;
  };

  // Applies one load and returns the register's new value. The write mask covers the next load
  // only.
  u32 Load(u8 address, u32 value);

  // What the copy registers ask for. Throws std::runtime_error for combinations that the game is
  // not known to use: a wrong guess would show much later.
  ColorCopy DecodeColorCopy() const;

  std::array<u32, 256> values{};
  u32 writeMask = kAllBits;
};

// Registers by number.
inline constexpr u8 kPixelControl = 0x43;
inline constexpr u8 kToken = 0x47;
inline constexpr u8 kCopySource = 0x49;
inline constexpr u8 kCopySize = 0x4A;
inline constexpr u8 kCopyDestination = 0x4B;
inline constexpr u8 kCopyStride = 0x4D;
inline constexpr u8 kCopyScale = 0x4E;
inline constexpr u8 kCopyExecute = 0x52;
inline constexpr u8 kTlutSource = 0x64;
inline constexpr u8 kTlutLoad = 0x65;
inline constexpr u8 kWriteMask = 0xFE;

// Of texture map 0; see OfMap.
inline constexpr u8 kTextureMode0 = 0x80;
inline constexpr u8 kTextureMode1 = 0x84;
inline constexpr u8 kTextureImage0 = 0x88;
inline constexpr u8 kTextureImage3 = 0x94;
inline constexpr u8 kTextureTlut = 0x98;

// The same register of another map: maps 4 to 7 have theirs 0x20 higher.
constexpr u8 OfMap(u8 ofMap0, u32 map) {
  return static_cast<u8>(ofMap0 + (map & 3) + (map >> 2) * 0x20);
}

// A rectangle's corner, or its size minus one.
struct Pair {
  u16 x, y;
};
constexpr Pair DecodePair(u32 value) {
  return {static_cast<u16>(value & 0x3FF), static_cast<u16>((value >> 10) & 0x3FF)};
}

}  // namespace KelvaneRawBp

extern KelvaneRawBp::Registers g_kelvaneRawBp;
