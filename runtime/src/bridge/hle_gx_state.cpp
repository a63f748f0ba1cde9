/*
 * Creates the decoder's shared state, with default vertex formats.
 */
#include "bridge/hle_gx_state.h"

HleGxState& g_hleGxState = *new HleGxState;

HleGxState::HleGxState() : fifoStorage(4096) {
  for (AttributeFormats& format : vtxAttrFmt) format.fill({GXCompCnt{1}, GX_F32, 0});
}
