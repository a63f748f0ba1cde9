// Asks the player for a disc image.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "platform/dialogs.h"

namespace KelvaneDiscPicker {

// Shows the message, if there is one, and then a file dialog. Empty when the player cancels or
// there is no display. Main thread; waits for the answer.
std::filesystem::path Prompt(std::string_view message);

// The file dialog while the game goes on. Does nothing when one is open. Main thread.
void BeginPrompt();
std::optional<platform::FileChoice> TakeAnswer();  // once; nothing: no answer yet

}  // namespace KelvaneDiscPicker
