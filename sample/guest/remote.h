// The remote, as the game's library keeps it in guest memory.
#pragma once

#include "guest_variables.h"

namespace Remote {

// The newest sample. 80012514 fills it once a frame.
inline constexpr u32 kRecord = 0x80627000;
inline constexpr GuestWord held{kRecord + 0x00};
inline constexpr GuestWord pressed{kRecord + 0x04};
inline constexpr GuestWord released{kRecord + 0x08};
inline constexpr GuestReal pointerX{kRecord + 0x20};  // -1..1, right
inline constexpr GuestReal pointerY{kRecord + 0x24};  // -1..1, down
inline constexpr u32 kPointerState = kRecord + 0x5E;  // 2: it points at the screen

inline constexpr u32 kEntries = 0x80627100;  // the same samples one layer below
inline constexpr u32 kEntrySize = 0x38;
inline constexpr u32 kInfo = 0x80627500;

// What the library is told about the remote, and what for.
inline constexpr u32 kControlBlockWord = 0x8060C630;
inline constexpr u32 kControlBlock = 0x80626000;
inline constexpr u32 kExtensionCallback = kControlBlock + 0x8A0;
inline constexpr u32 kConnectCallback = kControlBlock + 0x8A4;
struct Event {
  GuestWord calls, channel, value;
};
constexpr Event EventAt(u32 index) {
  const u32 record = 0x80627600 + index * 0x10;
  return {{record}, {record + 4}, {record + 8}};
}
inline constexpr Event connected = EventAt(0);
inline constexpr Event extended = EventAt(1);
inline constexpr Event informed = EventAt(2);

// Smooths one number. The pointer has two, for x and for y.
inline constexpr u32 kFilterObjectWord = 0x8067DC18;
inline constexpr u32 kFilterObject = 0x80633000;
inline constexpr u32 kFilterX = kFilterObject + 0xC54;
inline constexpr u32 kFilterY = kFilterObject + 0xC68;

inline constexpr u32 kNotAnswered = 77;  // from a library function that the host didn't take over

}  // namespace Remote
