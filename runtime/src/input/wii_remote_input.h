// The console's own remotes, connected to this machine.
#pragma once

#include "input/kpad_sample.h"

namespace WiiRemoteInput {

// Tells SDL whether to open them. Before the renderer starts SDL.
void ConfigureSdlHints(bool enabled);

// What is connected as player 0 to 3, bridging short losses of the connection.
Kind EffectiveKind(u32 port);

}  // namespace WiiRemoteInput
