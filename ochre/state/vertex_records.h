// How vertices lie in the stream and in the host's attribute arrays.
#pragma once

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace ochre::gx {

struct VtxAttrFmt {
  GXCompCnt cnt = GXCompCnt{0};
  GXCompType type = GXCompType{0};
  u8 frac = 0;  // fixed-point fraction bits
  bool operator==(const VtxAttrFmt&) const = default;
};

struct ArrayState {
  const void* data = nullptr;  // the host's memory; may change until it is staged
  u32 size = 0;
  u8 stride = 0;
  bool littleEndian = true;
};

}  // namespace ochre::gx
