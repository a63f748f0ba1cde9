// What happened to the window, as the host sees it.
#pragma once

#include "ochre.h"

namespace ochre {

// The list ends with OCHRE_NONE and stays valid until the next call. Blocks while the game is
// paused. Main thread.
const OchreEvent* poll_events();

}  // namespace ochre
