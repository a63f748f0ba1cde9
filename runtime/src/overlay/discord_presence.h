// Shows in the player's chat program that the game is running.
#pragma once

#include <string>

namespace DiscordPresence {

// An application id that isn't 1 to 32 digits counts as none. Never throws.
void Initialize(const std::string& clientId, const std::string& activity);
void Shutdown();  // safe when never initialised

}  // namespace DiscordPresence
