/*
 * Passes whole samples between threads: both sides copy under one mutex, so a reader never gets
 * half of a newer sample.
 */
#include "input/remote_debug.h"

#include <mutex>

namespace KelvaneRemoteDebug {
namespace {
std::mutex kelvaneRemoteDebugMutex;
Snapshot kelvaneRemoteDebug{};  // under the mutex
}  // namespace

// Fills `out` even when the answer is false.
bool Read(Snapshot& out) {
  const std::lock_guard lock(kelvaneRemoteDebugMutex);
  out = kelvaneRemoteDebug;
  return out.keyboardMouse != 0;
}

void Publish(const Snapshot& snapshot) {
  const std::lock_guard lock(kelvaneRemoteDebugMutex);
  kelvaneRemoteDebug = snapshot;
}

}  // namespace KelvaneRemoteDebug
