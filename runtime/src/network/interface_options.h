// What the game asks about the network itself, and not about one of its sockets.
#pragma once

#include "network/guest_vectors.h"

namespace NetworkHle {

// The host's IPv4 address towards the internet; a private one when there is no way there.
u32 ResolveDefaultInterfaceIp();

// Answers in the first two buffers.
void GetInterfaceOption(u32 option, const std::vector<RuntimeHle::IoVector>& io);

}  // namespace NetworkHle
