// The disc as the I/O processor's drive serves it: reads of the data partition by byte offset.
//
// A read can run at once, or on a thread of its own ("Kelvane disc reads"); then the guest's memory
// changes only when the main thread takes the finished read. Main thread only, unless said
// otherwise.
#pragma once

#include "platform/types.h"

// Queues a read whose reply is due `delayMicros` from now. False: reading on the own thread is
// switched off, the length is 0, or the destination is not guest memory. Then nothing was queued.
bool DVD_HLE_SubmitKelvanePartitionRead(u32 packet, u32 destination, u32 length, u64 byteOffset,
                                        u64 delayMicros);

// Reads now. False when the destination is not guest memory; a length of 0 is always fine. Throws
// std::runtime_error when the disc can't be read or is damaged there.
bool DVD_HLE_ReadKelvanePartition(u32 destination, u32 length, u64 byteOffset);

// Finished reads that nobody took yet. Any thread.
u32 DVD_HLE_KelvaneCompletedReadCount();

// Takes the oldest finished read: false when there is none. The data lies in guest memory when
// `succeeded`. `remainingMicros` is the time until its reply is due, 0 when that has passed.
bool DVD_HLE_TakeCompletedKelvaneRead(u32& packet, bool& succeeded, u64& remainingMicros);

// All bytes read from the disc since the program started. Any thread.
u64 KelvaneDvdBytesReadTotal();

// The game's intro movie: 0 not read yet, 1 read within the last 750 ms, 2 over. Any thread.
u32 KelvaneIntroVideoState();
