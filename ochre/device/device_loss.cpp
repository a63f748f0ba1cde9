#include "ochre/device/device_loss.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>

#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "ochre/device/names.h"

namespace ochre::webgpu {
namespace {

constexpr Module Log{"ochre::gpu"};

// Reason and message are complete before the flag is set.
struct DeviceLoss {
  wgpu::DeviceLostReason reason = wgpu::DeviceLostReason::Unknown;
  char message[256] = {};
  std::atomic<bool> lost{false};
};
DeviceLoss g_deviceLoss;

}  // namespace

void note_device_lost(wgpu::DeviceLostReason reason, std::string_view message) {
  // The renderer's own release.
  if (reason == wgpu::DeviceLostReason::Destroyed || g_deviceLoss.lost.load()) return;
  const size_t length = std::min(message.size(), sizeof(g_deviceLoss.message) - 1);
  std::memcpy(g_deviceLoss.message, message.data(), length);
  g_deviceLoss.message[length] = '\0';
  g_deviceLoss.reason = reason;
  g_deviceLoss.lost.store(true, std::memory_order_release);
}

void forget_device_loss() {
  g_deviceLoss.lost = false;
  g_deviceLoss.reason = wgpu::DeviceLostReason::Unknown;
  g_deviceLoss.message[0] = '\0';
}

void fail_if_device_lost() {
  if (!g_deviceLoss.lost.load(std::memory_order_acquire)) return;
  // Never unlocked: a second thread that sees the loss must not report it while the first does.
  static std::mutex& once = *new std::mutex;
  once.lock();
  const char* reason = NameOf(g_deviceLoss.reason);
  if (g_deviceLoss.message[0] != '\0') {
    Log.fatal(
        "WebGPU device was lost ({}: {}). Rendering cannot continue safely; restart the "
        "application.",
        reason, g_deviceLoss.message);
  }
  Log.fatal(
      "WebGPU device was lost ({}). Rendering cannot continue safely; restart the application.",
      reason);
}

}  // namespace ochre::webgpu
