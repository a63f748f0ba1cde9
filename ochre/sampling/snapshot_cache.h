// Textures made from guest memory, each with a private copy of the bytes it was made from.
//
// The game may rewrite such memory at any time without a word. A texture is used again only when
// the memory's write generation is unchanged, or else when the bytes are. The least recently used
// ones go first. Decoding thread only.
#pragma once

#include <list>
#include <unordered_map>
#include <vector>

#include "ochre/texture/byte_buffer.h"
#include "ochre/texture/texture_object.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx {

// Of a range that is not guest memory, or while the host counts no writes. Proves nothing.
inline constexpr u64 kUnknownGeneration = ~u64{0};

struct SnapshotKey {
  const void* data = nullptr;
  TextureShape shape;
  u64 palette = 0;  // digest of the palette's entries and format; 0 without one

  bool operator==(const SnapshotKey&) const = default;
};

class RawTextureSnapshotCache {
 public:
  struct Limits {
    u64 sourceBytes;
    u64 entries;
    // Memory that alternates between pictures keeps a texture for each.
    bool keepVariants;
  };
  struct Statistics {
    u64 lookups = 0, hits = 0, misses = 0, evictions = 0, replacements = 0, keyProbes = 0;
    u64 byteValidations = 0, generationHits = 0;
  };

  explicit RawTextureSnapshotCache(Limits limits) : limits_(limits) {}

  // `generation` is that of `source` now. Null: the texture must be made.
  TexturePtr Lookup(const SnapshotKey& key, ArrayRef<u8> source, u64 generation);
  // `generation` was read before `source` was copied: a write in between then shows at the next
  // lookup. A source above the budget is not kept.
  void Store(const SnapshotKey& key, std::vector<u8> source, u64 generation, TexturePtr texture);

  void Clear();

  const Limits& limits() const { return limits_; }
  const Statistics& statistics() const { return statistics_; }
  u64 size() const { return entries_.size(); }
  u64 source_size() const { return sourceBytes_; }

 private:
  struct Entry {
    SnapshotKey key;
    u64 hash;
    std::vector<u8> source;
    u64 generation;
    TexturePtr texture;
  };
  using Position = std::list<Entry>::iterator;
  void Erase(Position entry);
  void ForgetDropped();

  const Limits limits_;
  std::list<Entry> entries_;  // the least recently used one first
  std::unordered_multimap<u64, Position> index_;
  u64 sourceBytes_ = 0;
  u64 droppedTextures_ = 0;  // g_droppedTextures when the entries were last looked through
  Statistics statistics_;
};

}  // namespace ochre::gfx
