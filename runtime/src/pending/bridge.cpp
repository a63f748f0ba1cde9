// Until the renderer caches guest memory: there is nothing to tell it.
#include "bridge/guest_write_generations.h"

void GxNotifyGuestRamDmaWrite(u32, u32) {}
