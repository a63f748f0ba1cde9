// Loads of the transform unit: matrices, lights, channels, texture-coordinate generators, viewport,
// projection. Decoding thread.
#pragma once

#include "ochre/stream/byte_reader.h"

namespace ochre::gx::fifo {

void load_xf(u32 address, u32 count, const WordSource& words);

// From one of the host's arrays; `arrayIndex` 0-3: positions, normals, textures, lights.
void load_indexed_xf(u32 arrayIndex, u32 command, bool bigEndian);

// The matrices of the current position and of the texture-coordinate generators. Two register
// sets write the same state.
void set_matrix_index_a(u32 value);
void set_matrix_index_b(u32 value);

}  // namespace ochre::gx::fifo
