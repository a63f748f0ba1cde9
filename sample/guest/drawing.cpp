/*
 * Puts the graphics processor into the states that the scene draws with. UseLighting sets each
 * register that UsePlainColours sets, and two more, so the later call decides how vertices are
 * read and coloured. Neither names a texture; Bind does that, for one map at a time.
 */
#include "drawing.h"

namespace Draw {

void UsePlainColours(Combiner combiner) {
  const bool textured = combiner == kTextureTimesColour;
  Vertex(0x50, 0x2200);
  Vertex(0x60, textured ? 1 : 0);
  Transform(0x1018, {0x3CF3CF00});
  Transform(0x103F, {textured ? 1u : 0u});
  Transform(0x1040, {0x280});
  Transform(0x1050, {0x3D});
  Transform(0x100E, {0x401});
  Transform(0x1010, {0x401});
  Pixel(0x00, textured ? 0x11 : 0x10);
  Pixel(0x28, textured ? 0x40 : 0x00);
  Pixel(0xC0, textured ? 0x08F8AF : 0x08FFFA);
  Pixel(0xC1, textured ? 0x08F2F0 : 0x08FFD0);
}

void UseLighting(u32 ambient) {
  Vertex(0x50, 0x0A00);
  Vertex(0x60, 1);
  Transform(0x1018, {0x3CF3CF00});
  Transform(0x103F, {1});
  Transform(0x1040, {0x280});
  Transform(0x1050, {0x3D});
  Transform(0x100A, {ambient});
  Transform(0x100C, {0xFFFFFFFF});
  Transform(0x100E, {0x70E});  // two lights that fade with distance
  Transform(0x1010, {0x400});
  Pixel(0x00, 0x11);
  Pixel(0x28, 0x40);
  Pixel(0xC0, 0x08F8AF);
  Pixel(0xC1, 0x08F2F0);
}

void Bind(u32 map, const Texture& t) {
  Pixel(0x80 + map, t.wrapAndFilter | (t.largestLevel != 0 ? 0x40 : 0));
  Pixel(0x84 + map, t.largestLevel * 16 << 8);
  // Sizes are stored less one: 64 by 32 texels in format 14 give 14 << 20 | 31 << 10 | 63, or
  // 0xE07C3F.
  Pixel(0x88 + map, t.format << 20 | (t.height - 1) << 10 | (t.width - 1));
  Pixel(0x30 + map * 2, t.width - 1);
  Pixel(0x31 + map * 2, t.height - 1);
  Pixel(0x94 + map, (t.address & 0x1FFFFFFF) >> 5);  // last: it binds
}

}  // namespace Draw
