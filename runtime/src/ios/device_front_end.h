// The I/O processor's seven commands, on devices and files by their path or descriptor.
//
// A path below "/dev/" names a device, every other one a file of the console's flash memory.
// These descriptors are the host's own; the game sees others. Every failure is one of the console's
// negative codes (IosResult), none ends the program. Main thread.
#pragma once

#include "ios/ios_device.h"

// Adds a device of a room above this one. Before the game runs.
void AttachIosDevice(IosDevice& device);

extern "C" {

// A descriptor or a code. Modes 2 and 3 open a file for reading and writing, all others for
// reading; none creates one.
s32 NAND_IOS_Open_HLE(u32 pathAddress, u32 mode);
s32 NAND_IOS_Close_HLE(s32 fd);
s32 NAND_IOS_Read_HLE(s32 fd, u32 buffer, u32 length);   // the number of bytes
s32 NAND_IOS_Write_HLE(s32 fd, u32 buffer, u32 length);  // the number of bytes
s32 NAND_IOS_Seek_HLE(s32 fd, u32 offset, s32 whence);   // the new position
s32 NAND_IOS_Ioctl_HLE(s32 fd, u32 code, u32 input, u32 inputLength, u32 output, u32 outputLength);
s32 NAND_IOS_Ioctlv_HLE(s32 fd, u32 code, u32 inputs, u32 outputs, u32 array);

}  // extern "C"
