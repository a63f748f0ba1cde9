// When written commands take effect.
//
// Normally the producer decodes its own buffer at every drain. With asynchronous decoding it hands
// filled buffers to the decoder thread and only waits where it must.
#pragma once

#include "platform/types.h"

namespace ochre::gx::fifo {

// ---- Producer thread, and decoder thread where noted ----
void drain();     // everything written so far has taken effect; nothing to do on the decoder thread
void commit();    // a draw is complete: a good moment to hand over
void hand_off();  // gives the buffer to the decoder thread; never inside a draw or a display list
void sync();      // hands over and waits

// Decodes a whole range, running host callbacks and submitting full batches on the way. Throws
// gfx::StagingCapacityError for a draw that fits no batch.
void process_all(const u8* data, u32 size, bool bigEndian);

// ---- Asynchronous decoding. Chosen before the first command; its thread starts with the first
// hand-off. A failure of the decoder is thrown once, by the producer's next call. ----
void set_async_enabled(bool enabled);
bool async_enabled();
bool async_idle();
void shutdown_async();

// ---- Any thread ----
bool on_decoder_thread();
u32 decoder_native_thread_id();  // 0: it never ran

}  // namespace ochre::gx::fifo
