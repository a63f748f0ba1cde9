// Keeps the expanded vertices of display lists, which the game draws again in every frame.
//
// Nothing is told of changes: each use compares a digest of the list's vertices and the write
// counters under the arrays that they read.
//
// Threads: the decoding one.
#pragma once

#include <absl/container/flat_hash_map.h>

#include <list>
#include <utility>
#include <vector>

#include "bridge/vertex_expansion.h"

namespace KelvaneDlVertexCache {

using KelvaneDlVertices::Span;

struct Key {
  const u8* data;  // the vertices in the display list
  u32 sourceBytes;
  u32 vertexCount;
  u32 format;
  u64 layoutHash;  // of attributes and arrays
  bool operator==(const Key&) const = default;

  template <typename State>
  friend State AbslHashValue(State state, const Key& key) {
    return State::combine(std::move(state), key.data, key.sourceBytes, key.vertexCount, key.format,
                          key.layoutHash);
  }
};

// The same draw may stand in the cache for several sets of arrays.
u64 HashLayout(const KelvaneDlVertices::Layout& layout);

class Cache {
 public:
  // Never destroyed: the decoding thread may outlive main.
  static Cache& Instance();

  // The vertices of this draw as direct data, expanded now unless nothing has changed. Valid until
  // the next call. Throws Memory::AccessViolation when an array is not mapped.
  const std::vector<u8>& Expanded(const Key& key, const KelvaneDlVertices::Layout& layout);

  u64 budgetBytes = 64 << 20;  // what was used least recently makes room
  u64 usedBytes = 0;
  u64 lookups = 0, hits = 0, stale = 0;
  u64 Entries() const { return index_.size(); }

 private:
  struct Entry {
    Key key;
    u64 digest;
    u64 signature;  // GxGuestWrite::kUnknown: never use it again
    std::vector<Span> spans;
    std::vector<u8> expanded;
  };

  Entry& FindOrAdd(const Key& key, u64 expandedBytes);

  std::list<Entry> lru_;  // the last used first
  absl::flat_hash_map<Key, std::list<Entry>::iterator> index_;
};

}  // namespace KelvaneDlVertexCache
