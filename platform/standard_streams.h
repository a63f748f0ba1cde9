// The process's standard output and error descriptors.
#pragma once

#include "platform/types.h"

namespace platform {

inline constexpr int kStandardOutput = 1;
inline constexpr int kStandardError = 2;

// Opens the null device on each of the three standard descriptors that is closed. Without it
// the next file that the program opens would take the number, and log lines would land in it.
// Also makes writing into a closed pipe an error instead of the end of the process.
void RepairStandardStreams();

struct Pipe {
  int readEnd = -1;
  int writeEnd = -1;
};

// A pipe that child processes don't inherit. Both ends are -1 when the system refuses.
Pipe OpenPipe();

// A further descriptor of the same open file, not inherited by child processes; -1 on failure.
int DuplicateDescriptor(int descriptor);
// Makes `target` mean what `source` means. False on failure.
bool ReplaceDescriptor(int source, int target);
// Closes and sets to -1; a descriptor that is -1 already is left alone.
void CloseDescriptor(int& descriptor);

// Waits until the descriptor has something to read or has ended: true. False once the other end of
// the pipe `stop` is closed and nothing is left to read. A reader that only waits for the end of
// its input would wait for every child process that inherited the output.
bool WaitForInput(int descriptor, int stop);

// At most `size` bytes; 0 at the end, -1 on an error. Repeats what a signal interrupted.
s64 ReadDescriptor(int descriptor, void* bytes, u64 size);
// Writes everything. False when the receiver is gone.
bool WriteDescriptor(int descriptor, const void* bytes, u64 size);

}  // namespace platform
