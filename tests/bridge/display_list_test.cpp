// Lists of the game are drawn from its arrays, remembered, and drawn anew when either changes.
#include <cstring>

#include "bridge/display_list_vertices.h"
#include "bridge/gx_fifo.h"
#include "bridge/hle_gx_state.h"
#include "bridge/vertex_cache.h"
#include "bridge_fixture.h"
#include "graphics_hooks.h"
#include "guest_bytes.h"

using namespace small_console;
using KelvaneDlVertexCache::Cache;
using test::Color;
using test::CommandBytes;

namespace {

// Puts vertex arrays and display lists into guest memory, calls the lists through the FIFO and
// checks what comes out: the picture, the expanded vertex bytes or the registers behind a call.
// Indexed vertices are expanded to direct bytes by way of the descriptor, format and array
// registers, and the Cache keeps the result for the next call. Tests that call DirectVertices
// themselves need Store and Finish first, so that the registers are in place. The Cache of the
// process outlives a test, so its counters are compared as differences.
constexpr u32 kList = 0x80200000, kPositions = 0x80300000, kColors = 0x80400000;
constexpr u32 kPositionsFar = 0x90300000;

// Positions behind 16-bit and colours behind 8-bit indices.
CommandBytes& IndexedState(CommandBytes& commands) {
  // Comes after FlatState, so that this descriptor is the last one written. The position's kind
  // stands at bit 9, the first colour's at bit 13.
  commands.FlatState().Cp(0x50, GX_INDEX16 << 9 | GX_INDEX8 << 13);
  // The registers get addresses without their upper three bits: 0x80300000 becomes 0x00300000, and
  // kPositionsFar becomes 0x10300000.
  return commands.Cp(0xA0, kPositions & 0x1FFFFFFF)
      .Cp(0xB0, 12)
      .Cp(0xA2, kColors & 0x1FFFFFFF)
      .Cp(0xB2, 4);
}

// Sixteen columns that fill the picture: 64 vertices, enough to be remembered.
constexpr u16 kColumns = 16;

CommandBytes ColumnPositions() {
  CommandBytes positions;
  for (u32 i = 0; i < kColumns; ++i) {
    // Column 15 runs from 600 to 640, so the sixteen reach the right edge. Each has four corners
    // of its own, 12 bytes apiece.
    const f32 left = i * 40.0f, right = left + 40;
    for (const auto& [x, y] :
         {std::pair{left, 0.0f}, {right, 0.0f}, {right, 528.0f}, {left, 528.0f}}) {
      positions.F32(x).F32(y).F32(0.5);
    }
  }
  return positions;
}

CommandBytes Columns(u8 colorIndex) {
  CommandBytes list;
  list.Draw(GX_QUADS, GX_VTXFMT0, kColumns * 4);
  // Vertex i takes position i, and all share one colour. The colour index changes no length, so
  // Columns(1) can replace Columns(0) in place.
  for (u16 i = 0; i < kColumns * 4; ++i) list.U16(i).U8(colorIndex);
  return list;
}

class DisplayLists : public BridgeFixture {
 protected:
  Color Drawn(u32 positions = kPositions) {
    CommandBytes commands;
    // The second write to 0xA0 replaces the address that IndexedState set. The other commands are
    // the same in each call, so a miss comes from changed memory or from this address.
    IndexedState(commands).Cp(0xA0, positions & 0x1FFFFFFF);
    Store(CallList(commands, kList, Columns(0).size()));
    return Picture().At(300, 264);
  }
};

TEST_F(DisplayLists, AreRememberedUntilTheGameChangesThem) {
  constexpr Color kRed{255, 0, 0, 255}, kGreen{0, 255, 0, 255}, kBlue{0, 0, 255, 255};
  Put(kPositions, ColumnPositions());
  Put(kPositionsFar, ColumnPositions());
  Put(kColors, CommandBytes().U32(0xFF0000FF).U32(0x0000FFFF));
  Put(kList, Columns(0));

  const Cache& cache = Cache::Instance();
  u64 hits = cache.hits, stale = cache.stale;
  // Each call measures from the one before, as the counters are noted again at its end. Neither a
  // hit nor a stale entry means that the list was not yet known with these arrays.
  const auto expect = [&](const char* what, Color color, u64 newHits, u64 newStale,
                          u32 positions = kPositions) {
    EXPECT_EQ(Drawn(positions), color) << what;
    EXPECT_EQ(cache.hits - hits, newHits) << what;
    EXPECT_EQ(cache.stale - stale, newStale) << what;
    hits = cache.hits;
    stale = cache.stale;
  };
  expect("first", kRed, 0, 0);
  expect("again", kRed, 1, 0);
  // The first colour alone is rewritten; the blue one behind it stays for the list that uses index
  // 1.
  Put(kColors, CommandBytes().U32(0x00FF00FF));
  expect("array changed", kGreen, 0, 1);
  expect("and kept", kGreen, 1, 0);
  Put(kList, Columns(1));
  expect("list changed", kBlue, 0, 1);
  // The list reads no further than the first two colours, so a store 0x10000 bytes behind them
  // must not cost the entry.
  Put(kColors + 0x10000, CommandBytes().U32(0));
  expect("memory behind the array changed", kBlue, 1, 0);
  // The positions are equal but lie elsewhere. The address is part of what tells entries apart, so
  // a second one is made and the first is not replaced.
  expect("another array", kBlue, 0, 0, kPositionsFar);
  expect("the first array is still known", kBlue, 1, 0);
}

TEST_F(DisplayLists, ExpandEveryKindOfAttribute) {
  // Each byte holds its own offset, so the expected values name the place they were read from.
  // With a stride of 2, index 3 begins at byte 6.
  Put(kPositions, CommandBytes().U32(0x00010203).U32(0x04050607).U32(0x08090A0B).U32(0x0C0D0E0F));
  const struct {
    const char* name;
    u32 descriptor, descriptorHigh, format;
    std::vector<u8> vertex, expected;
  } kCases[] = {
      {"matrix index and direct position",
       1 | GX_DIRECT << 9,
       0,
       1 | GX_S8 << 1,
       {3, 7, 8, 9},
       {3, 7, 8, 9}},
      {"8-bit index", GX_INDEX8 << 9, 0, GX_U16 << 1, {2}, {4, 5, 6, 7}},
      {"16-bit index", GX_INDEX16 << 9, 0, 1 | GX_U8 << 1, {0, 3}, {6, 7, 8}},
      {"normal, binormal and tangent behind one index",
       GX_INDEX8 << 11,
       0,
       1 << 9 | GX_S8 << 10,
       {1},
       {2, 3, 4, 5, 6, 7, 8, 9, 10}},
      {"behind an index each",
       GX_INDEX8 << 11,
       0,
       1u << 31 | 1 << 9 | GX_S8 << 10,
       {1, 0, 4},
       {2, 3, 4, 0, 1, 2, 8, 9, 10}},
      {"colour", GX_INDEX16 << 13, 0, GX_RGBA6 << 14, {0, 1}, {2, 3, 4}},
      {"absent colours", GX_INDEX8 << 15, 0, GX_RGBA4 << 18, {9}, {0, 0x0F}},
      {"absent texture coordinates",
       GX_DIRECT << 9,
       GX_INDEX16,
       GX_U8 << 1 | 1 << 21 | GX_S16 << 22,
       {5, 6, 0, 9},
       {5, 6, 0, 0, 0, 0}},
  };
  for (const auto& row : kCases) {
    CommandBytes commands;
    commands.Cp(0x50, row.descriptor).Cp(0x60, row.descriptorHigh).Cp(0x70, row.format);
    // Position, normal and first colour get the array; the second colour and the first texture
    // coordinate get address 0, which counts as absent. Their indices are still consumed and the
    // output keeps its size: 0x000F is black with full alpha in GX_RGBA4, and two GX_S16 become
    // four zero bytes.
    for (u8 array = 0; array < 3; ++array)
      commands.Cp(0xA0 + array, kPositions).Cp(0xB0 + array, 2);
    Store(commands.Cp(0xA3, 0).Cp(0xA4, 0));
    Finish();
    const auto direct = KelvaneDlVertices::DirectVertices(GX_VTXFMT0, row.vertex.data(), 1);
    EXPECT_EQ(std::vector<u8>(direct.begin(), direct.end()), row.expected) << row.name;
  }
}

TEST_F(DisplayLists, ExpandLargeDrawsOnSeveralThreads) {
  CommandBytes positions, state;
  constexpr u32 kElements = 5000;
  for (u32 i = 0; i < kElements; ++i) positions.U32(i).U32(~i).U32(i * 77);
  Put(kPositions, positions);
  Store(IndexedState(state));
  Finish();
  // 65535 is the most that a draw's 16-bit count can hold.
  for (const u32 count : {255u, 4097u, 65535u}) {
    CommandBytes vertices;
    // The factor scatters the reads: vertex 200 takes element 6200 % 5000 = 1200. A thread that
    // began at the wrong vertex would thus deliver wrong bytes.
    const auto element = [](u32 vertex) { return vertex * 31 % kElements; };
    for (u32 i = 0; i < count; ++i) vertices.U16(static_cast<u16>(element(i))).U8(0);
    const std::span<const u8> bytes = vertices;
    const auto direct = KelvaneDlVertices::DirectVertices(GX_VTXFMT0, bytes.data(), count);
    // A vertex has 12 bytes of position and 4 of colour; the loop below compares the position.
    ASSERT_EQ(direct.size(), count * 16);
    const std::span<const u8> elements = positions;
    // Mistakes are counted and reported once, not for each of up to 65535 vertices.
    u32 wrong = 0;
    for (u32 i = 0; i < count; ++i)
      wrong += std::memcmp(&direct[i * 16], &elements[element(i) * 12], 12) != 0;
    EXPECT_EQ(wrong, 0u) << count;
  }
}

TEST_F(DisplayLists, GoOnBehindWhatTheyCannotCall) {
  constexpr u32 kInner = kList + 0x1000, kUnmapped = 0x70000000;
  // The inner list is a register write of 6 bytes, a call of 9 and another write. Its own call
  // covers the first 15 bytes, so 0xB1 is written when the nested calls have ended and the
  // outermost one goes on.
  CommandBytes inner, outer;
  // Calls itself until the levels are used up.
  CallList(inner.Cp(0xB0, 21), kInner, 15).Cp(0xB1, 22);
  // The call to unmapped memory has to be passed over, with the commands behind it still decoded.
  CallList(CallList(outer, kUnmapped, 32), kInner, inner.size()).Cp(0xB2, 23);
  outer.Draw(GX_QUADS, GX_VTXFMT0, 100).Cp(0xB3, 24);  // vertices that the list does not hold
  Put(kInner, inner);
  Put(kList, outer);
  CommandBytes commands;
  // If this 5 survives, the write of 24 was not run as a command: its bytes stand where the draw
  // expects vertices.
  commands.FlatState().Cp(0xB3, 5);
  Store(CallList(commands, kList, outer.size()));
  Finish();
  const u32 expected[] = {21, 22, 23, 5};
  for (u32 i = 0; i < 4; ++i)
    EXPECT_EQ(g_hleGxState.arrays[GX_VA_POS + i].stride, expected[i]) << i;
}

TEST_F(DisplayLists, AndStoredCommandsDrawTheSameFromArrays) {
  Put(kPositions, ColumnPositions());
  Put(kColors, CommandBytes().U32(0x123456FF));
  CommandBytes state;
  Store(IndexedState(state));
  const CommandBytes draw = Columns(0);
  const std::span<const u8> bytes = draw;
  // 64 vertices of 3 bytes make 192, so the first 100 bytes end inside the draw, and the decoder
  // has to wait for the rest.
  Store(bytes.first(100));
  EXPECT_FALSE(GX_HLE_KelvaneFifoAtBoundary());
  Store(bytes.subspan(100));
  EXPECT_TRUE(GX_HLE_KelvaneFifoAtBoundary());
  // x = 630 lies in the last column, whose vertices came with the second part.
  EXPECT_EQ(Picture().At(630, 10), (Color{0x12, 0x34, 0x56, 255}));

  // Nothing would ever close a draw of vertices without attributes.
  Store(CommandBytes().Cp(0x50, 0).Cp(0x60, 0).Draw(GX_QUADS, GX_VTXFMT0, 4));
  EXPECT_TRUE(GX_HLE_KelvaneFifoAtBoundary());
}

TEST(VertexCache, ForgetsTheLeastRecentlyUsed) {
  Cache cache;
  // An entry holds 100 vertices of one byte, so eight entries fit.
  cache.budgetBytes = 800;
  const KelvaneDlVertices::Layout layout{.directBytes = 1};
  // Another format makes another key; the result tells whether its entry was still there.
  const auto use = [&](u32 format) {
    const u64 hits = cache.hits;
    EXPECT_EQ(cache.Expanded({nullptr, 0, 100, format, 0}, layout).size(), 100u);
    return cache.hits != hits;
  };
  for (u32 format = 0; format < 8; ++format) EXPECT_FALSE(use(format));
  EXPECT_TRUE(use(0));
  // Entry 1 has now waited longest, since 0 was used again. The ninth entry drives it out, so 0 is
  // still found below and 1 is not.
  EXPECT_FALSE(use(8));
  EXPECT_TRUE(use(0));
  EXPECT_FALSE(use(1));
  EXPECT_EQ(cache.usedBytes, 800u);
  EXPECT_EQ(cache.Entries(), 8u);
}

}  // namespace
