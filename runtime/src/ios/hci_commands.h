// The commands that a Bluetooth module gets from its host, and what this one answers.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "platform/types.h"

struct HciCommand {
  static constexpr u32 kHeaderSize = 3;  // opcode and parameter length
  static constexpr u16 kReset = 0x0C03;

  u16 opcode;
  std::span<const u8> parameters;

  // Empty when the lengths disagree.
  static std::optional<HciCommand> Read(std::span<const u8> packet);
};

struct HciAnswer {
  enum class Kind { Done, Refused, Unknown };
  Kind kind;
  std::vector<u8> returned;
};
// Settings are checked and then forgotten: nobody ever connects to whom they would matter.
HciAnswer RunHciCommand(const HciCommand& command);

std::vector<u8> CommandCompleteEvent(u16 opcode, std::span<const u8> returned);
