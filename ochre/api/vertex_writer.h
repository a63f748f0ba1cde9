// The draw between GXBegin and GXEnd, for those who must give it up.
#pragma once

namespace ochre::gx::fifo {

// Closes an open draw without drawing it. Producer thread.
void abort_vertex_writer();

}  // namespace ochre::gx::fifo
