// The colours of a colour-indexed texture.
#pragma once

#include "ochre/texture/byte_buffer.h"
#include "platform/types.h"

namespace ochre::gfx {

struct Palette {
  ArrayRef<u8> entries;     // big-endian, two bytes each
  u32 format = 0;           // GXTlutFmt
  u64 digest = 0;           // of both
  bool fromObject = false;  // else the game brought it to the console's texture memory by itself
};

}  // namespace ochre::gfx
