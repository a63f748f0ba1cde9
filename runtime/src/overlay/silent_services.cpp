// The pictures of keys are not built yet: the game shows its own.
#include "overlay/key_icons.h"

u64 KelvaneKeyIcons::Generate(const std::filesystem::path&) { return 0; }
