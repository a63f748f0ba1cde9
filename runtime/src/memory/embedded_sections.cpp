/*
 * Copies the built-in data sections into guest memory once in a run, and remembers that in a flag
 * which makes later calls return at once.
 */
#include <cstdio>
#include <cstring>

#include "embedded_image.h"
#include "guest_memory.h"

namespace {
bool g_dataInitialized = false;  // main thread, at start
}

void LoadEmbeddedSections(const EmbeddedSection* sections, u64 count) {
  if (g_dataInitialized) return;
  g_dataInitialized = true;
  std::printf("[runtime] Initializing embedded data sections...\n");
  std::fflush(stdout);
  for (u64 i = 0; i < count; ++i) {
    const EmbeddedSection& section = sections[i];
    // A section that Memory::Contains refuses is left out without a message, and the loop goes on
    // with the next.
    if (!Memory::Contains(section.guestAddress, section.size)) continue;
    std::memcpy(Memory::GetPointer(section.guestAddress, section.size), section.bytes,
                section.size);
    std::printf("[runtime]   Loaded %s (%llu bytes) @ 0x%08X\n", section.name,
                static_cast<unsigned long long>(section.size), section.guestAddress);
    std::fflush(stdout);
  }
}

bool EmbeddedSectionsLoaded() { return g_dataInitialized; }
