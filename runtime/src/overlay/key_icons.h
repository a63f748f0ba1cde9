// Pictures of keyboard keys in place of the game's pictures of remote buttons.
#pragma once

#include <filesystem>

namespace KelvaneKeyIcons {

// Writes them as replacement textures below the user's data. True when there are any.
bool Generate(const std::filesystem::path& applicationData);

}  // namespace KelvaneKeyIcons
