// "/dev/stm/...", the console's state: lamp, dimming of the picture, and the buttons on its case.
// Main thread.
#pragma once

#include "ios/request_packet.h"

IosAnswer RunStateImmediateIoctl(const IosRequestPacket& request);

// The game waits here for the power and reset buttons, which nobody presses: the request stays
// pending for the whole run. False for any other request.
bool IsStateEventWait(const IosRequestPacket& request);
