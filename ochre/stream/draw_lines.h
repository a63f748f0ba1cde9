// How a draw dump describes a draw: all state that decides what it looks like, in the numbers of
// the game's registers.
#pragma once

#include <string>

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace ochre::gx {

struct DumpedDraw {
  u32 number;
  u32 pass;
  GXPrimitive primitive;
  GXVtxFmt format;
  const u8* vertices;  // big-endian, as the game sent them
  u32 count;
  u32 size;  // of the vertices in bytes
};

// From g_gxState: one line, ended.
std::string draw_line(const DumpedDraw& draw);
// The textures that the draw's maps were resolved to: one more line.
std::string draw_textures_line();

}  // namespace ochre::gx
