#include <cstdio>

#include "drifmoor/gx/functions.h"

namespace {

bool InRange(const char* kind, u32 value, u32 max) {
  if (value <= max) return true;
  std::fprintf(stderr, "[gx] %s out of range: %u (max %u), ignoring\n", kind, value, max);
  return false;
}
bool IsRegister(u32 value) { return InRange("TEV register", value, 3); }

}  // namespace

void GX__SetTevColor_80171e10(u32 tevRegister, u32 color) {
  if (IsRegister(tevRegister)) PlainCall(GXSetTevColor, tevRegister, color);
}
