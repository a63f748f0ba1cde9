// Turns command bytes into graphics state and recorded draws.
//
// The bytes are outside data: whatever they hold, nothing is read beyond them or beyond the arrays
// they name. A command that is cut off ends the buffer.
#pragma once

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace ochre::gx::fifo {

// Decodes from the start, holding the GPU mutex. Returns how far it came: `size`, or less behind a
// host callback (run it with dispatch_pending_host_callback) and before a draw that the open
// staging batch cannot take.
u32 process(const u8* data, u32 size, bool bigEndian);
void reset_cp_register_cache();

// ---- Host callbacks travel in the stream and run between the commands around them, without the
// GPU mutex. The payload is valid during the call only. ----
using HostCallback = void (*)(u32 id, const u8* payload, u32 size);
void set_host_callback(HostCallback callback);  // null: none
void invoke_host_callback(u32 id, const u8* payload, u32 size);
bool dispatch_pending_host_callback();  // false: none was pending

// Records one draw after everything written before, without a copy through the stream. False: the
// draw is empty, or `size` does not fit the current vertex layout.
bool submit_raw_draw(GXPrimitive primitive, GXVtxFmt format, const u8* vertices, u16 count,
                     u32 size);

}  // namespace ochre::gx::fifo
