/*
 * Hands one list at a time to a long-lived thread through pending_ and running_, which together
 * mean busy. Post sets pending_; Run turns it into running_, mixes without the lock, then releases
 * the held replies and wakes the joiners. The caller needs EnsureRunning, then Join, then Post,
 * since Post overwrites the list without waiting. TakeReplies later collects what finished lists
 * released.
 */
#include "audio/mix_worker.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <system_error>
#include <utility>

#include "audio/mix_memory.h"
#include "platform/thread.h"

namespace AxDspHle {

namespace {

constexpr u32 kOutputBytes = kFrameSamples * 4;
constexpr u32 kPhysical = 0x1FFFFFFF;  // the same memory shows at several addresses

std::atomic<void (*)()> g_completionHook{nullptr};

void ReportFailure(const char* what) {
  static std::atomic<bool> reported{false};
  if (reported.exchange(true)) return;
  std::fprintf(stderr, "[audio] worker aborted a command list: %s\n", what);
  std::fflush(stderr);
}

// A failed list still counts as done: the game waits for its replies.
void Mix(AXWii& mixer, const AXCommandList& list) {
  // An exception that left the thread's function would end the program.
  try {
    mixer.ExecuteCommandList(list);
  } catch (const std::exception& error) {
    ReportFailure(error.what());
  } catch (...) {
    ReportFailure("unknown exception");
  }
}

bool Overlaps(const CommandListScan& outputs, u32 address, u32 length) {
  const u32 first = address & kPhysical;
  const u32 count = std::min(outputs.outputs, 4u);
  return std::any_of(outputs.outputAddresses, outputs.outputAddresses + count, [&](u32 output) {
    const u32 written = output & kPhysical;
    // Both ranges exclude their end, so ranges that only touch don't overlap. Masked, 0x80001000
    // and 0xC0001000 are both 0x1000 and do meet.
    return written < first + length && first < written + kOutputBytes;
  });
}

}  // namespace

void MixWorker::SetCompletionHook(void (*hook)()) { g_completionHook = hook; }

MixWorker::~MixWorker() {
  if (!thread_.joinable()) return;
  {
    const std::lock_guard lock(mutex_);
    stopRequested_ = true;
  }
  workReady_.notify_all();
  thread_.join();
}

bool MixWorker::EnsureRunning() {
  if (thread_.joinable()) return true;
  if (!MixMemoryIsMapped()) return false;
  std::fputs("[audio] starting the AX/DSP mix worker thread\n", stderr);
  try {
    thread_ = std::thread([this] { Run(); });
  } catch (const std::system_error&) {
    std::fputs("[audio] failed to start the mix worker; mixing inline\n", stderr);
    return false;
  }
  return true;
}

void MixWorker::Post(const AXCommandList& list, const CommandListScan& outputs,
                     std::vector<u32> replies) {
  // No lock is needed here: the worker is idle after the Join, and reads list_ only once it has
  // seen pending_ under the mutex.
  list_ = list;
  {
    const std::lock_guard lock(mutex_);
    heldReplies_ = std::move(replies);
    outputs_ = outputs;
    pending_ = true;
  }
  workReady_.notify_one();
}

void MixWorker::Run() {
  t_onMixWorker = true;
  platform::NameCurrentThread("AX mix worker");
  platform::SetCurrentThreadPriority(platform::ThreadPriority::High);
  for (;;) {
    {
      std::unique_lock lock(mutex_);
      workReady_.wait(lock, [this] { return stopRequested_ || pending_; });
      // A list that is pending when the stop is requested is still mixed; the next round ends the
      // thread.
      if (!pending_) return;
      pending_ = false;
      running_ = true;
    }
    Mix(mixer_, list_);
    bool released;
    {
      const std::lock_guard lock(mutex_);
      released = !heldReplies_.empty();
      // Done under the same lock that clears running_, so whoever returns from Join finds these
      // replies in TakeReplies.
      releasedReplies_.insert(releasedReplies_.end(), heldReplies_.begin(), heldReplies_.end());
      heldReplies_.clear();
      running_ = false;
    }
    workDone_.notify_all();
    // Called with the lock released, so a hook that calls TakeReplies doesn't deadlock.
    void (*const hook)() = g_completionHook;
    if (released && hook) hook();
  }
}

void MixWorker::Join() {
  std::unique_lock lock(mutex_);
  workDone_.wait(lock, [this] { return !Busy(); });
}

void MixWorker::JoinIfWriting(u32 address, u32 length) {
  std::unique_lock lock(mutex_);
  if (!Busy() || !Overlaps(outputs_, address, length)) return;
  workDone_.wait(lock, [this] { return !Busy(); });
}

std::vector<u32> MixWorker::TakeReplies() {
  const std::lock_guard lock(mutex_);
  return std::exchange(releasedReplies_, {});
}

}  // namespace AxDspHle
