// The overlay and the services around it are not built yet: nothing is shown, asked or announced.
#include "overlay/discord_presence.h"
#include "overlay/key_icons.h"
#include "overlay/settings_overlay.h"
#include "overlay/update_check.h"

void settings_overlay::InitializeRuntimeSettings() {}
void settings_overlay::ImGuiInit(const OchreWindowSize*) {}
void settings_overlay::Draw() {}
void settings_overlay::AdvancePresentedFrame() {}
void settings_overlay::HandleEvents(const OchreEvent*) {}
void settings_overlay::ReleaseControllers() {}
void UpdateCheck::Start() {}
void DiscordPresence::Initialize(const std::string&, const std::string&) {}
void DiscordPresence::Shutdown() {}
bool KelvaneKeyIcons::Generate(const std::filesystem::path&) { return false; }
