// The console's own remotes, connected to this machine.
#pragma once

namespace WiiRemoteInput {

// Tells SDL whether to open them. Before the renderer starts SDL.
void ConfigureSdlHints(bool enabled);

}  // namespace WiiRemoteInput
