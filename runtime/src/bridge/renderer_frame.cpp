/*
 * Opens the renderer's frame on demand and marks it active. EnsureOchreFrameActive returns at once
 * while a frame is open; otherwise it syncs the stream and retries about once a millisecond until
 * the time-out, after which the flag is still false.
 */
#include "bridge/renderer_frame.h"

#include <cstdio>

#include "bridge/gx_gpu_thread.h"
#include "ochre.h"
#include "platform/precise_sleep.h"

std::atomic<bool> g_ochreFrameActive{false};
std::atomic<bool> g_ochreFrameHadWork{false};

namespace {

constexpr s64 kMillisecond = 1'000'000;

// Does nothing until SetWindowService replaces it, so the retry loop needs no null check.
void (*g_serveWindow)() = [] {};

}  // namespace

void SetWindowService(void (*serve)()) { g_serveWindow = serve; }

bool OpenOchreFrame() {
  if (!ochre_begin_frame()) return false;
  g_ochreFrameActive = true;
  return true;
}

void EnsureOchreFrameActive() {
  if (g_ochreFrameActive) return;
  ochre_stream_sync();
  BeginNextOchreFrameWithRetry(100);
}

void BeginNextOchreFrameWithRetry(u32 timeoutMilliseconds) {
  const s64 deadline = platform::SteadyNanos() + timeoutMilliseconds * kMillisecond;
  u32 attempts = 0;
  // Starting at 0 grants one attempt even when the time-out is 0.
  for (s64 now = 0; now < deadline; now = platform::SteadyNanos()) {
    // The consumer has no business with the window.
    if (!GxGpuThread::OnGpuThread()) g_serveWindow();
    if (OpenOchreFrame()) return;
    ++attempts;
    platform::SleepUntil(platform::SteadyNanos() + kMillisecond);
  }
  static std::atomic<u32> s_beginExpiredLogCount{0};
  const u32 expired = s_beginExpiredLogCount++;
  if (expired < 256 || (expired & 0xFF) == 0) {
    std::fprintf(
        stderr,
        "[gx] BeginOchreFrame retry EXPIRED after %u attempts; frame remains inactive (n=%u)\n",
        attempts, expired + 1);
  }
}
