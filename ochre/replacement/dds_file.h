// DDS image files: what texture packs hold, and the texture dumps that their authors start from.
// Any thread.
//
// Read are uncompressed 32-bit RGBA and BGRA, and BC1, BC3, BC5 and BC7 blocks; of a file with
// smaller levels the largest one.
#pragma once

#include <filesystem>
#include <optional>

#include "ochre/texture/texture_decode.h"

namespace ochre::gfx::dds {

// Nothing: unreadable, damaged, of another kind, or wider or higher than `largestSide`.
std::optional<ConvertedTexture> load_dds_file(const std::filesystem::path& path, u32 largestSide);

// A new file of RGBA8 pixels. An existing one stays as it is: its owner may have painted it over.
// False when there is no such file afterwards.
bool write_rgba8_dds(const std::filesystem::path& path, u32 width, u32 height, ArrayRef<u8> pixels);

}  // namespace ochre::gfx::dds
