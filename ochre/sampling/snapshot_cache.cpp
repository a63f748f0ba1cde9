/*
 * Keeps textures made from guest memory and proves on each lookup that the memory still holds the
 * same picture. A list orders the entries by use and owns them, while an index from key hash to
 * list position finds them. Lookup accepts an unchanged write generation or, failing that, equal
 * bytes; Store replaces outdated entries and evicts from the front until the new one fits. List,
 * index and byte total have to change together, which Erase takes care of for single entries.
 */
#include "ochre/sampling/snapshot_cache.h"

#include <cstring>

#include <xxhash.h>

namespace ochre::gfx {
namespace {

u64 HashOf(const SnapshotKey& key) {
  static_assert(sizeof(SnapshotKey) == 32, "padding would be hashed");
  return XXH3_64bits(&key, sizeof(key));
}

// Sizes are compared first, so memcmp cannot read past the shorter one.
bool SameBytes(ArrayRef<u8> a, ArrayRef<u8> b) {
  return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace

TexturePtr RawTextureSnapshotCache::Lookup(const SnapshotKey& key, ArrayRef<u8> source,
                                           u64 generation) {
  ++statistics_.lookups;
  // Has to come before the search, or a texture dropped elsewhere could still be returned.
  if (droppedTextures_ != g_droppedTextures) ForgetDropped();
  const auto [first, last] = index_.equal_range(HashOf(key));
  for (auto candidate = first; candidate != last; ++candidate) {
    ++statistics_.keyProbes;
    Entry& entry = *candidate->second;
    // A shared hash proves nothing by itself: keys may collide, and variants of one key stand side
    // by side.
    if (entry.key != key || entry.source.size() != source.size()) continue;
    // Two unknown generations are equal as numbers but prove nothing, so they go to the byte
    // comparison.
    if (generation != kUnknownGeneration && entry.generation == generation) {
      ++statistics_.generationHits;
    } else {
      ++statistics_.byteValidations;
      if (!SameBytes(entry.source, source)) continue;
      // The bytes were just proven equal, so the next lookup at this generation can skip comparing
      // them.
      entry.generation = generation;
    }
    ++statistics_.hits;
    // Moves the entry to the recently used end. Splicing keeps list iterators valid, so the index
    // needs no update.
    entries_.splice(entries_.end(), entries_, candidate->second);
    return entry.texture;
  }
  ++statistics_.misses;
  return nullptr;
}

void RawTextureSnapshotCache::Store(const SnapshotKey& key, std::vector<u8> source, u64 generation,
                                    TexturePtr texture) {
  if (source.size() > limits_.sourceBytes) return;
  const u64 hash = HashOf(key);
  for (auto [old, last] = index_.equal_range(hash); old != last;) {
    // Steps on before Erase removes the node the iterator stood at.
    const Position entry = (old++)->second;
    if (entry->key != key || (limits_.keepVariants && !SameBytes(entry->source, source))) continue;
    ++statistics_.replacements;
    Erase(entry);
  }
  // Subtracting avoids an overflow, and the total never exceeds the limit. With a limit of 100 and
  // 70 held, a source of 40 finds only 30 free, so the oldest entry goes.
  while (!entries_.empty() && (entries_.size() >= limits_.entries ||
                               limits_.sourceBytes - sourceBytes_ < source.size())) {
    ++statistics_.evictions;
    Erase(entries_.begin());
  }
  sourceBytes_ += source.size();
  entries_.push_back({key, hash, std::move(source), generation, std::move(texture)});
  index_.emplace(hash, std::prev(entries_.end()));
}

void RawTextureSnapshotCache::Clear() {
  index_.clear();
  entries_.clear();
  sourceBytes_ = 0;
}

void RawTextureSnapshotCache::ForgetDropped() {
  droppedTextures_ = g_droppedTextures;
  for (Position entry = entries_.begin(); entry != entries_.end();) {
    const Position current = entry++;
    if (current->texture->dropped) Erase(current);
  }
}

void RawTextureSnapshotCache::Erase(Position entry) {
  // Entries may share a hash, so the node is found by its list position. The entry must still be
  // indexed, or the walk would not end. Its hash and size are read before the list frees it.
  auto node = index_.equal_range(entry->hash).first;
  while (node->second != entry) ++node;
  index_.erase(node);
  sourceBytes_ -= entry->source.size();
  entries_.erase(entry);
}

}  // namespace ochre::gfx
