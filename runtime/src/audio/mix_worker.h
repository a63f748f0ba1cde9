// Mixes command lists on a thread of its own, one at a time, while the game runs on.
//
// The game learns of a finished list by its replies, which are held back until then. Whoever
// touches the mixer, or memory that a list writes, joins first.
//
// Threads: everything here is called by the main thread, or with the lock that orders its callers.
// No call waits for the completion hook, so the hook may take locks that those callers hold.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "audio/ax_mixer.h"

namespace AxDspHle {

class MixWorker {
 public:
  explicit MixWorker(AXWii& mixer) : mixer_(mixer) {}
  ~MixWorker();  // finishes the list it has
  MixWorker(const MixWorker&) = delete;
  MixWorker& operator=(const MixWorker&) = delete;

  // Starts the thread with its first use. False: mix the list yourself.
  bool EnsureRunning();
  // Call only after a Join. The outputs are the addresses of the sound frames that the list writes.
  void Post(const AXCommandList& list, const CommandListScan& outputs, std::vector<u32> replies);

  void Join();
  // Waits only when the list being mixed writes to this range.
  void JoinIfWriting(u32 address, u32 length);

  // The replies of finished lists, in order. Each is given out once.
  std::vector<u32> TakeReplies();

  // Runs on the worker after each list whose replies are ready.
  static void SetCompletionHook(void (*hook)());

 private:
  void Run();
  bool Busy() const { return pending_ || running_; }  // under mutex_

  AXWii& mixer_;
  std::thread thread_;
  AXCommandList list_;  // the poster's until it is posted, then the worker's

  std::mutex mutex_;  // guards what follows
  std::condition_variable workReady_, workDone_;
  bool stopRequested_ = false;
  bool pending_ = false;
  bool running_ = false;
  CommandListScan outputs_;
  std::vector<u32> heldReplies_;
  std::vector<u32> releasedReplies_;
};

}  // namespace AxDspHle
