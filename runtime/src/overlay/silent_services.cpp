// The pictures of keys are not built yet: the game shows its own.
#include "overlay/key_icons.h"

bool KelvaneKeyIcons::Generate(const std::filesystem::path&) { return false; }
