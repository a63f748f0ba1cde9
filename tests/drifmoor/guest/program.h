// A small game that lives on Drifmoor's library functions, and nothing else: its code calls them as
// translated code does, by their entries (func_*), with guest addresses for all that they point at.
//
// Each part is a function of its own in a file of its own, listed in program.cpp. "play" runs the
// whole game; OXBARROW_TEST_PART names another part to run instead.
#pragma once

#include <initializer_list>
#include <string_view>

#include "cpu_context_scope.h"
#include "guest_memory.h"
#include "translated_function_registry.h"

// Makes a function of the game known by its guest address, for threads and callbacks. At namespace
// scope. The game's own code lies from 0x80400000 on.
struct GuestFunction {
  GuestFunction(u32 guestAddress, const char* name, TranslatedFunction function) {
    TranslatedFunctionInfo info;
    info.guestAddress = guestAddress;
    info.name = name;
    info.hostEntry = info.invoke = function;
    TranslatedFunctionRegistry::Register(info);
  }
};

// The game's data: all zero at the start, and nobody else's. Around it lies other code.
inline constexpr u32 kGameData = 0x80D00000;
inline constexpr u32 kGameDataSize = 0x100000;

// Calls a library function of the kind that finds its arguments in the registers.
inline u32 Call(TranslatedFunction function, std::initializer_list<u32> arguments = {}) {
  u32* argument = &g_currentCpuContext->gpr[3];
  for (const u32 value : arguments) *argument++ = value;
  function(g_currentCpuContext);
  return g_currentCpuContext->gpr[3];
}

// Stores a text with its zero byte.
inline void StoreText(u32 address, std::string_view text) {
  for (const char character : text) Memory::Write8(address++, static_cast<u8>(character));
  Memory::Write8(address, 0);
}
