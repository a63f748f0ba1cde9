// Ranges of guest memory whose contents are produced when somebody first reads them.
// The interface is in guest_memory.h and memory_inline.h; this is for the tables.
#pragma once

namespace Memory {

// Takes the direct way to read from every MiB that a waiting range touches.
void HideDeferredSlices();

}  // namespace Memory
