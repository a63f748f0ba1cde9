/*
 * Holds the single definitions of the renderer's shared settings, host hooks and statistics.
 */
#include "ochre/core/config.h"

namespace ochre {

OchreConfig g_config{};
u64 (*g_guestWriteGenerationHook)(const void* bytes, u64 size) = nullptr;
void (*g_guestWriteNotifyHook)(void* bytes, u64 size) = nullptr;

namespace gfx {
OchreStats g_stats{};
}

}  // namespace ochre
