// The player's own keys: their short names, and their pictures in place of the game's pictures of
// remote buttons. Main thread.
#pragma once

#include <filesystem>
#include <string>

#include "platform/types.h"

namespace KelvaneKeyIcons {

// Writes the pictures as replacement textures below this folder; returns how many.
u64 Generate(const std::filesystem::path& applicationData);

// "Space", "Shift", "L-Click" for a binding code of input/key_bindings.h; "-" for none.
std::string KeyLabel(u32 binding);

}  // namespace KelvaneKeyIcons
