// Carries filled buffers from the producer to the decoder thread, in order.
//
// A full queue makes the producer wait. When decoding fails, the thread ends and the producer gets
// the exception once; what it pushes afterwards is dropped.
#pragma once

#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <mutex>
#include <vector>

#include "ochre/stream/stream_buffer.h"

namespace ochre::gx::fifo {

class StreamQueue {
 public:
  struct Callbacks {  // all run on the decoder thread
    std::function<void()> initializeThread;
    std::function<void(const u8* data, u32 size)> process;
  };

  explicit StreamQueue(u64 byteLimit = 16 << 20, u64 chunkLimit = 1024)
      : byteLimit_(byteLimit), chunkLimit_(chunkLimit) {}

  // Starts the thread, which runs for as long as the process unless stopped. A second call does
  // nothing. The queue must live as long.
  void Start(Callbacks callbacks);
  void Stop();  // at the next chunk; queued ones are abandoned

  void Push(StreamBuffer chunk);
  StreamBuffer TakeFree(u32 capacity);  // empty, at least this large
  void Sync();                          // waits until everything pushed is decoded
  void RethrowFailure();
  bool Idle();

 private:
  void Run(const Callbacks& callbacks);
  void RethrowLocked();

  const u64 byteLimit_;
  const u64 chunkLimit_;
  std::mutex mutex_;  // guards everything below
  std::condition_variable workReady_;
  std::condition_variable spaceFree_;
  std::condition_variable idle_;
  std::deque<StreamBuffer> pending_;
  std::vector<StreamBuffer> free_;
  u64 queuedBytes_ = 0;
  bool started_ = false;
  bool stopping_ = false;
  bool busy_ = false;
  std::exception_ptr failure_;
};

}  // namespace ochre::gx::fifo
