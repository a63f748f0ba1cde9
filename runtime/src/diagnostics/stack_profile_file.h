// What a stack profile leaves: the samples for tools, and the functions for people.
#pragma once

#include <filesystem>
#include <span>
#include <system_error>
#include <vector>

#include "platform/stack_sampling.h"
#include "platform/types.h"

namespace StackProfiler {

// All that a run has seen. Times in microseconds since its start.
struct Recording {
  static constexpr u64 kTick = ~u64{0};
  // In order: kTick and the time; or a thread, the number of its frames and these.
  std::vector<u64> stream;
  std::vector<std::array<u64, 5>> counters;  // the time, then StackProfiler::Counters

  std::vector<u32> threads;
  std::vector<platform::LoadedModule> modules;
  f64 seconds = 0;
  f64 firstThreadMs = 0;  // its processor time
  u64 samples = 0;
  u64 failures = 0;

  void AddTick(u64 time) { stream.insert(stream.end(), {kTick, time}); }
  void AddStack(u32 thread, std::span<const u64> frames);
};

std::error_code WriteSamples(const Recording& recording, const std::filesystem::path& file);
// For each thread the functions that were seen most, with their shares of its samples.
std::error_code WriteFunctions(const Recording& recording, const std::filesystem::path& file);

}  // namespace StackProfiler
