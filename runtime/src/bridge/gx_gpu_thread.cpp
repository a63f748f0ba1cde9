#include "bridge/gx_gpu_thread.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <exception>
#include <mutex>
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
constexpr std::chrono::milliseconds kLongestSleep{2};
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

  std::once_flag started;
  std::atomic<u32> threadId{0};
  ConsumerStatistics statistics;
};

// Never destroyed: the thread may outlive main.
Consumer& TheConsumer() {
  static Consumer& consumer = *new Consumer;
  return consumer;
}

std::vector<u8> g_retained;  // bursts kept at a breakpoint; main thread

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
  return depth != 0;
}

// The caller holds the state mutex, and something waits.
void DecodeOne(Consumer& consumer) {
  const Entry entry = consumer.ring.Take();
  ++t_decodingQueued;
  struct Guard {
    ~Guard() {
      KelvaneInputLatency::SetDecodingSubmitTime(0);
      --t_decodingQueued;
    }
  } const guard;
  if (entry.kind == Entry::Kind::Invalidation) {
    InvalidateEfbCopyDestinationsForRangeNow(entry.address, entry.length);
    return;
  }
  KelvaneInputLatency::SetDecodingSubmitTime(entry.submitNanos);
  GX_HLE_KelvaneConsumeGatherBurst(entry.burst);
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
    consumer.sleeping.store(true, std::memory_order_seq_cst);
    consumer.wake.wait_for(lock, kLongestSleep,
                           [&] { return !consumer.ring.Empty() || consumer.stop; });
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

void StartOnce(Consumer& consumer) {
  std::call_once(consumer.started, [&] {
    std::thread([&] { RunConsumer(consumer); }).detach();
    std::fputs("[gx] [kelvane-gpu-thread] started dedicated GX consumer\n", stderr);
  });
}

// ---- Producers

void Push(const Entry& entry) {
  Consumer& consumer = TheConsumer();
  StartOnce(consumer);
  while (true) {
    if (consumer.stop) return;  // nobody will decode it
    RethrowFailure(consumer);
    if (consumer.ring.TryPush(entry)) {
      if (consumer.sleeping.load(std::memory_order_seq_cst)) {
        const std::lock_guard lock(consumer.wakeMutex);
        consumer.wake.notify_one();
      }
      return;
    }
    ++consumer.statistics.fullStalls;
    if (t_lockDepth > 0 || t_onGpuThread) {
      DecodeInline(consumer);  // the consumer can't
    } else {
      std::this_thread::yield();
    }
  }
}

void PushBurst(const u8* burst, s64 submitNanos) {
  Entry entry{};
  entry.submitNanos = submitNanos;
  std::memcpy(entry.burst, burst, Entry::kBurstBytes);
  Push(entry);
}

void Retain(const u8* burst) {
  if (g_retained.size() > kMostRetainedBytes) {
    throw std::length_error("Stopped GP FIFO exceeded bounded storage");
  }
  g_retained.insert(g_retained.end(), burst, burst + Entry::kBurstBytes);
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
  static const bool enabled = platform::IsSwitchedOn("OXBARROW_KELVANE_GPU_THREAD");
  return enabled;
}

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
  if (KelvaneGpuCpReadBlocked()) {
    Retain(burst);
  } else {
    ResumeRetained();  // the breakpoint may have ended without a word
    PushBurst(burst, KelvaneInputLatency::NowNanos());
  }
  TheConsumer().statistics.NoteBurst();
}

void ResumeRetained() {
  if (!Enabled() || g_retained.empty() || KelvaneGpuCpReadBlocked()) return;
  const std::vector<u8> bursts = std::exchange(g_retained, {});
  for (u64 i = 0; i < bursts.size(); i += Entry::kBurstBytes) PushBurst(&bursts[i], 0);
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
  Entry entry{};
  entry.kind = Entry::Kind::Invalidation;
  entry.address = guestAddress;
  entry.length = length;
  Push(entry);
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
