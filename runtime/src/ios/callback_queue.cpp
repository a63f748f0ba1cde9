// Guest callbacks of finished requests, which wait until guest code may run.
#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>

#include "guest_dispatch.h"
#include "ios/guest_completions.h"
#include "ios/nand_log.h"
#include "platform/scoped_flag.h"

namespace {

struct PendingNandCallback {
  u32 callback;  // guest function
  s32 result;    // its r3
  u32 argument;  // its r4
};

struct CallbackQueue {
  std::mutex mutex;  // never held while guest code runs
  std::deque<PendingNandCallback> waiting;

  std::optional<PendingNandCallback> Take() {
    const std::lock_guard lock(mutex);
    if (waiting.empty()) return std::nullopt;
    const PendingNandCallback first = waiting.front();
    waiting.pop_front();
    return first;
  }
};
CallbackQueue& Queue() {
  static auto& queue = *new CallbackQueue;
  return queue;
}

constinit thread_local bool t_draining = false;

void Invoke(const PendingNandCallback& entry, CpuContext* context) {
  context->gpr[3] = static_cast<u32>(entry.result);
  context->gpr[4] = entry.argument;
  InvokeIndirectCpu(entry.callback, context);
}

void Run(const PendingNandCallback& entry, const CpuContext* context) {
  if (!ResolveCpuTargetInfo(entry.callback)) {
    LogNandError("InvokeNandCallback", "callback 0x%08X not found in registry", entry.callback);
  } else if (context) {
    CpuContext copy = *context;
    const CpuContextScope scope(&copy);
    Invoke(entry, &copy);
  } else {
    Invoke(entry, GetPersistentCpuContext());
  }
}

}  // namespace

void NandQueueIosCallback(u32 callback, s32 result, u32 argument) {
  if (callback == 0) return;
  const std::lock_guard lock(Queue().mutex);
  Queue().waiting.push_back({callback, result, argument});
}

bool NandProcessPendingCallbacks(CpuContext* context, s32 count) {
  constexpr s32 kAtLeast = 64;
  if (count <= 0 || t_draining) return false;
  const ScopedFlag draining(t_draining);
  const s32 limit = std::max(count, kAtLeast);
  s32 taken = 0;
  while (taken < limit) {
    const auto entry = Queue().Take();
    if (!entry) break;
    ++taken;
    Run(*entry, context);
  }
  return taken > 0;
}
