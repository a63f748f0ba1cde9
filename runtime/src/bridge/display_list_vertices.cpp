/*
 * Turns the vertices of a draw into direct data by the cheapest of three ways: as they are when
 * they hold no indices, from a cache when the draw is large, and by a fresh expansion otherwise.
 */
#include "bridge/display_list_vertices.h"

#include <cstdio>
#include <cstdlib>

#include "bridge/vertex_cache.h"

namespace KelvaneDlVertices {
namespace {

using KelvaneDlVertexCache::Cache;

// Smaller draws are expanded faster than they are found.
constexpr u32 kLeastCachedVertices = 48;

bool CacheEnabled() {
  static const bool enabled = std::getenv("OXBARROW_DISABLE_DL_VERTEX_CACHE") == nullptr;
  return enabled;
}

void ReportNowAndThen(const Cache& cache) {
  // Reports at every 16384th lookup.
  if (cache.lookups % 16384 != 0) return;
  std::fprintf(
      stderr,
      "[gx] [kelvane-dl-vertex-cache] lookups=%lu hits=%lu stale=%lu entries=%lu bytes=%lu\n",
      cache.lookups, cache.hits, cache.stale, cache.Entries(), cache.usedBytes);
}

}  // namespace

std::span<const u8> DirectVertices(GXVtxFmt format, const u8* vertices, u32 count) {
  const Layout& layout = LayoutOf(format);
  const u32 bytes = count * layout.bytes;
  // Nothing is copied: the result points into the list itself.
  if (!layout.hasIndices) return {vertices, bytes};

  if (count >= kLeastCachedVertices && CacheEnabled()) {
    Cache& cache = Cache::Instance();
    // The layout's hash is part of what is looked up, besides the format number, since the same
    // format can be given another layout.
    const auto& expanded = cache.Expanded(
        {vertices, bytes, count, format, KelvaneDlVertexCache::HashLayout(layout)}, layout);
    ReportNowAndThen(cache);
    return expanded;
  }
  return ExpandOnce(layout, vertices, count);
}

}  // namespace KelvaneDlVertices
