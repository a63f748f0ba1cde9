// The running process: its number, and ending it without its usual farewell.
#pragma once

namespace platform {

int ProcessId();            // also the number of the main thread
bool ProcessLives(int id);  // any program's

// Ends the process with this code when it still lives after so many seconds. A new call replaces
// the one before; 0 seconds takes it back. For code that must not hang, whatever it runs into.
void EndProcessAfter(unsigned seconds, int code) noexcept;

// Calls the handler with the exit code when the process ends through exit or the end of main.
// Handlers run in reverse order, among the destructors of static objects.
void CallAtExit(void (*handler)(int code));

// No destructors, no at-exit handlers, no flushing of streams.
[[noreturn]] void EndProcessImmediately(int code) noexcept;

}  // namespace platform
