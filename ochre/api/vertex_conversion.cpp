/*
 * Packs a vertex colour into the form its type declares and writes it to the stream, with types
 * not handled separately going out as four bytes.
 */
#include "ochre/api/vertex_conversion.h"

namespace ochre::gx {
namespace {

// To the nearest value of fewer bits.
u32 Narrow(u8 value, u32 bits) {
  const u32 maximum = (1u << bits) - 1;
  // Adding 127 rounds to nearest: 128 in five bits gives (3968 + 127) / 255 = 16.
  return (value * maximum + 127) / 255;
}

}  // namespace

void write_color(GXCompType type, ColorBytes c) {
  switch (u32{type}) {
    case GX_RGB565:
      return fifo::write_u16(u16(Narrow(c.r, 5) << 11 | Narrow(c.g, 6) << 5 | Narrow(c.b, 5)));
    case GX_RGB8: return fifo::write_data(&c, 3);
    // Leaves the switch for the four-byte write below, with a fixed fourth byte.
    case GX_RGBX8: c.a = 0xFF; break;
    case GX_RGBA4:
      return fifo::write_u16(
          u16(Narrow(c.r, 4) << 12 | Narrow(c.g, 4) << 8 | Narrow(c.b, 4) << 4 | Narrow(c.a, 4)));
    case GX_RGBA6: {
      const u32 packed =
          Narrow(c.r, 6) << 18 | Narrow(c.g, 6) << 12 | Narrow(c.b, 6) << 6 | Narrow(c.a, 6);
      fifo::write_u8(u8(packed >> 16));
      return fifo::write_u16(u16(packed));
    }
  }
  fifo::write_data(&c, 4);
}

}  // namespace ochre::gx
