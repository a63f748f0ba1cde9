// Records draws into the open render pass: vertices, indices, arrays, textures, uniforms.
//
// Consecutive draws without a state change between them become one. Decoding thread, with the GPU
// mutex.
#pragma once

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace ochre::gx::fifo {

// Of one vertex in the current layout.
u32 current_vertex_size(GXVtxFmt format);

// False: the open staging batch has no room, and nothing was recorded. Throws
// gfx::StagingCapacityError when no batch would. The draw is not degenerate and has
// count * current_vertex_size bytes.
bool record_draw(GXPrimitive primitive, GXVtxFmt format, const u8* vertices, u16 count,
                 bool mayMerge);

// Vertex arrays go up once in a batch, until the game changes them.
void forget_staged_array(u32 attr);
void forget_staged_arrays();

}  // namespace ochre::gx::fifo
