// The stream's own commands: arrays and textures in host memory, render-space values, callbacks.
#pragma once

#include "ochre/stream/decode_step.h"

namespace ochre::gx::fifo {

// `reader` stands behind the opcode.
Step run_host_operation(ByteReader& reader);

}  // namespace ochre::gx::fifo
