/*
 * Splits the rows of an image operation among worker threads and the caller. parallel_for_rows
 * decides whether that pays; DecodePool::run then queues helpers that share one Run, from which
 * all threads claim pieces through an atomic counter until none is left.
 */
#include "ochre/texture/decode_pool.h"

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <memory>
#include <string_view>

namespace ochre::gfx {
namespace {

bool ParallelDecodeWanted() {
  const char* value = std::getenv("OXBARROW_OCHRE_PARALLEL_TEXTURE_DECODE");
  return value == nullptr || std::string_view(value) != "0";
}

// Owned by the caller and every queued helper: a helper may wake only after the run has ended.
struct Run {
  Run(u32 pieceCount, u32 rowCount, const RowWork& rowWork)
      : remaining(pieceCount), pieces(pieceCount), count(rowCount), work(&rowWork) {}

  std::atomic<u32> next{0};
  std::atomic<u32> remaining;
  const u32 pieces;
  const u32 count;
  const RowWork* const work;  // the caller's; gone once `remaining` is 0
  std::mutex mutex;
  std::condition_variable done;
  std::exception_ptr failure;  // under mutex

  void ClaimPieces() {
    // With 10 rows in 4 pieces the ranges are 0-2, 2-5, 5-7 and 7-10, ends excluded. A helper that
    // wakes late gets a number past the end and never touches work.
    for (u32 piece = next++; piece < pieces; piece = next++) {
      try {
        (*work)(static_cast<u32>(u64{piece} * count / pieces),
                static_cast<u32>((u64{piece} + 1) * count / pieces));
      } catch (...) {
        const std::lock_guard lock(mutex);
        if (!failure) failure = std::current_exception();
      }
      if (--remaining == 0) {
        // Without the lock, the signal could fall between the waiter's test and its sleep, and be
        // lost.
        const std::lock_guard lock(mutex);
        done.notify_one();
      }
    }
  }
};

}  // namespace

std::atomic<bool> g_parallelTextureDecode{ParallelDecodeWanted()};

u32 DecodePool::WorkerCountFor(u32 hardwareThreads) {
  // Gives 1 worker for an unknown count of 0, 4 for 8 threads and 6 from 12 upwards.
  return std::min(std::max(hardwareThreads, 2u) / 2, 6u);
}

DecodePool& DecodePool::instance() {
  static DecodePool pool(WorkerCountFor(std::thread::hardware_concurrency()));
  return pool;
}

void DecodePool::run(u32 count, const RowWork& work) {
  if (count == 0) return;
  const u32 pieces = std::min(workers_.Count() + 1, count);
  const auto state = std::make_shared<Run>(pieces, count, work);
  // Starts at 1 because the caller is itself one of the claimants.
  for (u32 i = 1; i < pieces; ++i) workers_.Add([state] { state->ClaimPieces(); });
  state->ClaimPieces();
  std::unique_lock lock(state->mutex);
  state->done.wait(lock, [&] { return state->remaining == 0; });
  if (state->failure) std::rethrow_exception(state->failure);
}

void parallel_for_rows(u32 rows, u64 workSize, const RowWork& work) {
  if (rows >= 2 && workSize >= kMinParallelWork && g_parallelTextureDecode) {
    DecodePool::instance().run(rows, work);
  } else {
    work(0, rows);
  }
}

}  // namespace ochre::gfx
