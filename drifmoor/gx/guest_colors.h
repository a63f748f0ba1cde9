// Colours that the game passes by their address. An unreadable address throws
// Memory::AccessViolation.
#pragma once

#include "drifmoor/plain_call.h"
#include "guest_memory.h"
#include "gx/gx_objects.h"

template <>
struct FromGuest<GXColor> {
  static GXColor Convert(u32 address) {
    const u32 rgba = Memory::Read32(address);
    return {static_cast<u8>(rgba >> 24), static_cast<u8>(rgba >> 16), static_cast<u8>(rgba >> 8),
            static_cast<u8>(rgba)};
  }
};
