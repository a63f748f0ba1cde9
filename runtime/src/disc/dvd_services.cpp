#include "disc/dvd_services.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "config/user_config.h"
#include "disc/current_disc.h"
#include "disc/guest_copy.h"
#include "guest_memory.h"
#include "platform/thread.h"

namespace {

using Clock = std::chrono::steady_clock;

struct ReadJob {
  u32 packet;
  u32 destination;
  u32 length;
  u64 offset;
  Clock::time_point due;
  std::vector<u8> bytes;
  bool succeeded = false;
};

// Carries reads to the disc thread and back, in order.
class DiscReads {
 public:
  void Submit(ReadJob job) {
    {
      const std::scoped_lock lock(mutex_);
      waiting_.push_back(std::move(job));
      // Never joined: it ends with the process, which may have to end amid a read from a dying
      // disk. All that it uses is never destroyed.
      if (!started_) std::thread([this] { Work(); }).detach();
      started_ = true;
    }
    submitted_.notify_one();
  }

  u32 DoneCount() const { return doneCount_; }

  std::optional<ReadJob> Take() {
    const std::scoped_lock lock(mutex_);
    if (done_.empty()) return std::nullopt;
    ReadJob job = std::move(done_.front());
    done_.pop_front();
    --doneCount_;
    return job;
  }

 private:
  void Work() {
    platform::NameCurrentThread("Kelvane disc reads");
    std::unique_lock lock(mutex_);
    for (;;) {
      submitted_.wait(lock, [this] { return !waiting_.empty(); });
      ReadJob job = std::move(waiting_.front());
      waiting_.pop_front();
      lock.unlock();
      try {
        job.bytes.resize(job.length);
        CurrentDisc::Read(job.offset, job.bytes);
        job.succeeded = true;
      } catch (const std::exception&) {  // logged where it happened; the game gets the failure
        job.bytes.clear();
      }
      lock.lock();
      done_.push_back(std::move(job));
      ++doneCount_;
    }
  }

  std::mutex mutex_;
  std::condition_variable submitted_;
  std::deque<ReadJob> waiting_, done_;  // under the mutex
  bool started_ = false;                // likewise
  std::atomic<u32> doneCount_{0};       // asked at every poll, hence without the lock
};

DiscReads& Reads() {
  static DiscReads& reads = *new DiscReads;
  return reads;
}

bool IsGuestMemory(u32 destination, u32 length) {
  return destination != 0 && Memory::Contains(destination, length);
}

}  // namespace

bool DVD_HLE_SubmitKelvanePartitionRead(u32 packet, u32 destination, u32 length, u64 byteOffset,
                                        u64 delayMicros) {
  // Asked each time: the settings overlay changes it while the game runs.
  const bool enabled = RuntimeConfigFile::Get().async_disc_reads.Value();
  if (!enabled || length == 0 || !IsGuestMemory(destination, length)) return false;
  Reads().Submit({packet,
                  destination,
                  length,
                  byteOffset,
                  Clock::now() + std::chrono::microseconds(delayMicros),
                  {}});
  return true;
}

bool DVD_HLE_ReadKelvanePartition(u32 destination, u32 length, u64 byteOffset) {
  if (length == 0) return true;
  if (!IsGuestMemory(destination, length)) return false;
  std::vector<u8> bytes(length);
  CurrentDisc::Read(byteOffset, bytes);
  CopyToGuestAsDma(destination, bytes.data(), length);
  return true;
}

u32 DVD_HLE_KelvaneCompletedReadCount() { return Reads().DoneCount(); }

bool DVD_HLE_TakeCompletedKelvaneRead(u32& packet, bool& succeeded, u64& remainingMicros) {
  const std::optional<ReadJob> job = Reads().Take();
  if (!job) return false;
  if (job->succeeded) CopyToGuestAsDma(job->destination, job->bytes.data(), job->length);
  packet = job->packet;
  succeeded = job->succeeded;
  const auto remaining =
      std::chrono::duration_cast<std::chrono::microseconds>(job->due - Clock::now()).count();
  remainingMicros = remaining > 0 ? static_cast<u64>(remaining) : 0;
  return true;
}
