// Options of sockets under the console's numbers. Those that a game has no use for are unknown.
#pragma once

#include "network/socket_table.h"

namespace NetworkHle {

// Both give an error of the host, 0 for none.
int GetSocketOption(const WiiSocket& socket, u32 level, u32 option, s32& value);
int SetSocketOption(WiiSocket& socket, u32 level, u32 option, s32 value);

}  // namespace NetworkHle
