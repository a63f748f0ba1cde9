// "/dev/net/...": the console's way to the network, five devices with descriptors from 2000 on.
//
// Everything is answered at once, on the main thread. Only sockets and encrypted connections need
// the host's network, and the player can switch those two off.
#pragma once

#include "ios/ios_device.h"

IosDevice& NetworkDevices();

// The one for sockets, "/dev/net/ip/top".
bool IsSocketDevice(s32 fd);
