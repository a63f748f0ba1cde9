// Keeps the expanded vertices of display lists, which the game draws again in every frame.
//
// Nothing is told of changes: each use compares a digest of the list's vertices and the write counters
// under the arrays that they read.
//
// Threads: the decoding one.
#pragma once

#include <cstddef>
#include <list>
#include <unordered_map>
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
};

// The same draw may stand in the cache for several sets of arrays.
u64 HashLayout(const KelvaneDlVertices::Layout& layout);

// Changes whenever guest memory under a span was written. GxGuestWrite::kUnknown: nobody would tell.
// Take it BEFORE reading the spans: a write in between then makes the next use expand again.
u64 Signature(const std::vector<Span>& spans);

class Cache {
 public:
  // Never destroyed: the decoding thread may outlive main.
  static Cache& Instance();

  // The expanded vertices, valid until the next Store; null when there are none or something changed.
  const std::vector<u8>* Find(const Key& key, u64 digest);
  // Does nothing for an unknown signature, or for more than an eighth of the budget.
  void Store(const Key& key, u64 digest, u64 signature, std::vector<Span> spans,
             const std::vector<u8>& expanded);

  u64 budgetBytes = 64 << 20;
  u64 usedBytes = 0;
  u64 lookups = 0, hits = 0, stale = 0;
  size_t Entries() const { return index_.size(); }

 private:
  struct Entry {
    Key key;
    u64 digest;
    u64 signature;
    std::vector<Span> spans;
    std::vector<u8> expanded;
  };
  struct Hash {
    size_t operator()(const Key& key) const;
  };
  using Index = std::unordered_map<Key, std::list<Entry>::iterator, Hash>;

  void Erase(Index::iterator position);

  std::list<Entry> lru_;  // the last used first
  Index index_;
};

}  // namespace KelvaneDlVertexCache
