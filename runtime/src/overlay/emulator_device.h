// "/dev/dolphin": an extra device through which mods of games ask for the host's time and the
// program's version, and tell the player's chat program what is played. It is always open.
#pragma once

#include "ios/ios_device.h"

IosDevice& EmulatorDevice();
