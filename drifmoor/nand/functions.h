// The file library of the console's flash memory, as the game's code calls it.
//
// Paths, records and buffers are guest addresses. An answer below zero is a NandResult.
// Functions with a callback have finished their work when they
// return; the callback (guest function, and its second argument) hears the result a little later.
//
// Threads: main thread.
#pragma once

#include "cpu_context.h"

extern "C" {

s32 NANDInit_HLE();
s32 NANDGetCurrentDir_HLE(u32 buffer);
s32 NANDCheck_HLE(u32 blockSize, u32 blocks, u32 answer);  // room for so much? Always

// ---- Files. Access: 1 read, 2 write, 3 both. What is written to an existing file takes its place
// when it is closed, as a whole.
s32 NANDOpen_HLE(u32 path, u32 fileInfo, u32 access);  // creates a missing file to write to
s32 NANDClose_HLE(u32 fileInfo);
s32 NANDSafeOpen_HLE(u32 path, u32 fileInfo, u32 access);  // never creates one
s32 NANDSafeClose_HLE(u32 fileInfo);
s32 NANDRead_HLE(u32 fileInfo, u32 buffer, u32 length);   // -> bytes
s32 NANDWrite_HLE(u32 fileInfo, u32 buffer, u32 length);  // -> bytes
s32 NANDSeek_HLE(u32 fileInfo, s32 offset, s32 origin);   // -> position
s32 NANDGetLength_HLE(u32 fileInfo, u32 length);

// ---- Names
s32 NANDCreate_HLE(u32 path);
s32 NANDDelete_HLE(u32 path);
s32 NANDCreateDir_HLE(u32 path);
s32 NANDMove_HLE(u32 path, u32 folder);  // also to another file system of the host
s32 NANDGetStatus_HLE(u32 path, u32 status);
s32 NANDGetType_HLE(u32 path, u32 type);  // 1 file, 2 folder

// ---- With a callback
s32 NANDOpenAsync_HLE(u32 path, u32 fileInfo, u32 access, u32 callback, u32 argument);
s32 NANDCloseAsync_HLE(u32 fileInfo, u32 callback, u32 argument);
s32 NANDReadAsync_HLE(u32 fileInfo, u32 buffer, u32 length, u32 callback, u32 argument);   // -> 0
s32 NANDWriteAsync_HLE(u32 fileInfo, u32 buffer, u32 length, u32 callback, u32 argument);  // -> 0
s32 NANDSeekAsync_HLE(u32 fileInfo, s32 offset, s32 origin, u32 callback, u32 argument);   // -> 0
s32 NANDGetLengthAsync_HLE(u32 fileInfo, u32 length, u32 callback, u32 argument);
s32 NANDPrivateOpenAsync_HLE(u32 path, u32 fileInfo, u32 access, u32 callback, u32 argument);
s32 NANDPrivateSafeOpenAsync_HLE(u32 path, u32 fileInfo, u32 access, u32 workBuffer, u32 workLength,
                                 u32 callback, u32 argument);
s32 NANDSafeCloseAsync_HLE(u32 fileInfo, u32 callback, u32 argument);
s32 NANDPrivateCreateAsync_HLE(u32 path, u32 rights, u32 attributes, u32 callback, u32 argument);
s32 NANDPrivateCreateDirAsync_HLE(u32 path, u32 rights, u32 attributes, u32 callback, u32 argument);
s32 NANDPrivateDeleteAsync_HLE(u32 path, u32 callback, u32 argument);
s32 NANDPrivateGetStatusAsync_HLE(u32 path, u32 status, u32 callback, u32 argument);
s32 NANDPrivateGetTypeAsync_HLE(u32 path, u32 type, u32 callback, u32 argument);

// ---- Titles and their contents, of which the host has none
s32 contentFastOpenNAND_HLE();
s32 contentReadNAND_HLE();
s32 ESP_InitLib_stub();
s32 ESP_CloseLib_stub();
s32 ESP_GetTitleId_stub(u32 result);
s32 ESP_GetDataDir_stub(u32 titleHigh, u32 titleLow, u32 result);

// The system library below this one starts.
void ISFS_OpenLib_HLE_80169BCC(CpuContext* context);

}  // extern "C"
