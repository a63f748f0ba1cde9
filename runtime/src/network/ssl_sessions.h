// "/dev/net/ssl": the game's encrypted connections, four at most. Main thread.
#pragma once

#include "network/guest_vectors.h"

namespace NetworkHle {

// The answer goes to the first buffer that the game hands in.
void HandleSslIoctlv(u32 code, const GuestVectors& vectors);

// The socket is about to be closed.
void ClearSslSessionsForSocket(u32 fd);

}  // namespace NetworkHle
