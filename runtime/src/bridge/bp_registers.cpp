/*
 * Keeps the pixel-side registers as masked 24-bit values and turns those that describe a copy into
 * a texture format, a size and a byte count. Load merges one write at a time; DecodeColorCopy
 * reads what earlier loads left in `values`, so the pixel format, rectangle and stride must have
 * been loaded before it runs. Combinations outside the accepted set throw and give no approximate
 * result.
 */
#include "bridge/bp_registers.h"

#include <stdexcept>

#include "gx/gx_enums.h"
#include "ochre/texture/tile_layout.h"

KelvaneRawBp::Registers g_kelvaneRawBp;

namespace KelvaneRawBp {
namespace {

// Bits of the register that starts a copy.
constexpr u32 kAutoConversion = 0x10000;
constexpr u32 kIntensity = 0x8000;
constexpr u32 kHalfScale = 0x200;
// The format decoders mask these out and compare the rest, so any other set bit, such as 0x4 or
// 0x80, makes the copy throw.
constexpr u32 kUsualBits = 0xA7B;  // clamps, format, half scale, clear

constexpr u32 kEfbWidth = 640, kEfbHeight = 528;

// GXTexFmt of a copy.
u32 DecodeDepthFormat(u32 control, u32 format) {
  // Exactly 0x10000 must remain: the conversion bit set and the intensity bit clear.
  if ((control & ~kUsualBits) != kAutoConversion) {
    throw std::runtime_error("Unsupported Kelvane raw depth texture-copy mode");
  }
  switch (format) {
    case 0: return GX_CTF_Z4;
    case 1: return GX_TF_Z8;
    case 6: return GX_TF_Z24X8;
    case 9: return GX_CTF_Z8M;
    case 10: return GX_CTF_Z8L;
    case 11: return GX_TF_Z16;
    case 12: return GX_CTF_Z16L;
    default: throw std::runtime_error("Unsupported Kelvane raw depth texture-copy format");
  }
}

u32 DecodeIntensityFormat(u32 control, u32 format) {
  if ((control & ~(kUsualBits | kAutoConversion | kIntensity)) != 0 || format > GX_TF_IA8) {
    throw std::runtime_error("Unsupported Kelvane raw intensity texture-copy mode");
  }
  // Formats up to GX_TF_IA8 have the same numbers in the register as in GXTexFmt, so no mapping is
  // needed.
  return format;
}

u32 DecodeColorFormat(u32 control, u32 format) {
  if ((control & ~kUsualBits) != kAutoConversion || format == 1 || format > 12) {
    throw std::runtime_error("Unsupported Kelvane raw color texture-copy mode");
  }
  switch (format) {
    case 0: return GX_CTF_R4;
    case 7: return GX_CTF_A8;
    case 6: return GX_TF_RGBA8;
    case 4:
    case 5: return format;
    // Left are 2, 3 and 8 to 12, whose copy formats differ by the added 0x20: 2 becomes 0x22.
    default: return format | 0x20;
  }
}

u32 DecodeFormat(u32 control, u32 pixelFormat) {
  // The four format bits are stored rotated: bits 4 to 6 are the low three and bit 3 is the
  // highest. A control of 0x28 gives 2 | 8 = 10.
  const u32 format = ((control >> 4) & 7) | (control & 8);
  if (pixelFormat == GX_PF_Z24) return DecodeDepthFormat(control, format);
  constexpr u32 kBoth = kIntensity | kAutoConversion;
  const u32 copyFormat = (control & kBoth) == kBoth ? DecodeIntensityFormat(control, format)
                                                    : DecodeColorFormat(control, format);
  if (pixelFormat > GX_PF_Z24) {
    throw std::runtime_error(
        "Kelvane color texture-copy adapter does not support single-channel EFB sources");
  }
  return copyFormat;
}

constexpr u32 DivideUp(u32 value, u32 divisor) { return (value + divisor - 1) / divisor; }

}  // namespace

u32 Registers::Load(u8 address, u32 value) {
  value &= kAllBits;
  // The mask itself is stored whole and not in `values`; it stays in force until the next load of
  // another register.
  if (address == kWriteMask) return writeMask = value;
  // With 0x123456 stored, a mask of 0x0000FF and a value of 0xABCDEF, the result is 0x1234EF.
  values[address] = (values[address] & ~writeMask) | (value & writeMask);
  writeMask = kAllBits;
  return values[address];
}

Registers::ColorCopy Registers::DecodeColorCopy() const {
  const u32 control = values[kCopyExecute];
  const u32 format = DecodeFormat(control, values[kPixelControl] & 7);

  const auto [left, top] = DecodePair(values[kCopySource]);
  const auto [lastColumn, lastRow] = DecodePair(values[kCopySize]);
  // The size register holds the last column and row, so 639 means a width of 640 and no size can
  // be zero.
  const u32 width = lastColumn + 1u, height = lastRow + 1u;
  const bool half = (control & kHalfScale) != 0;
  // The game copies whole blocks of alpha across the right edge.
  const u32 rightEdge = format == GX_CTF_A8 && !half ? kEfbWidth + 7 : kEfbWidth;
  if (left >= kEfbWidth || top >= kEfbHeight || left + width > rightEdge ||
      top + height > kEfbHeight) {
    throw std::runtime_error("Kelvane texture-copy rectangle exceeds logical EFB");
  }
  if (half && ((width | height) & 1) != 0) {
    throw std::runtime_error(
        "Kelvane half-scale texture copy has unverified odd or degenerate source dimensions");
  }

  // `half` shifts by 0 or 1. Odd sizes have thrown above, so the shift loses no pixel.
  const u32 copyWidth = width >> half, copyHeight = height >> half;
  // A copy writes whole tiles.
  const ochre::gfx::TileLayout tile = *ochre::gfx::tile_layout(format);
  // The stride register counts units of 32 bytes. A width of 160 in tiles 4 wide and 32 bytes
  // large needs 40 tiles, 1280 bytes, and must match a register value of 40.
  const u32 stride = tile.bytes * DivideUp(copyWidth, tile.width);
  if (stride != ((values[kCopyStride] << 5) & 0x7FE0)) {
    throw std::runtime_error("Unsupported Kelvane texture-copy destination stride");
  }
  return {format, stride * DivideUp(copyHeight, tile.height), static_cast<u16>(copyWidth),
          static_cast<u16>(copyHeight), half};
}

}  // namespace KelvaneRawBp
