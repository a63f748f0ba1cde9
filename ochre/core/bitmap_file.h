// Writes pictures as BMP files.
#pragma once

#include <string>

#include "platform/types.h"

namespace ochre {

// 8-bit RGBA pixels, or BGRA with `swapRedBlue`. The file appears at its path when it is complete.
bool write_bmp(const std::string& path, const u8* pixels, u32 width, u32 height, u32 bytesPerRow,
               bool swapRedBlue);
// The same for raw bytes.
bool write_bytes(const std::string& path, const u8* bytes, u64 size);

}  // namespace ochre
