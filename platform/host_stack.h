// The native call stack of the calling thread, for reports to a person.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace platform {

struct HostFrame {
  u64 address = 0;     // the return address
  std::string module;  // full path of the program or library; empty when in none
  u64 moduleOffset = 0;
  std::string symbol;  // demangled; empty when unknown
  u64 symbolOffset = 0;
  std::string file;  // empty without line information
  int line = 0;
};

// The most recent call first, at most maxFrames. `skip` drops that many of the newest frames
// beside CaptureHostStack itself. Works across a fault, from the fault handler. Never throws;
// an empty result means that nothing could be captured.
std::vector<HostFrame> CaptureHostStack(int maxFrames = 64, int skip = 0) noexcept;

// Where the exception that is being handled was thrown, on whatever thread. Empty when there is
// none, or when many others were thrown since.
std::vector<HostFrame> StackOfCurrentException() noexcept;

// What the program knows about one code address.
HostFrame DescribeHostAddress(u64 address);

// The function's name alone, which is found much faster; empty when unknown.
std::string FunctionName(u64 address);

// Return addresses of another process that runs the same program. What lies in a library that only
// that process has loaded is told by module and offset alone. Addresses become those of this
// process.
std::vector<HostFrame> DescribeStackOf(int process, void* const* addresses, int count);

// Loads what capturing needs, so that a later capture inside a fault loads no library.
void PrepareHostStackCapture();

}  // namespace platform
