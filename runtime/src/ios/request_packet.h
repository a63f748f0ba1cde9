// A request as the game lays it out in guest memory, and what becomes of it.
#pragma once

#include <array>

#include "platform/types.h"

enum class IosCommand : u32 {
  Open = 1,
  Close = 2,
  Read = 3,
  Write = 4,
  Seek = 5,
  Ioctl = 6,
  Ioctlv = 7,
  Reply = 8,  // written over the command when the request comes back
};

// Forty bytes of big-endian words in this order.
struct IosRequestPacket {
  static constexpr u32 kResult = 4;      // offset in guest memory
  static constexpr u32 kDescriptor = 8;  // in a reply: the command that it answers

  u32 address;  // where it lies; not part of it
  IosCommand command;
  u32 result;
  u32 descriptor;
  std::array<u32, 5> arguments;
  u32 callback;
  u32 callbackArgument;

  static IosRequestPacket Read(u32 address);
};

// Executing a request ends in one of three ways.
struct IosAnswer {
  enum class Kind {
    Done,         // with this result
    Pending,      // somebody completes it later
    Unsupported,  // nobody serves it, which ends the game
  };
  Kind kind = Kind::Unsupported;
  s32 result = 0;

  static constexpr IosAnswer Done(s32 result) { return {Kind::Done, result}; }
  static constexpr IosAnswer Pending() { return {Kind::Pending}; }
  static constexpr IosAnswer Unsupported() { return {}; }
};
