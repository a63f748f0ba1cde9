// Copies to the screen: what the window shows of them.
//
// Decoding thread or the thread that begins frames, with the GPU mutex.
#pragma once

namespace ochre::gx {

void clear_display_copy_cache();  // renderer end

}  // namespace ochre::gx
