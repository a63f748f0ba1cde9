// The draw commands of the stream.
#pragma once

#include "ochre/stream/decode_step.h"

namespace ochre::gx::fifo {

// `reader` stands behind the opcode. Retry: the draw does not fit the open staging batch.
Step decode_draw(ByteReader& reader, u8 opcode);

}  // namespace ochre::gx::fifo
