// The disc library, as the game's code calls it. Records, buffers and callbacks are guest
// addresses.
//
// A read is over when its function returns. Its callback has run by then, too.
//
// Threads: main thread.
#pragma once

#include "platform/types.h"

extern "C" {

void DVDInit_8015EA1C();

// Of an open file, up to its end -> bytes, or -3.
s32 DVDReadPrio_8015E834(u32 fileInfo, u32 destination, s32 length, s32 offset);
// The same with callback(bytes or -3, fileInfo) -> 1: it could be read.
u32 DVD__ReadAsyncPrio_HLE_8015e74c(u32 fileInfo, u32 destination, s32 length, s32 offset,
                                    u32 callback);
// By place on the disc, in bytes or in words of 4. A length of 0: to the end of the file there.
// callback(bytes or -3, commandBlock).
u32 DVD__ReadAbsAsyncPrio_HLE_801628cc(u32 commandBlock, u32 destination, s32 length, u32 offset,
                                       u32 callback);

// ---- Drive. Each answers with 1 when it could do it.
u32 DVDLowRead_80166330(u32 destination, u32 length, u32 offset, u32 callback);  // callback(1 or 2)
u32 DVDLowInit_80164848();
u32 DVDLowInquiry_80165A30(u32 driveInfo);
u32 DVDLowReadDiskID_80164AAC(u32 discId);
u32 DVDCheckDevice_801643FC();
u32 DVDLowClearCoverInterrupt_80166964();

// Unpacks a Yaz0 file in memory -> its length. One that is damaged ends the game with a report.
s32 EGG_Decomp_decodeSZS_80218c2c(u32 source, u32 destination);

}  // extern "C"
