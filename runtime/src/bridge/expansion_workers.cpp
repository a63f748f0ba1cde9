#include "bridge/expansion_workers.h"

#include <algorithm>
#include <system_error>
#include <thread>

#include "platform/thread.h"

namespace KelvaneDlVertices {

MappedExpansionWorkers& MappedExpansionWorkers::Instance() {
  static auto& workers = *new MappedExpansionWorkers;
  return workers;
}

MappedExpansionWorkers::MappedExpansionWorkers() {
  const u32 processors = platform::CountProcessors().logical;
  const u32 wanted = processors < 3 ? 0 : std::min(processors - 2, 2u);
  try {
    for (; threads_ < wanted; ++threads_) std::thread([this] { WorkerLoop(); }).detach();
  } catch (const std::system_error&) {
    // The system gives no more threads: draws are expanded by fewer, or by the caller alone.
  }
}

void MappedExpansionWorkers::Job::Work() {
  for (u32 chunk = next++; chunk < chunks; chunk = next++) expand(chunk);
}

bool MappedExpansionWorkers::Run(u32 chunks, const std::function<void(u32)>& expand) {
  if (threads_ == 0) return false;
  const std::lock_guard run(runMutex_);
  Job job{expand, chunks};
  {
    const std::lock_guard lock(stateMutex_);
    job_ = &job;
    ++generation_;
  }
  workReady_.notify_all();
  job.Work();
  // Whoever has not woken by now is not waited for: there is nothing left to do.
  std::unique_lock lock(stateMutex_);
  job_ = nullptr;
  workDone_.wait(lock, [this] { return busy_ == 0; });
  return true;
}

void MappedExpansionWorkers::WorkerLoop() {
  platform::NameCurrentThread("GX vertices");
  u64 seen = 0;
  std::unique_lock lock(stateMutex_);
  while (true) {
    workReady_.wait(lock, [&] { return job_ != nullptr && generation_ != seen; });
    seen = generation_;
    Job* job = job_;
    ++busy_;
    lock.unlock();
    job->Work();
    lock.lock();
    if (--busy_ == 0) workDone_.notify_one();
  }
}

}  // namespace KelvaneDlVertices
