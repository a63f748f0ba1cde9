#include "drifmoor/os/guest_text.h"

#include "guest_memory.h"

GuestText ReadGuestText(u32 address, u32 limit) {
  GuestText result{"", true};
  while (result.text.size() < limit) {
    const u8 character = Memory::Read8(address++);
    if (character == 0) return result;
    result.text.push_back(static_cast<char>(character));
  }
  result.ended = false;
  return result;
}
