// The registers that choose the position matrix and those of the texture-coordinate generators.
#pragma once

#include "platform/types.h"

namespace ochre::gx {

// Writes the one of the two that holds `index`: 0 is the position, 1 to 8 the generators.
void write_matrix_index(u32 index);

}  // namespace ochre::gx
