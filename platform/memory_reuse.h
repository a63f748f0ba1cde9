// How the process treats memory that it has freed.
#pragma once

namespace platform {

// From now on freed memory stays with the process instead of going back to the system. For work
// that frees and takes megabytes again many times a second: fetching them anew costs more than the
// work itself. Any thread.
void KeepFreedMemory();

}  // namespace platform
