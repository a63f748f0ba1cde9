// The live configuration and statistics of the renderer.
#pragma once

#include "ochre.h"

namespace ochre {

// Read at the time of use: the host changes options while frames run. Its strings are the
// renderer's own copies and never null after ochre_initialize, except basePath.
extern OchreConfig g_config;

// The host's view on guest memory; null until it installs them.
extern u64 (*g_guestWriteGenerationHook)(const void* bytes, u64 size);
extern void (*g_guestWriteNotifyHook)(void* bytes, u64 size);

namespace gfx {
extern OchreStats g_stats;
}

}  // namespace ochre
