// Loads of the pixel side's registers: generator counts, colour combiner, textures, blending,
// copies.
//
// Copies themselves, tokens and interrupts are not performed here; only what they need is recorded.
// Decoding thread, with the GPU mutex.
#pragma once

#include "platform/types.h"

namespace ochre::gx::fifo {

// `word`: register in the top byte. A repeated value changes nothing, except for the texture cache.
void handle_bp(u32 word);

}  // namespace ochre::gx::fifo
