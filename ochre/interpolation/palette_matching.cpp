/*
 * Gives each matrix of the indexed draws its counterpart in the frame before. Every used slot
 * becomes a key; sorting brings equal keys together, and SourceOf settles one earlier matrix for
 * the whole run. All draws in the run then point to it, even those without a partner of their own.
 */
#include "ochre/interpolation/palette_matching.h"

#include <algorithm>
#include <span>
#include <tuple>

#include <xxhash.h>

#include "ochre/core/never_destroyed.h"

namespace ochre::gx {
namespace {

struct PaletteSlotKey {
  u64 key;  // the same matrices in the same viewport
  u32 entry;
  u32 slot;
  // Ordering by entry after the key makes the source come from the earliest recorded draw that has
  // a usable partner.
  bool operator<(const PaletteSlotKey& other) const {
    return std::tie(key, entry, slot) < std::tie(other.key, other.entry, other.slot);
  }
};

struct Source {
  u32 entry = kNoEntry;  // of the frame before
  u32 slot = 0;
};

// Where all draws that know it say that the matrix comes from.
Source SourceOf(std::span<const PaletteSlotKey> sharing, const FrameTransforms& current,
                const FrameTransforms& previous, const std::vector<u32>& partners) {
  Source source;
  for (const PaletteSlotKey& member : sharing) {
    const u32 partner = partners[member.entry];
    if (partner == kNoEntry) continue;
    const FrameTransformEntry& before = previous.entries[partner];
    // With equal masks, the same slot is sure to be filled in the earlier draw.
    if (before.indexed == nullptr || before.mask != current.entries[member.entry].mask) continue;
    // The first usable draw sets the source; a later one whose earlier matrix differs puts it in
    // dispute, and the run stays unresolved.
    if (source.entry == kNoEntry) {
      source = {partner, member.slot};
    } else if (before.indexed->hash[member.slot] !=
               previous.entries[source.entry].indexed->hash[source.slot]) {
      return {};
    }
  }
  return source;
}

}  // namespace

const std::vector<ResolvedMatrices>& resolve_palettes(const FrameTransforms& current,
                                                      const FrameTransforms& previous,
                                                      const std::vector<u32>& partners) {
  static NeverDestroyed<std::vector<ResolvedMatrices>> s_resolved;
  static NeverDestroyed<std::vector<PaletteSlotKey>> s_keys;
  std::vector<ResolvedMatrices>& resolved = s_resolved.value;
  std::vector<PaletteSlotKey>& keys = s_keys.value;
  keys.clear();
  for (u32 entry = 0; entry < current.entries.size(); ++entry) {
    const FrameTransformEntry& draw = current.entries[entry];
    if (draw.indexed == nullptr) continue;
    for (u32 slot = 0; slot < kMatrixSlots; ++slot) {
      if ((draw.mask >> slot & 1) == 0) continue;
      // The viewport is part of the key, so one matrix seen in two halves of a split screen is
      // resolved for each half.
      keys.push_back({XXH3_64bits_withSeed(&draw.viewportHash, sizeof(draw.viewportHash),
                                           draw.indexed->hash[slot]),
                      entry, slot});
    }
  }
  resolved.clear();
  // Without indexed draws the result is empty, not one element per entry.
  if (keys.empty()) return resolved;
  resolved.resize(current.entries.size());
  std::ranges::sort(keys, std::less{});
  for (auto first = keys.begin(); first != keys.end();) {
    const auto last =
        std::find_if(first, keys.end(), [&](const auto& other) { return other.key != first->key; });
    const Source source = SourceOf({first, last}, current, previous, partners);
    if (source.entry != kNoEntry) {
      const IndexedMatrices& before = *previous.entries[source.entry].indexed;
      for (const PaletteSlotKey& member : std::span(first, last)) {
        ResolvedMatrices& draw = resolved[member.entry];
        // These point into `previous` and hold only until that frame is cleared.
        draw.slots[member.slot] = {&before.position[source.slot], &before.normal[source.slot]};
        if (draw.previousEntry == kNoEntry) draw.previousEntry = source.entry;
      }
    }
    first = last;
  }
  return resolved;
}

}  // namespace ochre::gx
