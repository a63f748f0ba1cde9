// The crash file: what the player sends when the game has ended by itself.
#pragma once

#include <string_view>

#include "platform/types.h"

struct CpuContext;

namespace RuntimeCrash {

struct CrashFacts {
  std::string_view reason;
  std::string_view details;
  const u32* guestJumpTarget = nullptr;  // the address that was called in vain
  const CpuContext* guest;
  std::string_view hostStack;
};
// Writes crash_<reason>.txt: the details, the guest's registers and stack with the names of its
// functions, its threads, the native stack.
void WriteCrashFile(const CrashFacts& facts);
// The images of guest memory beside it, which take a slow disc a minute: after all that is small.
void WriteMemoryImages(std::string_view reason);

// The same about this process as it stands, and once per process, if the game ran, the images of
// guest memory.
// `guestJumpTarget` is the address that was called in vain, or null.
void WriteCrashArtifacts(std::string_view reason, std::string_view details,
                         const u32* guestJumpTarget) noexcept;

// The guest called an address that has no translated function.
[[noreturn]] void FatalMissingGuestTarget(u32 guestAddress, CpuContext* context) noexcept;

}  // namespace RuntimeCrash
