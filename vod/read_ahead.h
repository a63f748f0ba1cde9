// Reads on while the game uses what it has: who read a long run will want what follows. The longer
// the run, the further ahead, so that a game that jumps about does not pay for what it never reads.
//
// Two threads decrypt and check the stretches ahead, each its own.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "vod/byte_source.h"

namespace vod {

class ReadAhead {
 public:
  explicit ReadAhead(std::unique_ptr<ByteSource> source);
  ~ReadAhead();  // waits for the threads

  u64 Size() const { return source_->Size(); }
  // As ByteSource::Read. One thread at a time.
  void Read(u64 offset, std::span<u8> out);

 private:
  struct Stretch {
    u64 index;
    std::vector<u8> bytes;  // written by the thread that claimed it, until `done`
    bool claimed = false;   // these three under the mutex
    bool done = false;
    bool failed = false;
  };

  void Work();
  void Expect(u64 offset);
  std::shared_ptr<Stretch> Find(u64 index);

  const std::unique_ptr<ByteSource> source_;
  u64 runStart_ = 0, runEnd_ = 0;  // what was read without a gap up to now; reading thread only

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::shared_ptr<Stretch>> stretches_;  // under the mutex, as is `stopping_`
  bool stopping_ = false;
  std::vector<std::thread> threads_;  // started by the first sequential read
};

}  // namespace vod
