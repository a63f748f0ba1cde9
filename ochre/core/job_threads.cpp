/*
 * Runs queued jobs on a fixed set of threads that live as long as the object. Add appends a job
 * and wakes one thread; Work takes the oldest and runs it with the mutex released.
 */
#include "ochre/core/job_threads.h"

#include <utility>

namespace ochre {

JobThreads::JobThreads(const std::string& name, u32 count, platform::ThreadPriority priority) {
  for (u32 i = 0; i < count; ++i) {
    threads_.emplace_back([this, name, priority] {
      platform::NameCurrentThread(name);
      if (priority != platform::ThreadPriority::Normal)
        platform::SetCurrentThreadPriority(priority);
      Work();
    });
  }
}

JobThreads::~JobThreads() {
  {
    // Set under the mutex, or a thread about to sleep could miss the wake-up and join would hang.
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  wake_.notify_all();
  for (std::thread& thread : threads_) thread.join();
}

void JobThreads::Add(std::function<void()> job) {
  {
    const std::lock_guard lock(mutex_);
    jobs_.push_back(std::move(job));
  }
  wake_.notify_one();
}

void JobThreads::Work() {
  std::unique_lock lock(mutex_);
  for (;;) {
    wake_.wait(lock, [this] { return stop_ || !jobs_.empty(); });
    // Comes before the queue, so jobs still waiting are dropped.
    if (stop_) return;
    {
      const std::function<void()> job = std::move(jobs_.front());
      jobs_.pop_front();
      lock.unlock();
      job();
    }  // what it holds is freed without the lock
    lock.lock();
  }
}

}  // namespace ochre
