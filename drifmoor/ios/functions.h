// Requests to the I/O processor, as the game's system libraries make them: the descriptor in r3,
// its arguments behind it, the answer in r3.
//
// Those with a callback answer 0 and call it with the result, and with the argument that follows
// it. Those without wait; other threads of the game run meanwhile.
//
// Threads: main thread.
#pragma once

#include "cpu_context.h"
#include "ios/device_front_end.h"

extern "C" {

void NAND_IOS_OpenBody_HLE_801938FC(
    CpuContext* context);                             // path, mode; inside of the entry's frame
void NAND_IOS_Ioctl_Entry_HLE(CpuContext* context);   // code, input, its length, output, its length
void NAND_IOS_Ioctlv_Entry_HLE(CpuContext* context);  // code, inputs, outputs, array

// ---- With a callback
void IOS_OpenAsync_HLE(CpuContext* context);  // path, mode
void IOS_CloseAsync_HLE(CpuContext* context);
void IOS_ReadAsync_HLE(CpuContext* context);        // buffer, length
void IOS_WriteAsync_HLE(CpuContext* context);       // buffer, length
void IOS_SeekAsync_HLE(CpuContext* context);        // offset, origin
void IOS_IoctlAsync_80194158(CpuContext* context);  // as without a callback
void IOS_IoctlvAsync_HLE(CpuContext* context);      // as without a callback

s32 Stub_8002001C(u32 first, s32 second);

}  // extern "C"
