#include "bridge/hle_gx_state.h"

HleGxState& g_hleGxState = *new HleGxState;

HleGxState::HleGxState() : fifoStorage(4096) {
  for (AttributeFormats& format : vtxAttrFmt) format.fill({GXCompCnt{1}, GX_F32, 0});
}

u32 HleGxState::NextEnabledAttr(int attribute) const {
  for (u32 next = static_cast<u32>(attribute + 1); next < vtxDesc.size(); ++next) {
    if (vtxDesc[next] != GX_NONE) return next;
  }
  return kNoAttribute;
}

u32 HleGxState::ResetVertex() {
  attrCursor = NextEnabledAttr(-1);
  compIndex = 0;
  return attrCursor;
}
