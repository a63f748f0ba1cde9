/*
 * Finds for the draws of the current frame their likely counterparts in the previous one. Matcher
 * goes through the exact groups first and then the stable ones, which see only what is still open.
 * Within a group it lists the possible pairs with their costs and takes the cheapest first; where
 * there are too many, an exact group leaves its draws to the stable pass, which pairs them in
 * recorded order. The working arrays live in one static Matcher, so calls must not overlap.
 */
#include "ochre/interpolation/draw_matching.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "ochre/core/never_destroyed.h"
#include "ochre/interpolation/affine_blend.h"

namespace ochre::gx {
namespace {

// Up to this many pairs, such as 32 by 32, are all compared; beyond it, draws without indexed
// matrices are searched by cells.
constexpr size_t kAllPairs = 1024;
// Indexed draws have no search by cells, so beyond this, such as 128 by 128, their group is not
// compared at all.
constexpr size_t kAllIndexedPairs = 16384;
constexpr size_t kMostEdges = 65536;
constexpr f32 kInfinite = std::numeric_limits<f32>::infinity();

// ---- What two draws have in common

f32 IndexedCost(const FrameTransformEntry& previous, const FrameTransformEntry& current) {
  // Different masks mean different sets of matrices. An empty mask would also leave the division
  // below without a count.
  if (previous.mask == 0 || previous.mask != current.mask) return kInfinite;
  f64 sum = 0;
  u32 count = 0;
  for (u32 slot = 0; slot < kMatrixSlots; ++slot) {
    if ((current.mask >> slot & 1) == 0) continue;
    sum += transform_match_distance_squared(previous.indexed->position[slot],
                                            current.indexed->position[slot]);
    ++count;
  }
  // The mean, so that draws with many matrices do not look less alike than those with few.
  return static_cast<f32>(sum / count);
}

bool IsNear(const FrameTransformEntry& previous, const FrameTransformEntry& current) {
  return translation_distance_squared(previous.position, current.position) <= kLargestStepSquared;
}

// Infinite: they are not the same thing.
f32 Cost(const FrameTransformEntry& previous, const FrameTransformEntry& current) {
  if (previous.indexed != nullptr && current.indexed != nullptr)
    return IndexedCost(previous, current);
  if (previous.indexed != nullptr || current.indexed != nullptr || !IsNear(previous, current))
    return kInfinite;
  return transform_match_distance_squared(previous.Reference(), current.position);
}

// ---- Cells as wide as the longest step

constexpr f32 kCellsPerUnit = 0.00066666666f;
// Leaves room for a neighbour on each side within 21 bits: with the offset of 1048576 the cells
// run from 2 to 2097150, and their neighbours from 1 to 2097151.
constexpr f32 kMostCells = 1048574;

// x, y and z in 21 bits each, so that neighbours along z lie next to each other.
std::optional<u64> CellOf(const Matrix3x4& matrix) {
  u64 key = 0;
  for (u32 row = 0; row < 3; ++row) {
    // A cell is 1500 units wide, so 3100 falls into cell 2 and -10 into cell -1. Positions that
    // are NaN or too far out fail the negated test and get no cell.
    const f32 cell = std::floor(matrix[row][3] * kCellsPerUnit);
    if (!(std::abs(cell) <= kMostCells)) return std::nullopt;
    // The offset makes negative cells positive, so the keys sort in the order of the cells.
    key = key << 21 | static_cast<u64>(static_cast<s64>(cell) + (1 << 20));
  }
  return key;
}

struct CellEntry {
  u64 cell;
  u32 entry;
};

struct MatchEdge {
  f32 cost;
  u32 previous;
  u32 current;
};

// One group of alike draws after the other; keeps its storage from frame to frame.
class Matcher {
 public:
  const std::vector<u32>& Match(const FrameTransforms& current, const FrameTransforms& previous) {
    current_ = &current;
    previous_ = &previous;
    partners_.assign(current.entries.size(), kNoEntry);
    taken_.assign(previous.entries.size(), false);
    crowded_.assign(current.entries.size(), false);
    for (const auto& group : current.exact.All())
      MatchGroup(current.exact, group, previous.exact, false);
    for (const auto& group : current.stable.All())
      MatchGroup(current.stable, group, previous.stable, true);
    return partners_;
  }

 private:
  void MatchGroup(const DrawGroups& groups, const DrawGroups::Group& group,
                  const DrawGroups& previousGroups, bool mayOrder) {
    if (group.counterpart == kNoEntry) return;
    left_.clear();
    groups.ForEach(group, [this](u32 entry) {
      if (partners_[entry] == kNoEntry) left_.push_back(entry);
    });
    if (left_.empty()) return;
    candidates_.clear();
    previousGroups.ForEach(previousGroups.All()[group.counterpart], [this](u32 entry) {
      if (!taken_[entry]) candidates_.push_back(entry);
    });
    if (candidates_.empty()) return;
    // A lone pair is taken without asking for its cost, however far apart the two are.
    if (left_.size() == 1 && candidates_.size() == 1) {
      Pair(candidates_[0], left_[0]);
    } else if (!IsCrowded() && CollectEdges()) {
      TakeCheapestEdges();
    } else if (mayOrder) {
      PairInOrder();
    } else {
      // Remembered for the stable pass, which then goes straight to pairing in order.
      for (const u32 entry : left_) crowded_[entry] = true;
    }
  }

  const FrameTransformEntry& Current(u32 entry) const { return current_->entries[entry]; }
  const FrameTransformEntry& Previous(u32 entry) const { return previous_->entries[entry]; }

  // An exact group lies whole within a stable one, which then has no fewer pairs to compare.
  bool IsCrowded() const {
    return std::ranges::any_of(left_, [this](u32 entry) { return crowded_[entry]; });
  }

  void Pair(u32 previous, u32 current) {
    partners_[current] = previous;
    taken_[previous] = true;
  }

  void Offer(u32 previous, u32 current) {
    const f32 cost = Cost(Previous(previous), Current(current));
    // Pairs of infinite cost get no edge, so they are not matched here even when nothing else is
    // left.
    if (cost < kInfinite) edges_.push_back({cost, previous, current});
  }

  // False: too many to compare.
  bool CollectEdges() {
    edges_.clear();
    const size_t pairs = left_.size() * candidates_.size();
    if (pairs > kAllPairs) {
      // A cell comes from a single matrix, but the cost of an indexed draw from its whole set, so
      // one such draw on either side rules the cells out.
      const bool indexed =
          std::ranges::any_of(left_, [this](u32 e) { return Current(e).indexed != nullptr; }) ||
          std::ranges::any_of(candidates_,
                              [this](u32 e) { return Previous(e).indexed != nullptr; });
      if (!indexed) return CollectNearEdges();
      if (pairs > kAllIndexedPairs) return false;
    }
    for (const u32 current : left_) {
      for (const u32 previous : candidates_) Offer(previous, current);
    }
    return true;
  }

  // Two places within the longest step are at most one cell apart on each axis, so 27 cells around
  // a draw are enough.
  bool CollectNearEdges() {
    cells_.clear();
    for (const u32 previous : candidates_) {
      if (const auto cell = CellOf(Previous(previous).Reference()))
        cells_.push_back({*cell, previous});
    }
    std::ranges::sort(cells_, {}, &CellEntry::cell);
    for (const u32 current : left_) {
      const auto cell = CellOf(Current(current).position);
      if (!cell) continue;
      for (s64 x = -1; x <= 1; ++x) {
        for (s64 y = -1; y <= 1; ++y) {
          // Moves x and y by one unit of their bit fields; a negative step wraps as unsigned and
          // still lands on the right key. The three cells along z are consecutive keys, so nine
          // binary searches cover all 27.
          const u64 middle = *cell + static_cast<u64>(x * (s64{1} << 42) + y * (s64{1} << 21));
          auto near = std::ranges::lower_bound(cells_, middle - 1, {}, &CellEntry::cell);
          for (; near != cells_.end() && near->cell <= middle + 1; ++near) {
            Offer(near->entry, current);
            // Gives up on the whole group; the edges gathered so far are not used and the next
            // collection clears them.
            if (edges_.size() > kMostEdges) return false;
          }
        }
      }
    }
    return true;
  }

  void TakeCheapestEdges() {
    std::ranges::sort(edges_, {}, &MatchEdge::cost);
    // With costs 1 for A-X, 2 for A-Y and 9 for B-Y, A takes X, the second edge is dropped because
    // A is taken, and B gets Y.
    for (const MatchEdge& edge : edges_) {
      if (partners_[edge.current] == kNoEntry && !taken_[edge.previous])
        Pair(edge.previous, edge.current);
    }
  }

  void PairInOrder() {
    // Draws beyond the shorter list stay without a partner. A pair that is too far apart is
    // skipped without shifting the ones after it.
    for (size_t i = 0; i < std::min(left_.size(), candidates_.size()); ++i) {
      const FrameTransformEntry& previous = Previous(candidates_[i]);
      const FrameTransformEntry& current = Current(left_[i]);
      if (previous.indexed != nullptr || current.indexed != nullptr || IsNear(previous, current))
        Pair(candidates_[i], left_[i]);
    }
  }

  const FrameTransforms* current_ = nullptr;
  const FrameTransforms* previous_ = nullptr;
  std::vector<u32> partners_;     // by current entry
  std::vector<u8> taken_;         // by previous entry
  std::vector<u8> crowded_;       // by current entry: its exact group had too many pairs
  std::vector<u32> left_;         // of the group, current entries without a partner
  std::vector<u32> candidates_;   // the same of the frame before
  std::vector<CellEntry> cells_;  // candidates by place
  std::vector<MatchEdge> edges_;
};

}  // namespace

const std::vector<u32>& match_draws(const FrameTransforms& current,
                                    const FrameTransforms& previous) {
  // The returned list belongs to this object and is overwritten by the next call.
  static NeverDestroyed<Matcher> s_matcher;
  return s_matcher.value.Match(current, previous);
}

}  // namespace ochre::gx
