// What the sound libraries keep in the game's memory.
//
// The game may not have them laid out yet when sound starts, so nothing here throws: what can't be
// read is 0, what can't be written is skipped.
#pragma once

#include "guest_memory.h"

struct QuietWord {
  u32 address;

  operator u32() const { return Memory::Contains(address, 4) ? Memory::Read32(address) : 0; }
  const QuietWord& operator=(u32 value) const {
    Memory::TryWrite32(address, value);
    return *this;
  }
};

// ---- Audio interface
inline constexpr QuietWord kInterfaceInitialised{0x80386448};
inline constexpr QuietWord kInsideCallback{0x8038644C};
inline constexpr QuietWord kCallbackStack{0x8038647C};
inline constexpr QuietWord kBufferCallback{0x80386480};

// ---- Sound processor
inline constexpr QuietWord kProcessorInitialised{0x80386608};
inline constexpr QuietWord kTaskAsserted{0x80386610};
inline constexpr QuietWord kAssertedTask{0x80386614};
inline constexpr QuietWord kTaskUnused{0x80386618};
inline constexpr QuietWord kLastTask{0x8038661C};
inline constexpr QuietWord kFirstTask{0x80386620};
inline constexpr QuietWord kRunningTask{0x80386624};

// A program for the sound processor.
struct DspTask {
  u32 address;

  QuietWord State() const { return {address}; }  // 0 added, 1 running
  QuietWord Priority() const { return {address + 0x04}; }
  QuietWord Flags() const { return {address + 0x08}; }  // 1: in the list
  QuietWord Program() const { return {address + 0x0C}; }
  QuietWord ProgramLength() const { return {address + 0x10}; }
  QuietWord ProgramTarget() const { return {address + 0x14}; }
  QuietWord Data() const { return {address + 0x18}; }
  QuietWord DataLength() const { return {address + 0x1C}; }
  QuietWord DataTarget() const { return {address + 0x20}; }
  u32 Vectors() const { return address + 0x24; }  // where it starts and resumes, 16 bits each
  QuietWord InitCallback() const { return {address + 0x28}; }
  QuietWord ResumeCallback() const { return {address + 0x2C}; }
  QuietWord DoneCallback() const { return {address + 0x30}; }
  QuietWord RequestCallback() const { return {address + 0x34}; }
  QuietWord Next() const { return {address + 0x38}; }
  QuietWord Previous() const { return {address + 0x3C}; }
};
