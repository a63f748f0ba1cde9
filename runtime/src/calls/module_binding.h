// A loaded module and the translated functions that stand for it.
//
// Binding proves that guest memory holds exactly the module that was translated: the game's loader
// has patched every relocated field as expected, and the rest of each section has the right digest.
// Guest CPU thread only.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "rso_modules.h"
#include "translated_function_registry.h"

class KelvaneRsoRuntime {
 public:
  KelvaneRsoRuntime() = delete;

  struct Function {
    RawDispatchRecord record;
    u32 entries = 0;  // calls from outside the dispatchers' memory
  };

  struct Binding {
    const KelvaneRsoModule* module;
    u32 base;    // the module's header
    u32 prolog;  // as the header had it when the module was bound
    u32 epilog;
    std::vector<u32> sectionBases;
    std::unordered_map<u32, Function> functions;  // by runtime address
    std::unordered_map<u32, u32> thunks;          // runtime address -> where it jumps to
    u32 functionsEntered = 0;
    u32 activeFrames = 0;  // calls that are running now

    // Throws std::runtime_error for an address in no section.
    u32 RuntimeAddress(u32 nominal) const;
    u32 NominalAddress(u32 runtime) const;  // unchanged when in no section
    // The header in memory is still this module's.
    bool IsStillLoaded() const;
  };

  // Empty when the memory around the called address does not look like this module. Once it does,
  // every difference throws std::runtime_error.
  static std::unique_ptr<Binding> Bind(u32 calledAddress, const KelvaneRsoModule& module);

  // The cached mirrors of both memories, where code can run.
  static bool GuestRam(u32 address) {
    return (address >= 0x80000000 && address < 0x81800000) ||
           (address >= 0x90000000 && address < 0x98000000);
  }

  static std::string Sha256(const std::vector<u8>& bytes);
};

// The destination of a relative branch at this address; false for any other instruction.
bool DecodeRelativeBranch(u32 address, u32 instruction, u32& target);
