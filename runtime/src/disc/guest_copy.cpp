/*
 * Writes host bytes to guest memory in a fixed order: first the guard, then the copy, last the
 * notice to the graphics caches.
 */
#include "disc/guest_copy.h"

#include <cstring>

#include "bridge/guest_write_generations.h"
#include "guest_memory.h"
#include "memory/executable_ranges.h"

void CopyToGuestAsDma(u32 guestAddress, const void* bytes, u32 length) {
  if (length == 0) return;
  RecompMod::HandleExecutableWrite(guestAddress, length, 0);
  std::memcpy(Memory::GetPointer(guestAddress, length), bytes, length);
  GxNotifyGuestRamDmaWrite(guestAddress, length);
}
