// OXBARROW_TRACE_KELVANE_GX (set to anything): lines about certain draws, from their decoding to
// the render pass.
#pragma once

#include <cstdlib>

namespace ochre {

// Any thread.
inline bool traces_gx() {
  static const bool wanted = std::getenv("OXBARROW_TRACE_KELVANE_GX") != nullptr;
  return wanted;
}

}  // namespace ochre
