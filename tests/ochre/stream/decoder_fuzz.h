// Feeds any bytes to the decoder, as a broken game would.
#pragma once

#include <span>

#include "platform/types.h"

namespace test {

// Returns normally or through the renderer's documented errors; memory errors are for the
// sanitizers to find.
void FuzzDecoder(std::span<const u8> input);

}  // namespace test
