// Draws whose vertices hold no indices: they go to the renderer as they are.
//
// Threads: the decoding one.
#pragma once

#include "gx/gx_enums.h"
#include "platform/types.h"

// The size of a vertex in this format. False: it has indices, or no attribute at all.
bool TryGetRawDirectFifoVertexSize(GXVtxFmt format, u32& size);

// The whole packet with its 3 bytes of header. False: the renderer counts other bytes to a vertex.
bool TrySubmitRawDirectFifoDraw(const u8* packet, u32 packetBytes, GXPrimitive primitive,
                                GXVtxFmt format, u16 vertexCount);
