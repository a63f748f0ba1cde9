// How the game talks to the I/O processor: requests in memory, and threads that wait for replies.
#pragma once

#include <initializer_list>

#include "guest_system.h"

enum class IoCommand : u32 {
  kOpen = 1,
  kClose = 2,
  kRead = 3,
  kWrite = 4,
  kSeek = 5,
  kIoctl = 6,
  kIoctlv = 7,
};

namespace Io {

// ---- Words that the game keeps about it

inline constexpr u32 kFileSystem = 0x80620600;  // descriptors, open while the game runs
inline constexpr u32 kDiscDrive = 0x80620604;
inline constexpr u32 kHashDevice = 0x80620608;
inline constexpr u32 kReplyQueue = kWaitQueues + 0x40;

// ---- Requests. Every thread that makes some has a place of its own for them.

inline constexpr u32 kLoaderThread = 0x80621000;
inline constexpr u32 kPlaces = 0x80623000;
inline constexpr u32 kPlaceSize = 0x200;

// Offsets in a place.
enum Offset : u32 {
  kResult = 0x04,
  kDescriptor = 0x08,
  kArguments = 0x0C,
  kDone = 0x3C,     // behind the request, for its reply
  kVectors = 0x40,  // up to eight buffers
  kInput = 0x80,    // paths, command blocks, small answers
};

inline u32 OwnPlace() { return kPlaces + (lw(kCurrentThread) == kLoaderThread ? kPlaceSize : 0); }

// The calling thread sleeps until the reply has come. Gives its result.
inline u32 Request(CpuContext* c, IoCommand command, u32 fd, std::initializer_list<u32> arguments) {
  const u32 place = OwnPlace();
  sw(place, static_cast<u32>(command));
  sw(place + kDescriptor, fd);
  u32 at = place + kArguments;
  for (const u32 argument : arguments) {
    sw(at, argument);
    at += 4;
  }
  r(3) = place;
  CALL(80012610);
  return r(3);
}

inline u32 Open(CpuContext* c, u32 path, u32 mode) {
  return Request(c, IoCommand::kOpen, 0, {path, mode});
}
inline void Close(CpuContext* c, u32 fd) { Request(c, IoCommand::kClose, fd, {}); }
inline bool Failed(u32 result) { return static_cast<s32>(result) < 0; }

}  // namespace Io
