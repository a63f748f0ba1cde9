// What the player must read in the picture, told by rooms that stand below it. The overlay shows it
// for half a minute (overlay/notices.h); whoever tells also writes it to the log, where it stays.
// Any thread.
#pragma once

#include <optional>
#include <string>

void TellPlayer(std::string message);

// The oldest one that nobody has taken yet.
std::optional<std::string> TakePlayerMessage();
