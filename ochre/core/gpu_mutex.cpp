#include "ochre/core/gpu_mutex.h"

namespace ochre {
namespace {
thread_local u32 t_depth = 0;
}

void RendererMutex::lock() {
  mutex_.lock();
  ++t_depth;
}

void RendererMutex::unlock() {
  --t_depth;
  mutex_.unlock();
}

u32 RendererMutex::DepthOfThisThread() { return t_depth; }

RendererMutex& renderer_gpu_mutex() {
  // Never destroyed: host threads may still hold it while the process ends.
  static RendererMutex& mutex = *new RendererMutex;
  return mutex;
}

}  // namespace ochre
