// Draw commands: triangles, merging, refusals.
#include <numeric>

#include "gx/gx_control.h"
#include "ochre/pass/recording.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/index_template.h"
#include "ochre/stream/stream_control.h"
#include "tests/ochre/stream/fake_renderer.h"
#include "tests/ochre/support/command_bytes.h"

namespace test {
namespace {

using namespace ochre;
using namespace ochre::gx;
using namespace ochre::gx::fifo;

// Three coordinates of one byte each, as the fixture's format 0 lays them out. Both have to change
// together, since a draw command does not carry its vertex size.
constexpr u32 kVertexSize = 3;

// Vertices of three bytes, numbered so that they can be told apart.
CommandBytes Draw(u8 opcode, u16 count, u32 vertexSize = kVertexSize) {
  // The header is an opcode and a 16-bit count, so Draw(0x90, 3) has 3 + 3 * 3 = 12 bytes. The
  // numbering starts again at 0 after 256 bytes.
  CommandBytes bytes;
  bytes.U8(opcode).U16(count);
  for (u32 i = 0; i < count * vertexSize; ++i) bytes.U8(u8(i));
  return bytes;
}

// Starts each test with a direct position of three bytes, no culling and no draws. The first draw
// is decoded only for its effect on the state; its output is then cleared, so that tests can count
// from zero.
class DrawTest : public StreamTest {
 public:
  DrawTest() {
    Decode(CommandBytes().Cp(0x50, 1 << 9).Cp(0x70, GX_POS_XYZ | GX_U8 << 1).Bp(0x00, 0));
    Decode(Draw(0x90, 3));  // the vertex size is known from now on
    g_renderer.draws.clear();
    g_renderer.vertices.clear();
    g_renderer.indices.clear();
  }
};

using Indices = std::vector<u16>;

TEST_F(DrawTest, DrawsEveryPrimitiveAsTriangles) {
  struct Case {
    const char* name;
    u8 opcode;
    u16 vertices;
    u32 instances;
    Indices indices;
  };
  // Lines and points share the two triangles of one quad and repeat them by instance: six vertices
  // make three lines, a strip of five lines or six points.
  const Indices quad{0, 1, 3, 3, 2, 0};
  // Several counts leave a remainder on purpose. Seven vertices as quads give one quad and a
  // triangle from the last three, while five as triangles give one triangle and ignore two. In a
  // strip every second triangle swaps its first two corners, 2 1 3 instead of 1 2 3, which keeps
  // the winding the same.
  const Case cases[] = {
      {"quads", 0x80, 7, 1, {0, 1, 2, 2, 3, 0, 4, 5, 6}},
      {"quads, second opcode", 0x88, 4, 1, {0, 1, 2, 2, 3, 0}},
      {"triangles", 0x90, 5, 1, {0, 1, 2}},
      {"strip", 0x98, 5, 1, {0, 1, 2, 2, 1, 3, 2, 3, 4}},
      {"fan", 0xA0, 5, 1, {0, 1, 2, 0, 2, 3, 0, 3, 4}},
      {"lines", 0xA8, 6, 3, quad},
      {"line strip", 0xB0, 6, 5, quad},
      {"points", 0xB8, 6, 6, quad},
  };
  for (const Case& c : cases) {
    // Invalidating the arrays marks the state as changed, so this draw cannot merge into the one
    // before and back() is the draw of this case.
    Decode(CommandBytes().U8(0x48));
    Decode(Draw(c.opcode, c.vertices));
    const DrawData& draw = g_renderer.draws.back();
    EXPECT_EQ(g_renderer.IndicesOf(draw), c.indices) << c.name;
    EXPECT_EQ(draw.instanceCount, c.instances) << c.name;
    // Vertices that no index uses are still counted and uploaded.
    EXPECT_EQ(draw.vertexCount, c.vertices) << c.name;
    EXPECT_EQ(draw.vertRange.size, c.vertices * kVertexSize) << c.name;
  }
  EXPECT_EQ(g_renderer.draws.size(), std::size(cases));
}

TEST_F(DrawTest, LeavesOutWhatShowsNothing) {
  // Too few vertices for one primitive still have to be stepped over, or their bytes would be read
  // as commands: two vertices take 3 + 2 * 3 = 9 bytes.
  for (const auto& [opcode, count] : {std::pair{0x90, 2}, {0x80, 2}, {0xA8, 1}, {0xB8, 0}}) {
    EXPECT_EQ(Decode(Draw(u8(opcode), u16(count))), 3 + count * kVertexSize);
  }
  EXPECT_TRUE(g_renderer.draws.empty());
  // Cull mode 3 hides both faces, so no triangle can show.
  Decode(CommandBytes().Bp(0x00, 3 << 14));
  Decode(Draw(0x90, 3));
  EXPECT_TRUE(g_renderer.draws.empty());
  Decode(Draw(0xA8, 2));  // lines have no faces to cull
  EXPECT_EQ(g_renderer.draws.size(), 1);
}

TEST_F(DrawTest, MergesDrawsWithoutAChangeBetween) {
  Decode(Draw(0x90, 3));
  Decode(Draw(0x98, 4));
  ASSERT_EQ(g_renderer.draws.size(), 1);
  const DrawData& draw = g_renderer.draws[0];
  EXPECT_EQ(draw.vertexCount, 7);
  // The strip's own indices 0 1 2 2 1 3 are moved up by the three vertices already in the draw and
  // become 3 4 5 5 4 6.
  EXPECT_EQ(g_renderer.IndicesOf(draw), (Indices{0, 1, 2, 3, 4, 5, 5, 4, 6}));
  EXPECT_EQ(draw.vertRange.size, 7 * kVertexSize);
  EXPECT_EQ(gfx::g_mergedDrawCallCount, 1);

  struct Case {
    const char* name;
    CommandBytes between;
    u8 opcode;
  };
  // The order matters, because each case is compared with the draw left by the case before:
  // "triangles behind lines" needs the lines in front of it. Opcode 0x91 is the triangle opcode
  // with vertex format 1, which register 0x71 describes.
  const Case cases[] = {
      {"state change", CommandBytes().Bp(0xE0, 5), 0x90},
      {"another vertex format", CommandBytes().Cp(0x71, GX_POS_XYZ | GX_U8 << 1), 0x91},
      {"lines", {}, 0xA8},
      {"triangles behind lines", {}, 0x90},
      {"points", {}, 0xB8},
  };
  for (const Case& c : cases) {
    const size_t before = g_renderer.draws.size();
    Decode(c.between);
    Decode(Draw(c.opcode, 3));
    EXPECT_EQ(g_renderer.draws.size(), before + 1) << c.name;
  }
}

// The register's field can name eight types of colour, of which the console documents six.
TEST_F(DrawTest, EveryTypeOfColourHasASize) {
  // Bytes for each value of the type field; the two undocumented values take four.
  constexpr u32 kSizes[] = {2, 3, 4, 2, 3, 4, 4, 4};
  for (u32 type = 0; type < 8; ++type) {
    Decode(CommandBytes()
               .Cp(0x50, GX_DIRECT << 9 | GX_DIRECT << 13)
               .Cp(0x70, GX_POS_XYZ | GX_U8 << 1 | GX_CLR_RGBA << 13 | type << 14));
    const CommandBytes draw = Draw(0x90, 3, 3 + kSizes[type]);
    EXPECT_EQ(Decode(draw), draw.size()) << type;
    // The range proves the size, for type 2 it is 3 * (3 + 4) = 21. The position alone could come
    // out right by chance, because left-over bytes may be stepped over as unknown opcodes.
    EXPECT_EQ(g_renderer.draws.back().vertRange.size, 3 * (3 + kSizes[type])) << type;
  }
}

TEST_F(DrawTest, StopsMergingWhereIndicesEnd) {
  // 65532 + 4 vertices reach index 65535, the last one that 16 bits can hold. Three more would
  // pass it and have to begin a new draw.
  Decode(Draw(0x90, 65532));
  Decode(Draw(0x90, 4));
  EXPECT_EQ(g_renderer.draws.size(), 1);
  EXPECT_EQ(g_renderer.draws[0].vertexCount, 65536);
  Decode(Draw(0x90, 3));
  EXPECT_EQ(g_renderer.draws.size(), 2);
}

TEST_F(DrawTest, UploadsArraysOnceUntilTheyChange) {
  const u8 data[64] = {};
  g_gxState.arrays[GX_VA_POS] = {.data = data, .size = sizeof(data), .stride = 3};
  Decode(CommandBytes().Cp(0x50, GX_INDEX8 << 9));
  const auto drawAfter = [](const CommandBytes& bytes) {
    Decode(bytes);
    // The texture invalidation marks the state as changed every time, so each call makes a draw of
    // its own without touching the arrays. The three bytes behind the count are indices into the
    // position array.
    Decode(CommandBytes().Bp(0x66, 0).U8(0x90).U16(3).U8(0).U8(1).U8(2));
    return g_renderer.storagePushes;
  };
  EXPECT_EQ(drawAfter({}), 1);
  EXPECT_EQ(drawAfter({}), 1);
  EXPECT_EQ(drawAfter(CommandBytes().U8(0x48)), 2);
  g_gxState.arrays[GX_VA_POS].data = nullptr;
  // The upload is still requested, which raises the count to 3, but with no bytes: the total stays
  // at the 2 * 64 of the first two.
  EXPECT_EQ(drawAfter(CommandBytes().U8(0x48)), 3);
  EXPECT_EQ(g_renderer.storageBytes, 2 * sizeof(data));  // none through the null pointer
}

TEST_F(DrawTest, SplitsAFullBatchAndGoesOn) {
  CommandBytes bytes = Draw(0x90, 30);
  const u32 first = u32(bytes.size());
  // The state change keeps the two draws from merging.
  bytes.Bp(0xE0, 1);
  const CommandBytes second = Draw(0x90, 30);
  for (const u8 byte : std::span<const u8>(second)) bytes.U8(byte);

  g_renderer.vertexCapacity = 30 * kVertexSize;
  // The first draw takes 93 bytes and fills the batch with 90 bytes of vertices; the register
  // write takes 5. Decoding stops at 98, so that a caller can resume with the whole draw after a
  // split.
  EXPECT_EQ(Decode(bytes), first + 5);  // in front of the draw that does not fit
  // Makes room as a split would, so that process_all can take the first draw again and has to
  // split only for the second. The split empties the draw list, which is why one draw is left.
  g_renderer.vertices.clear();
  process_all(std::span<const u8>(bytes).data(), u32(bytes.size()), true);
  EXPECT_EQ(g_renderer.splits, 1);
  EXPECT_EQ(g_renderer.draws.size(), 1);

  // A draw needs 90 bytes, so not even an empty batch can hold it and splitting would not help.
  g_renderer.vertexCapacity = 10;
  EXPECT_THROW(process_all(std::span<const u8>(bytes).data(), u32(bytes.size()), true),
               gfx::StagingCapacityError);
}

TEST_F(DrawTest, ReportsTruncatedAndPositionlessDraws) {
  // Thirty vertices need 90 bytes but only four follow. The message counts the 7 available bytes
  // from the start of the list, header included, and the rest of the list is given up.
  CommandBytes cut = CommandBytes().U8(0x90).U16(30).U32(0);
  EXPECT_EQ(Decode(cut), cut.size());
  EXPECT_TRUE(
      g_renderer.Logged("stopping FIFO decode at truncated draw: need 90 bytes at pos 3, have 7"));
  // Only a direct colour of four bytes is described. The size is still known, so the draw can be
  // skipped: 3 * 4 bytes are the three words below.
  Decode(CommandBytes().Cp(0x50, 1 << 13).Cp(0x70, GX_RGBA8 << 14));
  const CommandBytes colours = CommandBytes().U8(0x90).U16(3).U32(0).U32(0).U32(0).Bp(0x44, 2);
  EXPECT_EQ(Decode(colours), colours.size());
  EXPECT_TRUE(g_renderer.Logged("no position attribute"));
  EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), 2);  // decoding went on behind the draw
  EXPECT_TRUE(g_renderer.draws.empty());
}

TEST_F(DrawTest, TakesRawDrawsOfTheRightSize) {
  std::vector<u8> vertices(4 * kVertexSize);
  const auto submit = [&](u16 count, u32 size) {
    return submit_raw_draw(GX_QUADS, GX_VTXFMT0, vertices.data(), count, size);
  };
  EXPECT_TRUE(submit(4, 12));
  EXPECT_TRUE(submit(4, 12));
  EXPECT_EQ(g_renderer.draws.size(), 2);  // never merged
  // The size has to be exactly count times vertex size, and a count of zero is refused. Two
  // vertices of a quad are valid input, yet record no draw.
  EXPECT_FALSE(submit(4, 11));
  EXPECT_FALSE(submit(0, 0));
  EXPECT_TRUE(submit(2, 6));  // shows nothing
  EXPECT_EQ(g_renderer.draws.size(), 2);

  // The two recorded draws hold 24 bytes and 12 more would exceed 30, so the batch is split first;
  // afterwards the draw fits.
  g_renderer.vertexCapacity = 30;
  EXPECT_TRUE(submit(4, 12));
  EXPECT_EQ(g_renderer.splits, 1);
  g_renderer.vertexCapacity = 10;
  EXPECT_THROW(submit(4, 12), gfx::StagingCapacityError);
}

TEST_F(DrawTest, SizesNormalsAlikeEverywhere) {
  struct Case {
    GXAttrType type;
    u32 format;  // of the normal
    u32 size;
  };
  constexpr u32 kNbt = 1 << 9;
  constexpr u32 kThreeIndices = 1u << 31;
  // Three values of one byte make 3, nine make 9, and nine floats 36. An indexed normal takes one
  // index for all nine values unless three indices are asked for; with 16-bit indices that is 2 or
  // 6 bytes.
  constexpr Case kCases[] = {
      {GX_DIRECT, 0, 3},
      {GX_DIRECT, kNbt, 9},
      {GX_DIRECT, kNbt | GX_F32 << 10, 36},
      {GX_INDEX8, kNbt, 1},
      {GX_INDEX8, kThreeIndices, 3},
      {GX_INDEX16, kNbt, 2},
      {GX_INDEX16, kNbt | kThreeIndices, 6},
  };
  for (const Case& c : kCases) {
    Decode(CommandBytes().Cp(0x50, GX_DIRECT << 9 | c.type << 11).Cp(0x70, c.format | 1));
    // Three bytes of position come before each normal. Raw draws of any other size are refused, so
    // acceptance alone confirms the size.
    std::vector<u8> vertices((3 + c.size) * 3);
    EXPECT_TRUE(submit_raw_draw(GX_TRIANGLES, GX_VTXFMT0, vertices.data(), 3, u32(vertices.size())))
        << c.type << " " << c.size;
  }
}

}  // namespace
}  // namespace test
