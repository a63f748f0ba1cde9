#include "bridge/vertex_cache.h"

#include <xxhash.h>

#include "bridge/guest_write_generations.h"
#include "bridge/hle_gx_state.h"

namespace KelvaneDlVertexCache {
namespace {

// Changes whenever guest memory under a span was written; kUnknown where nobody would tell.
u64 Signature(const std::vector<Span>& spans) {
  constexpr u32 kUncached = 0xC0000000;  // written there without the flush that is counted
  // The counters only rise, so none can change without changing the sum.
  u64 signature = 0;
  for (const Span& span : spans) {
    if (span.length == 0) continue;
    if (span.address >= kUncached) return GxGuestWrite::kUnknown;
    const u64 sum =
        GxGuestWrite::SumGenerations(CanonicalizeGxMainRamAddress(span.address), span.length);
    if (sum == GxGuestWrite::kUnknown) return sum;
    signature += sum;
  }
  return signature;
}

}  // namespace

u64 HashLayout(const KelvaneDlVertices::Layout& layout) {
  constexpr u64 kOffset = 0xCBF29CE484222325, kPrime = 0x100000001B3;  // FNV-1a
  u64 hash = kOffset;
  for (const KelvaneDlVertices::Attribute& attribute : layout.attributes) {
    const u64 kind = attribute.elementSize | attribute.indexBytes << 8 | attribute.array << 16;
    hash = (hash ^ kind) * kPrime;
    if (attribute.indexBytes == 0) continue;
    const auto [base, stride] = g_hleGxState.arrays[attribute.array];
    hash = (hash ^ (base | u64{stride} << 32)) * kPrime;
  }
  return hash;
}

Cache& Cache::Instance() {
  static auto& cache = *new Cache;
  return cache;
}

Cache::Entry& Cache::FindOrAdd(const Key& key, u64 expandedBytes) {
  if (const auto found = index_.find(key); found != index_.end()) {
    lru_.splice(lru_.begin(), lru_, found->second);
    return lru_.front();
  }
  usedBytes += expandedBytes;
  while (usedBytes > budgetBytes && !lru_.empty()) {
    usedBytes -= lru_.back().expanded.size();
    index_.erase(lru_.back().key);
    lru_.pop_back();
  }
  Entry& entry = lru_.emplace_front(key, 0, GxGuestWrite::kUnknown);
  entry.expanded.resize(expandedBytes);
  index_.emplace(key, lru_.begin());
  return entry;
}

const std::vector<u8>& Cache::Expanded(const Key& key, const KelvaneDlVertices::Layout& layout) {
  ++lookups;
  Entry& entry = FindOrAdd(key, u64{key.vertexCount} * layout.directBytes);
  const u64 digest = XXH3_64bits(key.data, key.sourceBytes);
  if (entry.signature != GxGuestWrite::kUnknown) {
    if (entry.digest == digest && entry.signature == Signature(entry.spans)) {
      ++hits;
      return entry.expanded;
    }
    ++stale;
  }
  entry.signature = GxGuestWrite::kUnknown;  // stays when expanding fails
  ReadSpans(layout, key.data, key.vertexCount, entry.spans);
  // Before the arrays are read: a write in between then makes the next use expand again.
  const u64 signature = Signature(entry.spans);
  ExpandVertices(layout, key.data, key.vertexCount, entry.spans, entry.expanded);
  entry.digest = digest;
  entry.signature = signature;
  return entry.expanded;
}

}  // namespace KelvaneDlVertexCache
