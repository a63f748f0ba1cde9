// Until vertices with indices and display lists are built: such draws and lists are skipped.
#include "bridge/display_list.h"
#include "bridge/vertex_stream.h"

void GxStream::StreamOpenDraw() { g_hleGxState.inDraw = false; }
void GxStream::PublishOchreVtxState(GXVtxFmt, OchreVtxPublishOptions) {}
void GX__CallDisplayList_80172f64(u32, u32) {}
