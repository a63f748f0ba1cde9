// "/dev/sha": hashes for the game, one running SHA-1 a descriptor.
#pragma once

#include "ios/ios_device.h"

IosDevice& ShaDevice();
