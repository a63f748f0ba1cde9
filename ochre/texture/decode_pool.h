// A few threads that help the caller with one large image operation at a time.
//
// Filters are worth it. Decoding is not: a texture of 1024x1024, the console's largest, takes 0.06
// to 0.3 ms on one thread, and no less on five.
#pragma once

#include <atomic>
#include <functional>

#include "ochre/core/job_threads.h"

namespace ochre::gfx {

// Smaller operations cost less than handing them over. Counts texels of an ordinary image filter.
inline constexpr u64 kMinParallelWork = 16384;
// Whether other threads may be used at all; the player can switch it while frames run.
extern std::atomic<bool> g_parallelTextureDecode;

// Work on the rows [first, end).
using RowWork = std::function<void(u32 first, u32 end)>;

class DecodePool {
 public:
  static DecodePool& instance();
  explicit DecodePool(u32 workerCount) : workers_("Texture decode", workerCount) {}

  // Leaves most of the machine to the game and to rendering.
  static u32 WorkerCountFor(u32 hardwareThreads);

  // Splits rows 0 to count - 1 into even pieces and returns when all are done. The caller works
  // too, so it ends even while every worker is busy elsewhere. The first exception of a piece is
  // thrown here. Any thread.
  void run(u32 count, const RowWork& work);

 private:
  JobThreads workers_;
};

// Splits the rows when `workSize` makes it worth while, else does them all on the calling thread.
void parallel_for_rows(u32 rows, u64 workSize, const RowWork& work);

}  // namespace ochre::gfx
