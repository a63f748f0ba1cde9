// What the GX state knows of palettes.
#pragma once

#include "gx/gx_objects.h"

namespace ochre::gx {

struct TlutSlot {
  const void* data = nullptr;
  u32 format = 0;  // GXTlutFmt
  u16 count = 0;
  u32 id = 0;
  u64 version = 0;  // of raw bindings: a write generation, which needs all 64 bits
  u8 flags = 0;     // kTexObjRawBinding
};

}  // namespace ochre::gx
