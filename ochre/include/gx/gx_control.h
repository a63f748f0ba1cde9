// Start, synchronisation and direct register access of the graphics library.
#pragma once

#include "gx/gx_enums.h"

struct GXFifoObj {
  u8 unused[128];
};

using GXDrawDoneCallback = void (*)();

extern "C" {

// Sets every register to its default and starts an empty stream. May be called again.
GXFifoObj* GXInit(void* fifoBase, u32 fifoSize);

// Registers that depend on several calls are written late; both write them now.
void GXFlush();
void GXOchrePublishDirtyState();

// Does not wait when the stream is decoded on a thread of its own.
void GXDrawDone();
void GXSetDrawDone();
GXDrawDoneCallback GXSetDrawDoneCallback(GXDrawDoneCallback callback);  // returns the old one
void GXPixModeSync();
void GXTexModeSync();

// One BP register write, in stream order with everything before it.
void GXApplyBPReg(u32 address, u32 value);
// Bit n: a draw in this format would sample texture map n.
u32 GXRawDrawTextureMask(GXVtxFmt format);

// ---- There is no FIFO hardware: objects are only remembered. ----
void GXInitFifoBase(GXFifoObj* fifo, void* base, u32 size);
void GXInitFifoPtrs(GXFifoObj* fifo, void* readPointer, void* writePointer);
void GXGetFifoPtrs(const GXFifoObj* fifo, void** readPointer, void** writePointer);
void GXSetCPUFifo(GXFifoObj* fifo);
void GXSetGPFifo(GXFifoObj* fifo);
void GXSaveCPUFifo(GXFifoObj* fifo);
GXFifoObj* GXGetCPUFifo();
GXFifoObj* GXGetGPFifo();
void GXGetGPStatus(bool* overHighMark, bool* underLowMark, bool* readIdle, bool* commandIdle,
                   bool* breakpoint);

}  // extern "C"
