// Asks the host which of the game's sockets have something to tell.
#pragma once

#include "network/guest_vectors.h"

namespace NetworkHle {

// `list`: socket, wanted and returned events for each. Never waits. The number of those that have
// something to tell, a socket that isn't there being one.
s32 PollWiiSockets(const RuntimeHle::IoVector& list);

}  // namespace NetworkHle
