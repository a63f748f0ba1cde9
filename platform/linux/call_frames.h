// From a function to its caller, by the tables that compilers write for exceptions.
//
// Works on a copy of registers and stack, so the thread itself may run on. Knows what compilers for
// x86-64 write; where anything else stands, the stack ends.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "platform/types.h"

namespace platform {

// By the numbers that the tables use.
struct FrameRegisters {
  static constexpr u32 kStackPointer = 7, kInstruction = 16;
  std::array<u64, 17> values{};

  u64& operator[](u64 number) { return values[number]; }
  u64 operator[](u64 number) const { return values[number]; }
};

struct StackCopy {
  u64 address = 0;  // where the first byte stood
  std::span<const u8> bytes;

  std::optional<u64> Read(u64 from) const;
};

// The table of one module, found by its index (PT_GNU_EH_FRAME).
class CallFrameTable {
 public:
  explicit CallFrameTable(const u8* index) : index_(index) {}

  // Changes the registers to those of the caller. `returned`: the instruction is one that a call
  // returns to, so the call before it counts. False: nobody called, or it can't be told.
  bool StepOut(FrameRegisters& registers, const StackCopy& stack, bool returned) const;

 private:
  const u8* FindFunction(u64 instruction) const;

  const u8* index_;  // null: none
};

}  // namespace platform
