// "/dev/net/ip/top": the game's sockets, asked for in the console's own way. Main thread.
//
// Nothing here waits, but for a receive on a blocking stream socket: that waits a second, once.
#pragma once

#include "network/guest_vectors.h"

namespace NetworkHle {

s32 HandleIpTopIoctl(const IosScalarRequest& request);
s32 HandleIpTopIoctlv(u32 code, const GuestVectors& vectors);

}  // namespace NetworkHle
