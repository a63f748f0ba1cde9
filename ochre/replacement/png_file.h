// PNG images of texture packs. Any thread.
#pragma once

#include <filesystem>
#include <optional>

#include "ochre/texture/texture_decode.h"

namespace ochre::gfx::png {

// Always 8-bit RGBA, whatever kind the file is. Nothing, after a line in the log: unreadable,
// damaged, or wider or higher than `largestSide`.
std::optional<ConvertedTexture> load_png_file(const std::filesystem::path& path, u32 largestSide);

}  // namespace ochre::gfx::png
