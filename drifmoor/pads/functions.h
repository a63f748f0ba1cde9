// The controller libraries, as the game's code calls them. Channels are 0 to 3; records and
// callbacks are guest addresses.
//
// Remotes are the console's own, connected to this machine. Their ports read as empty pads.
//
// Threads: main thread.
#pragma once

#include "platform/types.h"

extern "C" {

// ---- Pads. 1: done.
u32 PAD__Init_HLE();
u32 PAD__Reset_HLE(u32 channels);
u32 PAD__Recalibrate_HLE(u32 channels);
u32 PAD__Read_HLE(u32 records);  // fills four -> bit 0x80000000 >> channel: can rumble
u32 PAD__ControlMotor_HLE(u32 channel, u32 command);

// ---- Samples of remotes
u32 KPAD__Read_HLE(u32 channel, u32 records, u32 count);  // -> how many it wrote: 0 or 1
u32 KPAD__GetUnifiedWpadStatus_HLE(u32 channel, u32 entries, u32 count);  // 1: a remote is there

// ---- Remotes. Below 0: -1 none there, -2 the library hasn't started, -6 no such channel.
s32 WPADInit_HLE();
s32 WPADInitSub_HLE();
s32 WPADGetStatus_HLE();  // 3: started
s32 WUDGetStatus_HLE();   // the Bluetooth module's
s32 WPADGetDpdSensitivity_HLE();
s32 WPADGetDataFormat_HLE(u32 channel);
s32 WPADSetDataFormat_HLE(u32 channel, u32 format);  // it follows from what is plugged in
s32 WPADProbe_HLE(u32 channel, u32 type);  // type: 0 alone, 1 Nunchuk, 2 Classic Controller
s32 WPADControlMotor_HLE(u32 channel, u32 on);
// Neither battery nor lights are the game's: its callback hears that there is no remote.
s32 WPADGetInfoAsync_HLE(u32 channel, u32 info, u32 callback);
s32 WPADControlLed_HLE(u32 channel, u32 lights, u32 callback);
// Remotes are paired in the system's settings. This ends when the game ends it.
s32 WPADStartSimpleSync_HLE();  // 0: it runs already
s32 WPADStopSimpleSync_HLE();
u32 WPADSetSyncDeviceCallback_HLE(u32 callback);  // -> the one before

}  // extern "C"
