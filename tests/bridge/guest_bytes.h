// Writes what the game keeps in memory: arrays and display lists.
#pragma once

#include "guest_memory.h"
#include "os_hooks.h"
#include "small_console.h"

namespace small_console {

// As the game does: stores, then a flush of the data cache.
inline void Put(u32 guestAddress, std::span<const u8> bytes) {
  for (u32 i = 0; i < bytes.size(); ++i) Memory::Write8(guestAddress + i, bytes[i]);
  KelvaneNotifyGuestDcRange(guestAddress, static_cast<u32>(bytes.size()));
}

inline test::CommandBytes& CallList(test::CommandBytes& commands, u32 guestAddress, size_t size) {
  return commands.U8(0x40).U32(guestAddress).U32(static_cast<u32>(size));
}

}  // namespace small_console
