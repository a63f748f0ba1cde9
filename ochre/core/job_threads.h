// Threads for work beside the game. They take jobs in the order in which these came.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/thread.h"

namespace ochre {

class JobThreads {
 public:
  JobThreads(const std::string& name, u32 count,
             platform::ThreadPriority priority = platform::ThreadPriority::Normal);
  ~JobThreads();  // waits for the jobs at hand, drops the others

  u32 Count() const { return static_cast<u32>(threads_.size()); }
  void Add(std::function<void()> job);  // any thread

 private:
  void Work();

  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<std::function<void()>> jobs_;  // under mutex_
  bool stop_ = false;                       // under mutex_
  std::vector<std::thread> threads_;
};

}  // namespace ochre
