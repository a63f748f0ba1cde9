// The messages that the chat program understands, as compact JSON.
#pragma once

#include <string>

#include "overlay/discord_presence.h"

namespace DiscordPresence {

std::string HandshakeMessage(const std::string& clientId);
std::string ActivityMessage(const Activity& activity, int processId);

}  // namespace DiscordPresence
