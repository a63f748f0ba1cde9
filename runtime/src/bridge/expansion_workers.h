// Two threads that help with large draws.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "platform/types.h"

namespace KelvaneDlVertices {

class MappedExpansionWorkers {
 public:
  // Starts the threads at the first call. They are never stopped: the decoding thread may still
  // need them while the process ends, and without a job they only wait.
  static MappedExpansionWorkers& Instance();

  // Calls expand(0) to expand(chunks - 1), each once, on the caller and the threads. It must not
  // throw. False: there are no threads, and nothing was done. Any thread; one job at a time.
  bool Run(u32 chunks, const std::function<void(u32)>& expand);

 private:
  struct Job {
    const std::function<void(u32)>& expand;
    const u32 chunks;
    std::atomic<u32> next{0};
    void Work();
  };

  MappedExpansionWorkers();
  void WorkerLoop();

  u32 threads_ = 0;      // fixed after construction
  std::mutex runMutex_;  // taken before stateMutex_
  std::mutex stateMutex_;
  std::condition_variable workReady_, workDone_;
  Job* job_ = nullptr;  // under stateMutex_, as all below
  u64 generation_ = 0;  // counts jobs
  u32 busy_ = 0;        // threads that hold the job
};

}  // namespace KelvaneDlVertices
