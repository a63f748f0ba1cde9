/*
 * Copies texts between guest memory and host strings, one byte at a time.
 */
#include "drifmoor/os/guest_text.h"

#include "guest_memory.h"

GuestText ReadGuestText(u32 address, u32 limit) {
  GuestText result{"", true};
  while (result.text.size() < limit) {
    const u8 character = Memory::Read8(address++);
    if (character == 0) return result;
    result.text.push_back(static_cast<char>(character));
  }
  // The limit was used up without a zero byte; a limit of 0 reads nothing.
  result.ended = false;
  return result;
}

void WriteGuestText(u32 address, std::string_view text) {
  for (const char character : text) Memory::Write8(address++, static_cast<u8>(character));
  Memory::Write8(address, 0);
}
