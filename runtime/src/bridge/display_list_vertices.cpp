#include "bridge/display_list_vertices.h"

#include <xxhash.h>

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
  if (cache.lookups % 16384 != 0) return;
  std::fprintf(stderr,
               "[gx] [kelvane-dl-vertex-cache] lookups=%llu hits=%llu stale=%llu entries=%zu bytes=%llu\n",
               static_cast<unsigned long long>(cache.lookups), static_cast<unsigned long long>(cache.hits),
               static_cast<unsigned long long>(cache.stale), cache.Entries(),
               static_cast<unsigned long long>(cache.usedBytes));
}

const std::vector<u8>& ExpandedVertices(const Layout& layout, const u8* vertices, u32 count,
                                        std::vector<Span>& spans) {
  static auto& expanded = *new std::vector<u8>;
  ExpandVertices(layout, vertices, count, spans, expanded);
  return expanded;
}

}  // namespace

std::span<const u8> DirectVertices(GXVtxFmt format, const u8* vertices, u32 count) {
  const Layout& layout = LayoutOf(format);
  const u32 bytes = count * layout.bytes;
  if (!layout.hasIndices) return {vertices, bytes};

  static auto& spans = *new std::vector<Span>;
  if (count < kLeastCachedVertices || !CacheEnabled()) {
    ReadSpans(layout, vertices, count, spans);
    return ExpandedVertices(layout, vertices, count, spans);
  }
  Cache& cache = Cache::Instance();
  const KelvaneDlVertexCache::Key key{vertices, bytes, count, format,
                                      KelvaneDlVertexCache::HashLayout(layout)};
  const u64 digest = XXH3_64bits(vertices, bytes);
  const std::vector<u8>* known = cache.Find(key, digest);
  ReportNowAndThen(cache);
  if (known != nullptr) return *known;
  ReadSpans(layout, vertices, count, spans);
  const u64 signature = KelvaneDlVertexCache::Signature(spans);
  const std::vector<u8>& expanded = ExpandedVertices(layout, vertices, count, spans);
  cache.Store(key, digest, signature, spans, expanded);
  return expanded;
}

}  // namespace KelvaneDlVertices
