/*
 * Runs one encoding job at a time on a long-lived thread. hand_to_frame_worker puts the job into a
 * single slot and marks the worker busy; WorkerMain moves it out, runs it unlocked and then clears
 * the mark that wait_worker_idle watches. One condition variable serves both directions, so each
 * change notifies all waiters.
 */
#include "ochre/pass/frame_worker.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

#include "ochre/core/gpu_mutex.h"
#include "ochre/core/log.h"
#include "platform/thread.h"

namespace ochre::gfx {
namespace {

constexpr Module Log{"ochre::gfx"};

struct FrameWorker {
  std::mutex mutex;
  std::condition_variable changed;
  std::thread thread;
  std::function<void()> frame;  // under mutex, as the next two
  bool busy = false;
  bool stop = false;
  std::atomic<u32> threadId{0};
};
// Never destroyed: the process may end while the thread works.
FrameWorker& g_frameWorker = *new FrameWorker;
std::atomic<void (*)()> g_waitCallback{nullptr};

// A frame that cannot be encoded leaves the GPU in an unknown state, and nobody could catch it.
void Encode(const std::function<void()>& frame) {
  try {
    frame();
  } catch (const std::exception& error) {
    Log.fatal("Encoding a frame failed: {}", error.what());
  }
}

void WorkerMain() {
  platform::NameCurrentThread("Ochre frames");
  g_frameWorker.threadId = platform::CurrentThreadId();
  g_frameWorker.threadId.notify_all();
  std::unique_lock lock(g_frameWorker.mutex);
  while (true) {
    g_frameWorker.changed.wait(lock, [] { return g_frameWorker.stop || g_frameWorker.frame; });
    // A stop with a frame still in the slot runs that frame first; the next turn finds the slot
    // empty and returns.
    if (!g_frameWorker.frame) return;
    std::function<void()> frame = std::exchange(g_frameWorker.frame, nullptr);
    lock.unlock();
    Encode(frame);
    // Done before `busy` is cleared, so whoever sees the worker idle knows that the captures are
    // gone too.
    frame = nullptr;  // releases what the frame held
    lock.lock();
    g_frameWorker.busy = false;
    g_frameWorker.changed.notify_all();
  }
}

}  // namespace

void start_frame_worker() {
  g_frameWorker.stop = false;
  g_frameWorker.thread = std::thread(WorkerMain);
  // Blocks until the new thread has published its id.
  g_frameWorker.threadId.wait(0);
}

void stop_frame_worker() {
  if (!frame_worker_running()) return;
  {
    const std::lock_guard lock(g_frameWorker.mutex);
    g_frameWorker.stop = true;
  }
  g_frameWorker.changed.notify_all();
  g_frameWorker.thread.join();
  // Lets a later start wait for the new thread's id instead of finding the old one.
  g_frameWorker.threadId = 0;
}

bool frame_worker_running() { return g_frameWorker.thread.joinable(); }

void hand_to_frame_worker(std::function<void()> encodeFrame) {
  {
    const std::lock_guard lock(g_frameWorker.mutex);
    g_frameWorker.frame = std::move(encodeFrame);
    // Set together with the frame, so a waiter cannot see an idle worker before the thread has
    // woken up.
    g_frameWorker.busy = true;
  }
  g_frameWorker.changed.notify_all();
}

u32 frame_worker_thread_id() { return g_frameWorker.threadId; }

void set_frame_wait_callback(void (*callback)()) { g_waitCallback = callback; }

void wait_worker_idle(bool runCallback) {
  std::unique_lock lock(g_frameWorker.mutex);
  while (!g_frameWorker.changed.wait_for(lock, std::chrono::milliseconds(1),
                                         [] { return !g_frameWorker.busy; })) {
    void (*callback)() = g_waitCallback;
    if (!runCallback || callback == nullptr) continue;
    // The worker needs this mutex to report that it is done, and the callback may itself hand over
    // a frame.
    lock.unlock();
    callback();
    lock.lock();
  }
}

}  // namespace ochre::gfx
