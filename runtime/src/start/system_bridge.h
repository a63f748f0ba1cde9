// Gives guest memory the contents that the console's boot code leaves behind.
#pragma once

#include <string_view>

#include "guest_memory.h"

namespace SystemBridge {

// Maps guest memory, seeds low memory, copies the game's executable into place and publishes
// the disc's file-system table. Once, on the main thread. Throws when any of it fails.
void Initialize();
void SeedLowMemDefaults(const Memory::Config& config);
// Null when no region has exactly this name.
const Memory::RegionConfig* FindRegionConfig(const Memory::Config& config, std::string_view name);

}  // namespace SystemBridge
