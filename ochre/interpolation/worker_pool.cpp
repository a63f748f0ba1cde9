/*
 * Splits a job of `count` calls among the caller and up to six detached threads. run publishes the
 * job under the mutex and wakes the threads; then all of them claim chunks from `next_` until none
 * are left. run waits for `active_` to reach 0 before it withdraws the job, so a thread that wakes
 * too late finds none and sleeps on.
 */
#include "ochre/interpolation/worker_pool.h"

#include <algorithm>
#include <thread>

#include "platform/thread.h"

namespace ochre::gx {
namespace {

constexpr u64 kChunk = 16;
constexpr u32 kMostThreads = 6;

}  // namespace

InterpolationWorkerPool& InterpolationWorkerPool::instance() {
  static InterpolationWorkerPool& pool = *new InterpolationWorkerPool;  // its threads never end
  return pool;
}

InterpolationWorkerPool::InterpolationWorkerPool() {
  const u32 processors = platform::CountProcessors().logical;
  // One processor is left to the caller: 4 give 3 threads, 16 give 6. Below 3 there are none, and
  // run does all the work itself.
  const u32 threads = processors < 3 ? 0 : std::min(processors - 1, kMostThreads);
  for (u32 i = 0; i < threads; ++i) std::thread([this] { WorkerMain(); }).detach();
}

void InterpolationWorkerPool::WorkOn(const std::function<void(u64)>& job, u64 count) {
  // 40 items go as 0 to 15, 16 to 31 and 32 to 39; a claim that starts at 48 ends the loop.
  for (u64 first = next_.fetch_add(kChunk); first < count; first = next_.fetch_add(kChunk)) {
    for (u64 item = first; item < std::min(first + kChunk, count); ++item) job(item);
  }
}

void InterpolationWorkerPool::WorkerMain() {
  platform::NameCurrentThread("Ochre blending");
  // The generation taken last, so that a thread joins each job at most once.
  u64 served = 0;
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [&] { return job_ != nullptr && generation_ != served; });
    // Counted before the lock is given back: the caller must not take the job away under us.
    served = generation_;
    ++active_;
    const auto& job = *job_;
    const u64 count = count_;
    lock.unlock();
    WorkOn(job, count);
    lock.lock();
    --active_;
  }
}

void InterpolationWorkerPool::run(u64 count, const std::function<void(u64)>& job) {
  std::unique_lock lock(mutex_);
  job_ = &job;
  count_ = count;
  next_ = 0;
  ++generation_;
  lock.unlock();
  changed_.notify_all();
  WorkOn(job, count);
  lock.lock();
  while (active_ != 0) {  // for the rest of a chunk: shorter than falling asleep
    lock.unlock();
    std::this_thread::yield();
    lock.lock();
  }
  job_ = nullptr;
}

}  // namespace ochre::gx
