// Which draw of the frame before a draw is, and where its bones were.
#include <gtest/gtest.h>

#include "ochre/interpolation/draw_matching.h"
#include "ochre/interpolation/palette_matching.h"

namespace {

using namespace ochre::gx;

struct Draw {
  u64 exact, stable;
  f32 x;
  std::optional<f32> heading = std::nullopt;  // where it will stand next
};

// An entry and its two keys are added together, so a draw has one index throughout. Each Add also
// takes the previous frame's table of the same kind, so a frame that is to be matched is built
// after its predecessor, and with it. Without a heading the 0 in predicted is mere filling, as
// hasPrediction is false.
FrameTransforms FrameOf(const std::vector<Draw>& draws, const FrameTransforms& previous = {}) {
  FrameTransforms frame;
  for (const Draw& draw : draws) {
    FrameTransformEntry& entry = frame.entries.emplace_back();
    entry.position[0][3] = draw.x;
    entry.hasPrediction = draw.heading.has_value();
    entry.predicted[0][3] = draw.heading.value_or(0);
    frame.exact.Add(draw.exact, previous.exact);
    frame.stable.Add(draw.stable, previous.stable);
  }
  return frame;
}

TEST(Matching, FindsDrawsAgain) {
  constexpr u32 kNone = kNoEntry;
  struct Case {
    const char* name;
    std::vector<Draw> previous, current;
    // For each current draw, the index of its previous one.
    std::vector<u32> partners;
  };
  // Where headings are known they count, not the old places: 48 is nearest to the old 40, but
  // belongs to the draw that was heading for 50. An equal exact key goes before distance: 52 takes
  // the draw with key 2, and 49 gets what is left, though it was nearer to 50. Of two that want
  // the same partner, the nearer gets it.
  const Case cases[] = {
      {"alone, however far", {{1, 9, 0}}, {{1, 9, 10000}}, {0}},
      {"several, by distance", {{1, 9, 0}, {1, 9, 100}}, {{1, 9, 110}, {1, 9, 10}}, {1, 0}},
      {"several, none near enough",
       {{1, 9, 0}, {1, 9, 10}},
       {{1, 9, 9000}, {1, 9, 9010}},
       {kNone, kNone}},
      {"by where it was heading",
       {{1, 9, 0, 50}, {1, 9, 40, -10}},
       {{1, 9, 48}, {1, 9, -9}},
       {0, 1}},
      {"with other vertices, when the rest is found",
       {{1, 9, 0}, {2, 9, 50}},
       {{3, 9, 49}, {2, 9, 52}},
       {0, 1}},
      {"in another state", {{1, 8, 0}}, {{3, 9, 0}}, {kNone}},
      {"one partner each", {{1, 9, 0}}, {{1, 9, 1}, {1, 9, 0}}, {kNone, 0}},
  };
  for (const Case& c : cases) {
    const FrameTransforms previous = FrameOf(c.previous);
    EXPECT_EQ(match_draws(FrameOf(c.current, previous), previous), c.partners) << c.name;
  }
}

TEST(Matching, ComparesCrowdsByPlaceOrNotAtAll) {
  struct Case {
    const char* name;
    u32 count;
    f32 spacing;
    bool reversed;  // the second frame draws them in the other order
  };
  const Case cases[] = {{"spread widely", 300, 1000, true}, {"in one place", 300, 1, false}};
  for (const Case& c : cases) {
    std::vector<Draw> before, now;
    for (u32 i = 0; i < c.count; ++i) {
      before.push_back({1, 9, static_cast<f32>(i) * c.spacing - 100000});
      const u32 other = c.reversed ? c.count - 1 - i : i;
      // A quarter of the spacing further on, each draw is still nearest to its own old place: 250
      // away, against 750 to the next. In reversed order draw 0 stands at place 299, so its
      // partner is 299. In the dense crowd the order stays, so place and order lead to the same
      // partner.
      now.push_back({1, 9, static_cast<f32>(other) * c.spacing - 100000 + c.spacing / 4});
    }
    const FrameTransforms previous = FrameOf(before);
    const std::vector<u32> partners = match_draws(FrameOf(now, previous), previous);
    for (u32 i = 0; i < c.count; ++i)
      ASSERT_EQ(partners[i], c.reversed ? c.count - 1 - i : i) << c.name;
  }
}

TEST(Matching, PiecesAgreeOnTheirBones) {
  // Each piece: the hashes of its bones 0 and 1.
  using Piece = std::array<u64, 2>;
  const auto frameOf = [](const std::vector<Piece>& pieces) {
    FrameTransforms frame;
    for (const Piece& piece : pieces) {
      FrameTransformEntry& entry = frame.entries.emplace_back();
      entry.indexed = std::make_unique<IndexedMatrices>();
      entry.mask = 3;
      for (u32 slot = 0; slot < 2; ++slot) {
        entry.indexed->hash[slot] = piece[slot];
        // The place is the hash itself, so a resolved x of 4 tells that bone 4 was found.
        entry.indexed->position[slot][0][3] = static_cast<f32>(piece[slot]);
      }
    }
    return frame;
  };
  const FrameTransforms previous = frameOf({{1, 2}, {2, 3}, {4, 5}});
  // The third is new, but the others know its bones; two remember different places of bone 15.
  const FrameTransforms current = frameOf({{11, 12}, {12, 15}, {11, 12}, {14, 15}});
  const std::vector<u32> partners{0, 1, kNoEntry, 2};
  const auto& resolved = resolve_palettes(current, previous, partners);
  const auto before = [&](u32 entry, u32 slot) {
    const Matrix3x4* position = resolved[entry].slots[slot].position;
    // No hash is 0 here, so 0 can only mean that no place was found.
    return position == nullptr ? 0 : (*position)[0][3];
  };
  // Entry 0 continues piece {1, 2}, so 11 was 1 and 12 was 2; entry 2 has no partner and learns
  // both from it. Entry 1 would make 15 the old 3, entry 3 the old 5: they disagree, and neither
  // gets a place.
  EXPECT_EQ(before(0, 0), 1);
  EXPECT_EQ(before(1, 0), 2);
  EXPECT_EQ(before(2, 0), 1);
  EXPECT_EQ(before(2, 1), 2);
  EXPECT_EQ(resolved[2].previousEntry, 0u);
  EXPECT_EQ(before(1, 1), 0);
  EXPECT_EQ(before(3, 1), 0);
  EXPECT_EQ(before(3, 0), 4);
}

}  // namespace
