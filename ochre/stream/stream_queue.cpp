/*
 * Moves filled buffers from a producer to one detached worker thread and brings the emptied ones
 * back for reuse. Push appends to a bounded deque; Run takes from its front, decodes with the lock
 * released and puts the buffer on the free list that TakeFree searches. One mutex guards this
 * state, and three condition variables announce new work, freed space and finished work. A stop is
 * final, whether requested or caused by a failed chunk, since nothing clears the flag.
 */
#include "ochre/stream/stream_queue.h"

#include <algorithm>
#include <thread>

namespace ochre::gx::fifo {
namespace {
constexpr size_t kKeptBuffers = 8;
}

void StreamQueue::Start(Callbacks callbacks) {
  const std::lock_guard lock(mutex_);
  if (started_) return;
  started_ = true;
  // Detached: the queue is never destroyed, and at exit the thread may hold locks of the renderer
  // that a join would wait for.
  std::thread([this, callbacks = std::move(callbacks)] { Run(callbacks); }).detach();
}

void StreamQueue::Stop() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  workReady_.notify_all();
  spaceFree_.notify_all();
  idle_.notify_all();
}

void StreamQueue::Push(StreamBuffer chunk) {
  {
    std::unique_lock lock(mutex_);
    RethrowLocked();
    // The limits are tested before the chunk is added, so a queue holding 15 MiB of 16 still
    // accepts a 4 MiB chunk, and an oversized chunk enters an empty queue instead of waiting
    // forever.
    spaceFree_.wait(lock, [&] {
      return stopping_ || failure_ || (queuedBytes_ < byteLimit_ && pending_.size() < chunkLimit_);
    });
    // The decoder may have failed while this thread was waiting for space.
    RethrowLocked();
    if (stopping_) {
      free_.push_back(std::move(chunk));
      return;
    }
    queuedBytes_ += chunk.size;
    pending_.push_back(std::move(chunk));
  }
  workReady_.notify_one();
}

StreamBuffer StreamQueue::TakeFree(u32 capacity) {
  {
    const std::lock_guard lock(mutex_);
    const auto found = std::find_if(free_.begin(), free_.end(), [&](const StreamBuffer& buffer) {
      return buffer.capacity >= capacity;
    });
    if (found != free_.end()) {
      StreamBuffer buffer = std::move(*found);
      free_.erase(found);
      buffer.size = 0;
      return buffer;
    }
  }
  return StreamBuffer(capacity);
}

void StreamQueue::Sync() {
  std::unique_lock lock(mutex_);
  idle_.wait(lock, [&] { return failure_ || stopping_ || (pending_.empty() && !busy_); });
  RethrowLocked();
}

void StreamQueue::RethrowFailure() {
  const std::lock_guard lock(mutex_);
  RethrowLocked();
}

void StreamQueue::RethrowLocked() {
  // The exchange clears the failure, so it is thrown once; stopping_ remains set, and later pushes
  // are dropped.
  if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
}

bool StreamQueue::Idle() {
  const std::lock_guard lock(mutex_);
  return pending_.empty() && !busy_;
}

void StreamQueue::Run(const Callbacks& callbacks) {
  callbacks.initializeThread();
  std::unique_lock lock(mutex_);
  while (true) {
    workReady_.wait(lock, [&] { return stopping_ || !pending_.empty(); });
    if (stopping_) break;
    StreamBuffer chunk = std::move(pending_.front());
    pending_.pop_front();
    queuedBytes_ -= chunk.size;
    // Set under the same lock as the pop, so Sync cannot find the queue empty while the last chunk
    // is still being decoded.
    busy_ = true;
    lock.unlock();
    spaceFree_.notify_all();

    std::exception_ptr failure;
    try {
      callbacks.process(chunk.data, chunk.size);
    } catch (...) {
      failure = std::current_exception();
    }

    lock.lock();
    busy_ = false;
    if (free_.size() < kKeptBuffers) free_.push_back(std::move(chunk));
    if (failure) {
      failure_ = failure;
      stopping_ = true;
      spaceFree_.notify_all();
    }
    idle_.notify_all();
  }
  // Dropping the abandoned chunks lets Idle report true after a stop.
  pending_.clear();
  queuedBytes_ = 0;
  idle_.notify_all();
}

}  // namespace ochre::gx::fifo
