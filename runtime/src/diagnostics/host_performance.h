// How busy the game keeps the machine: the whole process, each thread, and the graphics card.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/processor_load.h"
#include "platform/types.h"

namespace HostPerformance {

struct Thread {
  u32 id = 0;
  f64 cpuPercent = 0;  // 100: one logical processor
};

// Of the last second.
struct Snapshot {
  bool cpuValid = false;
  bool gpuValid = false;
  u32 processorCount = 0;       // logical ones
  f64 cpuPercent = 0;           // 100: all of them
  f64 cpuCores = 0;             // 1: one of them
  f64 gpuPercent = 0;           // of the busiest engine
  std::string gpuEngine;        // its name
  std::vector<Thread> threads;  // busiest first
};

// One thread. Ask as often as you like: it measures once a second, and the first figures come with
// the second measurement.
class Sampler {
 public:
  Sampler();
  const Snapshot& Poll();

 private:
  void MeasureProcess(s64 elapsed);
  void MeasureThreads(s64 elapsed);
  void MeasureGraphics(s64 elapsed);

  Snapshot snapshot_;
  s64 measuredAt_ = 0;  // 0: never
  // Of the measurement before
  s64 processNanos_ = 0;
  std::map<u32, s64> threadNanos_;
  std::vector<platform::GraphicsEngine> engines_;
};

}  // namespace HostPerformance
