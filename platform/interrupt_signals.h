// The user's request to end the program: Ctrl-C, the terminal that he closes, or the system.
#pragma once

namespace platform {

// From now on such a request does not end the process. Once, before WaitForInterrupt.
void CatchInterrupts();

// Waits for the next request. False when none came in this time; a negative time waits for ever.
bool WaitForInterrupt(int milliseconds);

// Makes such a request. Any thread.
void RequestInterrupt();

}  // namespace platform
