// The size of vertices in the command stream: the one place that knows it.
#pragma once

#include "gx/gx_enums.h"

namespace ochre::gx {

// Bytes of one component (of the whole colour, for colours). Unknown types are fatal.
u8 comp_type_size(GXAttr attr, GXCompType type);

// Components of an attribute; colours count as one. Unknown combinations are fatal.
u8 comp_cnt_count(GXAttr attr, GXCompCnt count);

// Bytes that an attribute takes in the vertex itself: data or indices.
u32 attr_size_in_vertex(GXAttr attr, GXAttrType type, GXCompCnt count, GXCompType compType);

// The same for a whole vertex of `format`, from the descriptor in g_gxState.
u32 vertex_size(GXVtxFmt format);

}  // namespace ochre::gx
