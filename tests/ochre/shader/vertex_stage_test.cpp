// Vertex formats, indexed arrays, and the quads that stand for lines and points.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/ochre/shader/draw_bench.h"

namespace ochre::test {
namespace {

using gx::g_gxState;

// Writes vertices byte by byte, direct and indexed, and checks from the rendered pixels how they
// were decoded and how lines and points were widened. Each case resets the state, describes its
// attributes, lets the first stage show the value under test and passes the bytes to Render, with
// an array for the indices where one is needed. This helper sends the vertex colour and its alpha
// to the picture, so it has to run after ResetState.
void ShowVertexColor() {
  g_gxState.tevStages[0].colorD = GX_CC_RASC;
  g_gxState.tevStages[0].alphaD = GX_CA_RASA;
  g_gxState.tevStages[0].channelId = GX_COLOR0A0;
  for (gx::ColorChannelConfig& channel : g_gxState.colorChannelConfig) channel.matSrc = GX_SRC_VTX;
}

TEST(VertexFormats, ColoursAreExpandedToBytes) {
  struct Case {
    GXCompType type;
    std::vector<u8> bytes;
    Rgba expected;
  };
  // Short channels widen by repeating their upper bits: 0x8410 holds 16, 32 and 16, which give 16
  // << 3 | 16 >> 2 = 132 and 32 << 2 | 32 >> 4 = 130. Formats without alpha, GX_RGBX8 among them,
  // get 255.
  const Case kCases[] = {
      {GX_RGB565, {0x84, 0x10}, {132, 130, 132, 255}}, {GX_RGB8, {1, 2, 3}, {1, 2, 3, 255}},
      {GX_RGBX8, {1, 2, 3, 4}, {1, 2, 3, 255}},        {GX_RGBA4, {0x12, 0x34}, {17, 34, 51, 68}},
      {GX_RGBA6, {0x04, 0x20, 0xC4}, {4, 8, 12, 16}},  {GX_RGBA8, {1, 2, 3, 4}, {1, 2, 3, 4}},
  };
  for (const Case& c : kCases) {
    // In the vertex, where sizes that are no multiple of 4 shift every second one; and through an
    // index.
    for (const GXAttrType how : {GX_DIRECT, GX_INDEX8, GX_INDEX16}) {
      ResetState();
      AddAttribute(GX_VA_CLR0, GX_CLR_RGBA, c.type, how);
      ShowVertexColor();
      // Entry 7 is for the 8-bit index and entry 299 for the 16-bit one. 299 is 0x012B, and the
      // entries 1 and 43 that a single byte would name are zero.
      std::vector<u8> array(300 * c.bytes.size());
      std::copy(c.bytes.begin(), c.bytes.end(),
                array.begin() + 7 * static_cast<s64>(c.bytes.size()));
      std::copy(c.bytes.begin(), c.bytes.end(), array.end() - static_cast<s64>(c.bytes.size()));
      g_gxState.arrays[GX_VA_CLR0].stride = static_cast<u8>(c.bytes.size());
      g_gxState.arrays[GX_VA_CLR0].littleEndian = false;
      VertexBytes bytes;
      for (const auto& [x, y] :
           std::initializer_list<std::pair<f32, f32>>{{-1, 1}, {1, 1}, {1, -1}, {-1, -1}}) {
        bytes.F32({x, y, -0.5f});
        if (how == GX_INDEX8) bytes.U8({7});
        if (how == GX_INDEX16) bytes.U16({299});
        if (how == GX_DIRECT) {
          for (const u8 byte : c.bytes) bytes.U8({byte});
        }
      }
      EXPECT_EQ(Render({.vertices = bytes.bytes(), .array = array}).Middle(), c.expected)
          << c.type << " as " << how;
    }
  }
}

TEST(VertexFormats, PositionsOfEveryType) {
  for (const GXCompType type : {GX_U8, GX_S8, GX_U16, GX_S16, GX_F32}) {
    for (const GXCompCnt count : {GX_POS_XY, GX_POS_XYZ}) {
      ResetState();
      AddAttribute(GX_VA_POS, count, type, GX_DIRECT, 2);
      // From 1 to 3 in quarters, moved back to the middle: the right half stays empty.
      g_gxState.pnMtx[0].pos = {{{1, 0, 0, -2}, {0, 1, 0, -2}, {0, 0, 0, -0.5f}}};
      g_gxState.tevStages[0].colorD = GX_CC_ONE;
      VertexBytes bytes;
      for (const auto& [x, y] :
           std::initializer_list<std::pair<u32, u32>>{{4, 12}, {8, 12}, {8, 4}, {4, 4}}) {
        std::vector<u32> components{x, y};
        // The matrix replaces z by a constant -0.5, so two and three components have to give the
        // same picture.
        if (count == GX_POS_XYZ) components.push_back(0);
        // GX_F32 is tested first because it also counts as >= GX_U16. Fraction bits do not apply
        // to floats, hence the division here. Values stay at 12 or below, where signed and
        // unsigned types have the same bytes.
        for (const u32 value : components) {
          if (type == GX_F32)
            bytes.F32({static_cast<f32>(value) / 4});
          else if (type >= GX_U16)
            bytes.U16({value});
          else
            bytes.U8({value});
        }
      }
      const Picture picture = Render({.vertices = bytes.bytes()});
      EXPECT_EQ(picture.At(0, 0).r, 255) << type;
      EXPECT_EQ(picture.At(7, 15).r, 255) << type;
      EXPECT_EQ(picture.At(8, 8).r, 0) << type;
    }
  }
}

TEST(VertexFormats, NormalsWithBinormalAndTangent) {
  // The tangent becomes the texture coordinate: direct, behind one index, and behind an index of
  // its own.
  std::vector<Rgba> texels(kTargetSize * kTargetSize);
  for (u32 i = 0; i < texels.size(); ++i)
    texels[i] = {static_cast<u8>(i % kTargetSize), static_cast<u8>(i / kTargetSize), 0, 0};
  // Two entries of nine signed bytes, or six vectors of three. With six fraction bits the last
  // vector's 22 is 22 / 64 * 16 = 5.5 texels and its 38 is 9.5, the middle of texel 5,9.
  const std::array<u8, 18> array{0, 0, 0,  0, 0, 0, 0,         0,         0,
                                 0, 0, 64, 0, 0, 0, 5 * 4 + 2, 9 * 4 + 2, 0};
  struct Case {
    GXCompCnt count;
    GXAttrType how;
    std::vector<u8> bytes;
    u8 stride;
  };
  // One tangent by three routes: within the vertex, in entry 1 at a stride of 9, and as vector 5
  // at a stride of 3, which starts at byte 15.
  const Case kCases[] = {
      {GX_NRM_NBT, GX_DIRECT, {array.begin() + 9, array.end()}, 0},
      {GX_NRM_NBT, GX_INDEX8, {1}, 9},
      {GX_NRM_NBT3, GX_INDEX8, {0, 0, 5}, 3},
  };
  for (const Case& c : kCases) {
    ResetState();
    AddAttribute(GX_VA_NRM, c.count, GX_S8, c.how, 6);
    g_gxState.arrays[GX_VA_NRM].stride = c.stride;
    g_gxState.arrays[GX_VA_NRM].littleEndian = false;
    g_gxState.numTexGens = 1;
    g_gxState.tcgs[0].src = GX_TG_TANGENT;
    g_gxState.texCoordScales[0].sizeS = g_gxState.texCoordScales[0].sizeT = kTargetSize - 1;
    g_gxState.tevStages[0].colorD = GX_CC_TEXC;
    g_gxState.tevStages[0].texCoordId = g_gxState.tevStages[0].texMapId = 0;
    SetTexture(0, kTargetSize, kTargetSize, texels);
    VertexBytes bytes;
    for (const auto& [x, y] :
         std::initializer_list<std::pair<f32, f32>>{{-1, 1}, {1, 1}, {1, -1}, {-1, -1}}) {
      bytes.F32({x, y, -0.5f});
      for (const u8 byte : c.bytes) bytes.U8({byte});
    }
    const Rgba seen = Render({.vertices = bytes.bytes(), .array = array}).Middle();
    EXPECT_EQ(seen, (Rgba{5, 9, 0, 0})) << c.count << " as " << c.how;
  }
}

TEST(ExpandedPrimitives, CoverTheirWidth) {
  struct Case {
    const char* name;
    GXPrimitive primitive;
    std::vector<std::pair<f32, f32>> points;  // in pixels from the top left
    std::vector<const char*> picture;         // the first rows and columns
  };
  // Points are centred squares: 3,3 covers rows and columns 1 to 4. Lines grow by a pixel to
  // either side but end at their points, and a strip has no join, so its outer corner at column 8,
  // row 1 stays empty.
  const Case kCases[] = {
      {"points, 4 pixels wide",
       GX_POINTS,
       {{3, 3}, {9, 4}},
       {"............", ".####.......", ".####..####.", ".####..####.", ".####..####.",
        ".......####.", "............"}},
      {"separate lines, 2 pixels wide",
       GX_LINES,
       {{1, 2}, {5, 2}, {8, 1}, {8, 5}},
       {"............", ".####..##...", ".####..##...", ".......##...", ".......##...",
        "............"}},
      {"a strip",
       GX_LINESTRIP,
       {{1, 2}, {8, 2}, {8, 5}},
       {"............", ".#######....", ".########...", ".......##...", ".......##...",
        "............"}},
  };
  for (const Case& c : kCases) {
    ResetState();
    // Sizes count sixths of a pixel, points in the upper byte and lines in the lower: 24 is 4
    // pixels and 12 is 2.
    g_gxState.lineSize = 4 * 6 << 8 | 2 * 6;
    g_gxState.tevStages[0].colorD = GX_CC_ONE;
    VertexBytes bytes;
    // Whole numbers are pixel corners: x = 8 becomes 0, the border between columns 7 and 8.
    for (const auto& [x, y] : c.points)
      bytes.F32({x / kTargetSize * 2 - 1, 1 - y / kTargetSize * 2, -0.5f});
    const Picture picture = Render({.primitive = c.primitive,
                                    .vertices = bytes.bytes(),
                                    .count = static_cast<u32>(c.points.size())});
    for (u32 y = 0; y < c.picture.size(); ++y) {
      std::string row;
      for (u32 x = 0; x < 12; ++x) row += picture.At(x, y).r != 0 ? '#' : '.';
      EXPECT_EQ(row, c.picture[y]) << c.name << ", row " << y;
    }
  }
}

}  // namespace
}  // namespace ochre::test
