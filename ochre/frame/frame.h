// Life of the renderer core and of its frames.
//
// A frame is opened, recorded, sealed by the thread that ends it, and then encoded and submitted,
// either at once or by the frame worker while the next frame is being recorded.
#pragma once

#include "platform/types.h"

namespace ochre::gfx {

void initialize();  // with the device
void shutdown();    // no encoding afterwards

bool begin_frame();
void end_frame();
// Drops the open frame, if any. Main thread.
void abort_frame();

// Frames start from the EFB as the frame before left it, instead of a cleared one.
void set_efb_persistence(bool persistent);
// For the calling thread; false: it must make no window-system call.
void set_thread_event_pump(bool pumps);

// Lets read-backs and callbacks proceed after a submission. No core lock may be held.
void after_submit();

}  // namespace ochre::gfx
