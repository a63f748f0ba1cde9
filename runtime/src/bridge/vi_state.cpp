/*
 * Passes on finished frame buffer copies by two routes: a tracker under g_viMutex, where each gets
 * a new generation, and, if switched on, a pair of atomics that keeps just the newest address.
 */
#include "bridge/vi_state.h"

#include <atomic>

#include "platform/environment.h"

std::mutex g_viMutex;
ViState g_vi;

namespace {

// The address is written first.
std::atomic<u32> g_kelvaneEarlyPresentFb{0};
std::atomic<bool> g_kelvaneEarlyPresentPending{false};

bool KelvanePresentOnCopyEnabled() {
  static const bool enabled = platform::IsSwitchedOn("OXBARROW_KELVANE_PRESENT_ON_COPY");
  return enabled;
}

}  // namespace

void VI_HLE_SetXfbReady(u32 frameBuffer) {
  const std::lock_guard lock(g_viMutex);
  if (frameBuffer != 0) g_vi.xfbReady.Announce(frameBuffer, ++g_vi.readyGeneration);
}

void VI_HLE_NoteKelvaneXfbCopied(u32 frameBuffer) {
  if (!KelvanePresentOnCopyEnabled()) return;
  g_kelvaneEarlyPresentFb = frameBuffer;
  g_kelvaneEarlyPresentPending.store(true, std::memory_order_release);
}

u32 TakeNotedCopy() {
  if (!g_kelvaneEarlyPresentPending.load(std::memory_order_acquire)) return 0;
  // Cleared before the address is read: a copy noted in between sets it again for the next call.
  g_kelvaneEarlyPresentPending = false;
  return g_kelvaneEarlyPresentFb;
}
