// Writes framebuffer copies back into guest memory, where the console leaves them.
//
// Small copies are read back without waiting: recorded with a frame, written when the GPU has
// finished it, unless the game has written there itself since (awaited_bytes.h). Others wait for an
// explicit flush and are dropped when their frame is sealed.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "gx/gx_enums.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx::efb_ram {

// After every texture copy; the decoding thread. A newer copy to the same destination wins.
void schedule(void* destination, u32 width, u32 height, GXTexFmt format, TexturePtr texture);

// --- The frame's small copies, in this order ----------------------------------------------------

void seal_async_downloads();  // while sealing, before `cancel`; pushes uniforms
void encode_async_downloads(const wgpu::CommandEncoder& encoder);  // after the frame's passes
void after_submit();  // after every submission; no core lock held

void cancel();       // drops what is not sealed: frame seal and abort
void abort_async();  // drops what is sealed but not encoded: frame abort
void shutdown();

// --- Explicit flush; `destination` null means all -----------------------------------------------

bool has_pending(const void* destination);
bool prepare_downloads(const void* destination);  // true: there is something to encode
void encode_downloads(const wgpu::CommandEncoder& encoder, const void* destination);
bool complete_downloads();  // waits for the GPU; false: at least one failed

// All of it: the open frame's copies are in guest memory afterwards. The main thread, without the
// GPU mutex.
bool flush(const void* destination);

}  // namespace ochre::gfx::efb_ram
