// Gives controllers the buttons that [controller] of Config.toml names. Main thread.
#pragma once

namespace settings_overlay {

// Every player whose controller changed since the last call. Buttons without a text keep theirs.
void ApplyConfiguredMappings();
// The next call starts anew with all players.
void ForgetConfiguredControllers();

}  // namespace settings_overlay
