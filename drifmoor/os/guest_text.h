// Texts that the game passes by their address.
//
// Threads: main thread.
#pragma once

#include <string>
#include <string_view>

#include "platform/types.h"

struct GuestText {
  std::string text;
  bool ended;  // a zero byte came within the limit
};

// Reads byte by byte until the zero byte, at most `limit` bytes. Throws Memory::AccessViolation
// where there is no memory.
GuestText ReadGuestText(u32 address, u32 limit);

// Stores it with its zero byte. Throws Memory::AccessViolation likewise.
void WriteGuestText(u32 address, std::string_view text);
