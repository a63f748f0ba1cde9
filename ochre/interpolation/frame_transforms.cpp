/*
 * Empties a frame's records and recycles its IndexedMatrices through a shared pool, so that frames
 * with many indexed draws need few new allocations.
 */
#include "ochre/interpolation/frame_transforms.h"

#include "ochre/core/never_destroyed.h"

namespace ochre::gx {
namespace {

constexpr size_t kMostSpares = 4096;
// Recording thread, with the GPU mutex.
NeverDestroyed<std::vector<std::unique_ptr<IndexedMatrices>>> s_indexedMatricesPool;

}  // namespace

void FrameTransforms::Clear() {
  auto& pool = s_indexedMatricesPool.value;
  for (FrameTransformEntry& entry : entries) {
    // Matrices beyond the limit stay with their entry and are freed by entries.clear().
    if (entry.indexed != nullptr && pool.size() < kMostSpares)
      pool.push_back(std::move(entry.indexed));
  }
  entries.clear();
  projecting.clear();
  exact.Clear();
  stable.Clear();
}

// Reused matrices keep their old contents; the entry's mask tells which slots are filled.
std::unique_ptr<IndexedMatrices> take_indexed_matrices() {
  auto& pool = s_indexedMatricesPool.value;
  if (pool.empty()) return std::make_unique<IndexedMatrices>();
  std::unique_ptr<IndexedMatrices> matrices = std::move(pool.back());
  pool.pop_back();
  return matrices;
}

}  // namespace ochre::gx
