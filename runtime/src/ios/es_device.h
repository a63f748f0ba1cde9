// "/dev/es": which console this is, which title runs, and signatures. It is always open.
#pragma once

#include "ios/ios_device.h"

IosDevice& EsDevice();
