/*
 * Turns a guest address into a host pointer; address 0 and access violations give null, the latter
 * logged.
 */
#include "bridge/guest_pointer.h"

#include "diagnostics/memory_error_log.h"
#include "guest_memory.h"

u8* GuestToHostPtr(u32 guestAddress, u64 bytes) {
  if (guestAddress == 0) return nullptr;
  try {
    return Memory::GetPointer(guestAddress, bytes);
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("gx", "GX guest pointer", violation);
    return nullptr;
  }
}
