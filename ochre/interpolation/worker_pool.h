// Threads that share the short work at the end of a frame.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "platform/types.h"

namespace ochre::gx {

class InterpolationWorkerPool {
 public:
  // Made on first use. Its threads wait for work until the process ends.
  static InterpolationWorkerPool& instance();

  // Calls job(0) to job(count - 1), here and on the threads, and returns when all are done. One
  // caller at a time.
  void run(u64 count, const std::function<void(u64)>& job);

 private:
  InterpolationWorkerPool();
  void WorkerMain();
  void WorkOn(const std::function<void(u64)>& job, u64 count);

  std::mutex mutex_;
  std::condition_variable changed_;
  const std::function<void(u64)>* job_ = nullptr;  // under mutex, as the next three
  u64 count_ = 0;
  u64 generation_ = 0;
  u32 active_ = 0;  // threads that work on the job
  std::atomic<u64> next_{0};
};

}  // namespace ochre::gx
