// Call stacks of other threads of this process, while they run.
//
// A running thread is interrupted only for as long as it takes to copy its registers and the newest
// part of its stack, some microseconds. The copy is unwound afterwards, by the caller. A thread
// that still sleeps where it was seen before isn't disturbed.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

namespace platform {

// A program or library, as it lies in memory.
struct LoadedModule {
  u64 base = 0;
  u64 size = 0;
  std::string path;
};

// One at a time in the process. Used by one thread, which isn't among the sampled ones.
class StackSampler {
 public:
  static constexpr u32 kMaxFrames = 96;

  StackSampler();  // from now on its modules stay loaded
  ~StackSampler();
  StackSampler(const StackSampler&) = delete;
  StackSampler& operator=(const StackSampler&) = delete;

  const std::vector<LoadedModule>& Modules() const;  // by their base

  // Where the thread is, then where each of the calls returns to, the newest first. Ends at a frame
  // that lies in no module. Empty: the thread couldn't be interrupted. Valid until the next call.
  std::span<const u64> Sample(u32 thread);

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace platform
