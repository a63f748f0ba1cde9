#include "bridge/vertex_cache.h"

#include <utility>

#include "bridge/guest_write_generations.h"
#include "bridge/hle_gx_state.h"

namespace KelvaneDlVertexCache {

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

u64 Signature(const std::vector<Span>& spans) {
  constexpr u32 kUncached = 0xC0000000;  // written there without the flush that is counted
  // The counters only rise, so none can change without changing the sum.
  u64 signature = 0;
  for (const Span& span : spans) {
    if (span.length == 0) continue;
    if (span.address >= kUncached) return GxGuestWrite::kUnknown;
    const u64 sum = GxGuestWrite::SumGenerations(CanonicalizeGxMainRamAddress(span.address), span.length);
    if (sum == GxGuestWrite::kUnknown) return sum;
    signature += sum;
  }
  return signature;
}

Cache& Cache::Instance() {
  static auto& cache = *new Cache;
  return cache;
}

size_t Cache::Hash::operator()(const Key& key) const {
  return key.layoutHash ^ reinterpret_cast<u64>(key.data) * 0x9E3779B97F4A7C15 ^ key.vertexCount;
}

const std::vector<u8>* Cache::Find(const Key& key, u64 digest) {
  ++lookups;
  const auto found = index_.find(key);
  if (found == index_.end()) return nullptr;
  const auto entry = found->second;
  if (entry->digest != digest || Signature(entry->spans) != entry->signature) {
    ++stale;
    Erase(found);
    return nullptr;
  }
  ++hits;
  lru_.splice(lru_.begin(), lru_, entry);
  return &entry->expanded;
}

void Cache::Store(const Key& key, u64 digest, u64 signature, std::vector<Span> spans,
                  const std::vector<u8>& expanded) {
  if (signature == GxGuestWrite::kUnknown || expanded.size() > budgetBytes / 8) return;
  if (const auto old = index_.find(key); old != index_.end()) Erase(old);
  lru_.push_front({key, digest, signature, std::move(spans), expanded});
  index_.emplace(key, lru_.begin());
  usedBytes += expanded.size();
  while (usedBytes > budgetBytes) Erase(index_.find(lru_.back().key));
}

void Cache::Erase(Index::iterator position) {
  const auto entry = position->second;
  usedBytes -= entry->expanded.size();
  index_.erase(position);
  lru_.erase(entry);
}

}  // namespace KelvaneDlVertexCache
