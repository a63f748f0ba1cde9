// "/dev/fs": the game creates, deletes, renames, lists and measures files here. It is always open;
// the contents of files travel through descriptors of their own.
#pragma once

#include "ios/ios_device.h"
#include "ios/nand_files.h"

IosDevice& FileSystemDevice();

// A scalar request to an open file: only its length and position can be asked for.
s32 NandFileIoctl(FileHandle& file, const IosScalarRequest& request);
