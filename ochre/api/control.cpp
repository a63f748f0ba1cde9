// Flushing, draw-done callbacks and the FIFO objects.
#include "gx/gx_control.h"

#include <utility>

#include "ochre/api/register_shadow.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

namespace {

GXDrawDoneCallback s_drawDoneCallback = nullptr;
GXFifoObj* s_cpuFifo = nullptr;
GXFifoObj* s_gpFifo = nullptr;

}  // namespace

// Sends register changes that setters left in the shadow; it does not wait for them to be decoded.
void GXFlush() {
  if (g_shadow.dirtyFlags != 0) write_dirty_state();
}
void GXOchrePublishDirtyState() { GXFlush(); }

// In either mode the callback runs on the calling thread, before this returns.
void GXDrawDone() {
  if (fifo::async_enabled()) {
    fifo::hand_off();
  } else {
    fifo::drain();
  }
  if (s_drawDoneCallback != nullptr) s_drawDoneCallback();
}
void GXSetDrawDone() { GXDrawDone(); }

// Returns the callback before, so that a caller can put it back; nullptr turns callbacks off.
GXDrawDoneCallback GXSetDrawDoneCallback(GXDrawDoneCallback callback) {
  return std::exchange(s_drawDoneCallback, callback);
}

// Sends the shadow's value again, unchanged.
void GXPixModeSync() { fifo::write_bp(g_shadow.peControl); }
void GXTexModeSync() { fifo::write_bp(0x63000000); }

void GXInitFifoBase(GXFifoObj*, void*, u32) {}
void GXInitFifoPtrs(GXFifoObj*, void*, void*) {}
void GXSaveCPUFifo(GXFifoObj*) {}
void GXGetFifoPtrs(const GXFifoObj*, void** readPointer, void** writePointer) {
  *readPointer = nullptr;
  *writePointer = nullptr;
}
// Just the pointer is kept, so the object must outlive its use here.
void GXSetCPUFifo(GXFifoObj* fifo) { s_cpuFifo = fifo; }
void GXSetGPFifo(GXFifoObj* fifo) { s_gpFifo = fifo; }
GXFifoObj* GXGetCPUFifo() { return s_cpuFifo; }
GXFifoObj* GXGetGPFifo() { return s_gpFifo; }

// Fixed answers: a loop that waits for readIdle ends at once.
void GXGetGPStatus(bool* overHighMark, bool* underLowMark, bool* readIdle, bool* commandIdle,
                   bool* breakpoint) {
  *overHighMark = *underLowMark = *commandIdle = *breakpoint = false;
  *readIdle = true;
}
