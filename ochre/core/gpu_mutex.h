// The lock around everything that records graphics: g_gxState, the open frame, staging, the caches
// of GPU objects. The frame worker and the presenter never take it, so a thread may wait for them
// while it holds it.
//
// Order of locks: the bridge's graphics lock, this one, g_surfaceMutex, g_queueSubmitMutex, and
// then the small ones that guard a single record.
#pragma once

#include <mutex>

#include "platform/types.h"

namespace ochre {

class RendererMutex {
 public:
  void lock();
  void unlock();
  // How often the calling thread holds it. Guest code may only run at 0.
  static u32 DepthOfThisThread();

 private:
  std::recursive_mutex mutex_;
};

RendererMutex& renderer_gpu_mutex();

using RendererLock = std::lock_guard<RendererMutex>;

}  // namespace ochre
