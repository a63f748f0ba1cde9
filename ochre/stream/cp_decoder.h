// Loads of the command processor: vertex layout, array strides, matrix indices. Decoding thread.
#pragma once

#include "platform/types.h"

namespace ochre::gx::fifo {

void load_cp(u8 address, u32 value);

}  // namespace ochre::gx::fifo
