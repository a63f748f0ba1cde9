#include "platform/memory_reuse.h"

#include <malloc.h>

namespace platform {

void KeepFreedMemory() {
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
  // Setting one limit ends the library's own adaption of the other, which would stay very low.
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
}

}  // namespace platform
