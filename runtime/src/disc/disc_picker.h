// Asks the player for a disc image.
#pragma once

#include <filesystem>
#include <string_view>

namespace KelvaneDiscPicker {

// Shows the message, if there is one, and then a file dialog. Empty when the player cancels or
// there is no display. Main thread; waits for the answer.
std::filesystem::path Prompt(std::string_view message);

}  // namespace KelvaneDiscPicker
