#include "bridge/gx_gpu_thread.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <exception>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <thread>
#include <utility>
#include <vector>

#include "bridge/command_ring.h"
#include "bridge/consumer_statistics.h"
#include "bridge/copy_destinations.h"
#include "bridge/cp_registers.h"
#include "bridge/gx_fifo.h"
#include "bridge/input_latency.h"
#include "diagnostics/trace_budget.h"
#include "ochre.h"
#include "platform/environment.h"
#include "platform/precise_sleep.h"
#include "platform/scoped_flag.h"
#include "platform/thread.h"

namespace GxGpuThread {
namespace {

using platform::SteadyNanos;

constexpr int kSpinsBeforeSleep = 4000;
constexpr std::chrono::microseconds kFirstSleep{50}, kLongestSleep{2000};
constexpr u64 kMostRetainedBytes = 64 << 20;

struct Consumer {
  CommandRing ring;
  std::mutex stateMutex;             // whoever decodes, or keeps others from it
  std::atomic<s32> waitingHosts{0};  // they go first
  std::atomic<bool> decoding{false};
  std::atomic<bool> stop{false};

  std::mutex wakeMutex;
  std::condition_variable wake;
  std::atomic<bool> sleeping{false};

  std::exception_ptr failure;  // written once, before `failed`
  std::atomic<bool> failed{false};

  std::atomic<bool> started{false};
  std::atomic<u32> threadId{0};
  ConsumerStatistics statistics;
  s64 submitNanos = 0;  // of the burst that is decoded; under the state mutex
};

// Never destroyed: the thread may outlive main.
Consumer& TheConsumer() {
  static Consumer& consumer = *new Consumer;
  return consumer;
}

// Main thread.
std::vector<u8> g_retained;  // bursts kept at a breakpoint
s64 g_latestInput = 0;       // that the consumer was told of

constinit bool g_callersDecode = false;

constinit thread_local bool t_onGpuThread = false;
constinit thread_local int t_decodingQueued = 0;
constinit thread_local int t_lockDepth = 0;

void RethrowFailure(Consumer& consumer) {
  if (consumer.failed.load(std::memory_order_acquire)) std::rethrow_exception(consumer.failure);
}

// The caller holds the state mutex.
bool AnythingWaits(Consumer& consumer) {
  const u64 depth = consumer.ring.Waiting();
  consumer.statistics.NoteDepth(depth);
  return depth != 0 || consumer.ring.HasNotes();
}

void Follow(Consumer& consumer, const Note& note) {
  switch (note.kind) {
    case Note::Kind::Invalidation:
      return InvalidateEfbCopyDestinationsForRangeNow(note.address, note.length);
    case Note::Kind::Input: consumer.submitNanos = note.nanos; return;
  }
}

// The caller holds the state mutex, and something waits.
void DecodeOne(Consumer& consumer) {
  ++t_decodingQueued;
  struct Guard {
    ~Guard() {
      KelvaneInputLatency::SetDecodingSubmitTime(0);
      --t_decodingQueued;
    }
  } const guard;
  if (consumer.ring.HasNotes()) {
    if (const std::optional<Note> note = consumer.ring.TakeNote()) return Follow(consumer, *note);
  }
  u8 burst[CommandRing::kBurstBytes];
  consumer.ring.Take(burst);
  KelvaneInputLatency::SetDecodingSubmitTime(consumer.submitNanos);
  GX_HLE_KelvaneConsumeGatherBurst(burst);
}

void DecodeInline(Consumer& consumer) {
  DecodeOne(consumer);
  ++consumer.statistics.inlineDecoded;
}

// ---- The consumer thread

void WaitForWork(Consumer& consumer) {
  const s64 start = SteadyNanos();
  consumer.statistics.idleSince = start;
  // While the game draws, the next burst is only microseconds away.
  for (int i = 0; i < kSpinsBeforeSleep && consumer.ring.Empty(); ++i) __builtin_ia32_pause();
  if (consumer.ring.Empty()) {
    std::unique_lock lock(consumer.wakeMutex);
    consumer.sleeping = true;
    const auto woken = [&] { return !consumer.ring.Empty() || consumer.stop; };
    // A burst that was stored in this moment may have missed that we sleep: a fence for each would
    // cost the game more than this second look.
    if (!consumer.wake.wait_for(lock, kFirstSleep, woken))
      consumer.wake.wait_for(lock, kLongestSleep, woken);
    consumer.sleeping = false;
  }
  if (!consumer.ring.Empty()) consumer.statistics.idleSince = 0;
  consumer.statistics.idleNanos += SteadyNanos() - start;
}

void DecodeWaiting(Consumer& consumer) {
  while (consumer.waitingHosts != 0) std::this_thread::yield();
  const s64 start = SteadyNanos();
  const std::lock_guard lock(consumer.stateMutex);
  consumer.statistics.consumerLockWaitNanos += SteadyNanos() - start;
  if (consumer.stop) return;
  const ScopedFlag decoding(consumer.decoding);
  consumer.statistics.idleSince = 0;
  try {
    while (AnythingWaits(consumer) && (consumer.waitingHosts == 0 || GX_HLE_KelvaneInsideDraw())) {
      DecodeOne(consumer);
    }
    if (consumer.ring.Empty() && !GX_HLE_KelvaneInsideDraw()) ochre_stream_flush();
  } catch (...) {
    // Before the lock is free: nobody may go on with a broken decoder.
    consumer.failure = std::current_exception();
    consumer.failed.store(true, std::memory_order_release);
    std::fputs("[gx] [kelvane-gpu-thread] consumer failed; error rethrown on guest thread\n",
               stderr);
  }
}

void RunConsumer(Consumer& consumer) {
  t_onGpuThread = true;
  ochre_set_thread_event_pump(false);
  platform::NameCurrentThread("Kelvane GX consumer");
  platform::SetCurrentThreadPriority(platform::ThreadPriority::AboveNormal);
  consumer.threadId = platform::CurrentThreadId();
  while (!consumer.stop && !consumer.failed) {
    if (consumer.ring.Empty()) {
      WaitForWork(consumer);
    } else {
      DecodeWaiting(consumer);
    }
  }
}

// Main thread.
void StartOnce(Consumer& consumer) {
  if (consumer.started.load(std::memory_order_relaxed)) return;
  std::thread([&] { RunConsumer(consumer); }).detach();
  consumer.started = true;
  std::fputs("[gx] [kelvane-gpu-thread] started dedicated GX consumer\n", stderr);
}

// ---- Producers

void Wake(Consumer& consumer) {
  if (!consumer.sleeping.load(std::memory_order_relaxed)) return;
  const std::lock_guard lock(consumer.wakeMutex);
  consumer.wake.notify_one();
}

// The ring is full, or nobody empties it any more. False: nobody will decode the burst.
bool WaitForRoom(Consumer& consumer) {
  if (consumer.stop) return false;
  RethrowFailure(consumer);
  ++consumer.statistics.fullStalls;
  if (t_lockDepth > 0) {
    DecodeInline(consumer);  // the consumer can't
  } else {
    std::this_thread::yield();
  }
  return true;
}

void PushBurst(Consumer& consumer, const u8* burst) {
  if (consumer.stop) return;
  const s64 input = KelvaneInputLatency::LatestInputNanos();
  if (input != g_latestInput) {
    g_latestInput = input;
    consumer.ring.Push({.kind = Note::Kind::Input, .nanos = input});
  }
  RethrowFailure(consumer);
  while (!consumer.ring.TryPush(burst)) {
    if (!WaitForRoom(consumer)) return;
  }
  Wake(consumer);
}

void Retain(const u8* burst) {
  if (g_retained.size() > kMostRetainedBytes) {
    throw std::length_error("Stopped GP FIFO exceeded bounded storage");
  }
  g_retained.insert(g_retained.end(), burst, burst + CommandRing::kBurstBytes);
}

// ---- The lock

void Acquire(Consumer& consumer) {
  if (t_lockDepth++ != 0) return;
  const s64 start = SteadyNanos();
  ++consumer.waitingHosts;
  consumer.stateMutex.lock();
  --consumer.waitingHosts;
  ++consumer.statistics.hostLocks;
  consumer.statistics.hostLockWaitNanos += SteadyNanos() - start;
}

void Release(Consumer& consumer) {
  if (--t_lockDepth == 0) consumer.stateMutex.unlock();
}

}  // namespace

bool Enabled() {
  static const bool enabled =
      !g_callersDecode && platform::IsSwitchedOn("OXBARROW_KELVANE_GPU_THREAD");
  return enabled;
}

void LeaveDecodingToCallers() { g_callersDecode = true; }

bool OnGpuThread() { return t_onGpuThread; }
bool DecodingQueued() { return t_decodingQueued > 0; }
bool Failed() { return Enabled() && TheConsumer().failed.load(std::memory_order_acquire); }
u32 NativeThreadId() { return Enabled() ? TheConsumer().threadId.load() : 0; }

bool Idle() {
  if (!Enabled()) return true;
  // In this order: an entry is taken only after `decoding` was set.
  const Consumer& consumer = TheConsumer();
  return consumer.ring.Empty() && !consumer.decoding;
}

void SubmitBurst(const u8* burst) {
  if (!Enabled() || t_onGpuThread) return GX_HLE_KelvaneConsumeGatherBurst(burst);
  Consumer& consumer = TheConsumer();
  StartOnce(consumer);
  if (KelvaneGpuCpReadBlocked()) {
    Retain(burst);
  } else {
    if (!g_retained.empty()) ResumeRetained();  // the breakpoint may have ended without a word
    PushBurst(consumer, burst);
  }
  consumer.statistics.NoteBurst();
}

void ResumeRetained() {
  if (!Enabled() || g_retained.empty() || KelvaneGpuCpReadBlocked()) return;
  const std::vector<u8> bursts = std::exchange(g_retained, {});
  for (u64 i = 0; i < bursts.size(); i += CommandRing::kBurstBytes)
    PushBurst(TheConsumer(), &bursts[i]);
  static TraceBudget trace(16);
  if (trace.Take()) {
    std::fprintf(stderr, "[gx] [kelvane-gpu-thread] resumed retained bytes=%zu\n", bursts.size());
  }
}

void DiscardRetained() { g_retained.clear(); }

bool QueueInvalidate(u32 guestAddress, u32 length) {
  if (!Enabled() || t_onGpuThread) return false;
  // After an error there is nothing left to keep in order, and the caller may be any thread.
  if (Failed()) return true;
  Consumer& consumer = TheConsumer();
  if (consumer.stop) return true;
  if (!consumer.started) return false;  // the renderer may not even run yet
  consumer.ring.Push({Note::Kind::Invalidation, guestAddress, length});
  Wake(consumer);
  return true;
}

void NoteBreakpointReported() { TheConsumer().statistics.NoteBreakpoint(); }

void Shutdown() {
  if (!Enabled()) return;
  Consumer& consumer = TheConsumer();
  {
    const std::lock_guard lock(consumer.wakeMutex);
    consumer.stop = true;
    consumer.wake.notify_all();
  }
  // Kept for the rest of the process: the renderer goes away next.
  if (!t_onGpuThread && t_lockDepth == 0) Acquire(consumer);
  ochre_stream_shutdown();
}

Lock::Lock() {
  if (!Enabled()) {
    ochre_stream_sync();
    return;
  }
  if (t_onGpuThread) return;
  Consumer& consumer = TheConsumer();
  Acquire(consumer);
  try {
    RethrowFailure(consumer);
    if (t_lockDepth == 1) {
      while (GX_HLE_KelvaneInsideDraw() && AnythingWaits(consumer)) DecodeInline(consumer);
      ochre_stream_sync();
    }
  } catch (...) {
    Release(consumer);
    throw;
  }
  locked_ = true;
}

Lock::~Lock() {
  if (locked_) Release(TheConsumer());
}

Sync::Sync() {
  if (!Enabled() || t_onGpuThread) return;
  Consumer& consumer = TheConsumer();
  ++consumer.statistics.syncs;
  while (AnythingWaits(consumer)) DecodeInline(consumer);
}

Sync::~Sync() = default;

}  // namespace GxGpuThread
