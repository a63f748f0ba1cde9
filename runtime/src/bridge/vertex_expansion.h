// Puts the elements of the game's arrays in place of the indices in its vertices, so that the
// renderer only ever sees direct data. The bytes stay as the game wrote them.
//
// Threads: the decoding one.
#pragma once

#include <vector>

#include "bridge/guest_vertices.h"

namespace KelvaneDlVertices {

// The part of a guest array that a draw reads.
struct Span {
  u32 address = 0;
  u64 length = 0;  // 0: none, the data stands in the vertices or the array is absent
  u32 stride = 0;
  u32 lowestIndex = 0;  // of the element at `address`
};

// One for each attribute of the layout. `count` is not 0.
void ReadSpans(const Layout& layout, const u8* vertices, u32 count, std::vector<Span>& spans);

// Writes count * layout.directBytes bytes. Throws Memory::AccessViolation when a span is not
// mapped.
void ExpandVertices(const Layout& layout, const u8* vertices, u32 count,
                    const std::vector<Span>& spans, std::vector<u8>& expanded);

// Both at once. Valid until the next call.
const std::vector<u8>& ExpandOnce(const Layout& layout, const u8* vertices, u32 count);

}  // namespace KelvaneDlVertices
