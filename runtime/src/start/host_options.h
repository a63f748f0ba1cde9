// Carries settings to readers that can't ask the configuration: environment variables, renderer
// switches, and the console's own settings file.
#pragma once

namespace KelvaneHostOptions {

// After the configuration is loaded, before the renderer and the GX consumer start. Variables
// that the user has set win. Main thread.
void ApplyAtStartup();

// After the renderer is up: the shape in which the picture is shown.
void ApplyPresentation(bool widescreen);

}  // namespace KelvaneHostOptions
