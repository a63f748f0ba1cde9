// Data through the game's sockets.
#pragma once

#include "network/guest_vectors.h"

namespace NetworkHle {

// The number of bytes, or a code.
s32 ReceiveFrom(const GuestVectors& vectors);
s32 SendTo(const GuestVectors& vectors);

}  // namespace NetworkHle
