// The overlay and the pictures of keys are not built yet: nothing is shown.
#include "overlay/key_icons.h"
#include "overlay/settings_overlay.h"

void settings_overlay::InitializeRuntimeSettings() {}
void settings_overlay::ImGuiInit(const OchreWindowSize*) {}
void settings_overlay::Draw() {}
void settings_overlay::AdvancePresentedFrame() {}
void settings_overlay::HandleEvents(const OchreEvent*) {}
void settings_overlay::ReleaseControllers() {}
bool KelvaneKeyIcons::Generate(const std::filesystem::path&) { return false; }
