// "/dev/usb/oh1/...": the console's Bluetooth module, as far as the game's Bluetooth library needs
// it to start. It answers the library's set-up commands and never finds a remote: those reach the
// game on another way.
//
// Commands come as control messages; their answers wait for the library's next read of the event
// endpoint. Main thread.
#pragma once

#include "ios/ios_device.h"

IosDevice& BluetoothAdapter();

// Keeps a read of an endpoint until there is something to read. False: this is no such read, or the
// endpoint has one already. A read completes `packet`, or without one calls the guest function.
bool NAND_IOS_StartOh1InterruptRead_HLE(s32 fd, const IosVectorRequest& request, u32 callback,
                                        u32 callbackArgument, u32 packet);
