// How the vertices of one format lie in the game's commands. The sizes are the renderer's own.
//
// Threads: the decoding one.
#pragma once

#include <vector>

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace KelvaneDlVertices {

// A piece of every vertex: data, or an index into one of the game's arrays.
struct Attribute {
  u8 array;              // GXAttr
  u8 indexBytes;         // 0: the data itself
  u8 elementSize;        // of the data, wherever it lies
  const u8* whenAbsent;  // the element when the game has set no array
};

struct Layout {
  std::vector<Attribute> attributes;  // in the order of their bytes
  u32 bytes = 0;                      // of a vertex in the command stream
  u32 directBytes = 0;                // ... with data in place of all indices
  bool hasIndices = false;
};

// Valid until the game changes its vertex registers.
const Layout& LayoutOf(GXVtxFmt format);

}  // namespace KelvaneDlVertices
