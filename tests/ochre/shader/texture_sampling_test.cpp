// Texture coordinates down to the texel: generators, and the indirect stages that move them.
//
// Every texel's colour is its own position, so a pixel tells where it was sampled.
#include <gtest/gtest.h>

#include <random>

#include "tests/ochre/shader/draw_bench.h"

namespace ochre::test {
namespace {

using gx::g_gxState;

// Draws quads with a texture whose red and green hold column and row, then reads from a pixel
// which texel it got. ShowTexture resets the state and builds the common set-up, and the tests
// then change generators, matrices or indirect stages in g_gxState. The generator tests have one
// texel a pixel. The Indirect fixture uses a map of this size, two texels a pixel, and moves the
// coordinate by offsets from a second map.
constexpr u32 kMapSize = 32;

// Column and row must each fit a byte, so size may be 256 at most.
std::vector<Rgba> PositionTexels(u32 size) {
  std::vector<Rgba> texels(size * size);
  for (u32 i = 0; i < texels.size(); ++i)
    texels[i] = {static_cast<u8>(i % size), static_cast<u8>(i / size), 0, 255};
  return texels;
}

// Coordinate 0 of `size` texels; stage 0 shows map 0.
void ShowTexture(u32 size) {
  // Has to come first, since it would wipe what follows; callers add their attributes after
  // ShowTexture for the same reason.
  ResetState();
  g_gxState.numTexGens = 1;
  g_gxState.texCoordScales[0].sizeS = g_gxState.texCoordScales[0].sizeT =
      static_cast<u16>(size - 1);
  SetTexture(0, size, size, PositionTexels(size));
  gx::TevStage& stage = g_gxState.tevStages[0];
  stage.colorD = GX_CC_TEXC;
  stage.texCoordId = stage.texMapId = 0;
}

struct Texel {
  u32 x, y;
  bool operator==(const Texel&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Texel& texel) {
  return out << texel.x << "," << texel.y;
}
Texel TexelAt(const Picture& picture, u32 x, u32 y) {
  return {picture.At(x, y).r, picture.At(x, y).g};
}

// ---- Generators --------------------------------------------------------------------------------

TEST(TexCoords, GeneratorsTransformTheirSources) {
  constexpr u32 kX = 5, kY = 2;  // the pixel that is looked at
  struct Case {
    const char* name;
    // A plain function pointer, so the lambdas below may capture nothing and reach the state
    // through globals and statics.
    void (*setUp)(gx::TcgConfig&);
    Texel expected;
  };
  const auto useMatrix = [](u32 slot, const gx::Matrix3x4& matrix) {
    g_gxState.texMtxs[slot] = matrix;
  };
  static const auto& setMatrix = useMatrix;
  const Case kCases[] = {
      {"as it is", [](gx::TcgConfig&) {}, {kX, kY}},
      {"exchanged by a matrix",
       [](gx::TcgConfig& tcg) {
         // Matrix ids count rows, three to a matrix, so + 3 names slot 1.
         tcg.mtx = GX_TEXMTX0 + 3;
         setMatrix(1, {{{0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}}});
       },
       {kY, kX}},
      {"moved by the matrix's last column",
       [](gx::TcgConfig& tcg) {
         tcg.mtx = GX_TEXMTX0;
         setMatrix(0, {{{1, 0, 0, 0.25f}, {0, 1, 0, 0.5f}, {0, 0, 1, 0}}});
       },
       {kX + 4, kY + 8}},
      {"divided by the third row",
       [](gx::TcgConfig& tcg) {
         tcg.type = GX_TG_MTX3x4;
         tcg.mtx = GX_TEXMTX0;
         // s and t are doubled, then divided by the third row's constant 2. Without the division
         // pixel 5,2 would show texel 11,5.
         setMatrix(0, {{{2, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 0, 2}}});
       },
       {kX, kY}},
      {"from the position",
       [](gx::TcgConfig& tcg) {
         tcg.src = GX_TG_POS;
         tcg.mtx = GX_TEXMTX0;
         // The quad's x runs from -1 to 1 and its y from 1 down to -1. Halving, flipping y and
         // adding 0.5 gives u and v back.
         setMatrix(0, {{{0.5f, 0, 0, 0.5f}, {0, -0.5f, 0, 0.5f}, {0, 0, 0, 1}}});
       },
       {kX, kY}},
      {"through a position matrix",
       [](gx::TcgConfig& tcg) {
         tcg.mtx = 3;
         g_gxState.pnMtx[1].pos = {{{0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}}};
       },
       {kY, kX}},
      {"post-transformed",
       [](gx::TcgConfig& tcg) {
         // Post matrices count only while this is set; the case after this one leaves it alone and
         // expects its matrix to be ignored.
         g_gxState.dualTexReg = 1;
         tcg.postMtx = GX_PTTEXMTX0 + 6;
         g_gxState.ptTexMtxs[2] = {{{0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}}};
       },
       {kY, kX}},
      {"with a post matrix that is switched off",
       [](gx::TcgConfig& tcg) {
         tcg.postMtx = GX_PTTEXMTX0;
         g_gxState.ptTexMtxs[0] = {{{0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}}};
       },
       {kX, kY}},
      {"with a matrix id that names none", [](gx::TcgConfig& tcg) { tcg.mtx = 63; }, {kX, kY}},
  };
  for (const Case& c : kCases) {
    ShowTexture(kTargetSize);
    AddAttribute(GX_VA_TEX0, GX_TEX_ST, GX_F32);
    c.setUp(g_gxState.tcgs[0]);
    const Picture picture = RenderQuad(-0.5f, [](VertexBytes& vertex, f32 u, f32 v) {
      vertex.F32({u, v});
    });
    EXPECT_EQ(TexelAt(picture, kX, kY), c.expected) << c.name;
  }
}

// Coordinate 0 and the surface's binormal and tangent, with and without indices of their own.
TEST(TexCoords, EmbossingMovesAnEarlierCoordinate) {
  // Normal, binormal and tangent. The binormal's share along the light moves s and the tangent's
  // moves t, so their lengths decide how far.
  constexpr f32 kNormals[3][3] = {{0, 0, 1}, {0.25f, 0, 0}, {0, 0.5f, 0}};
  for (const GXAttrType how : {GX_DIRECT, GX_INDEX8}) {
    ShowTexture(kTargetSize);
    AddAttribute(GX_VA_NRM, GX_NRM_NBT3, GX_F32, how);
    AddAttribute(GX_VA_TEX0, GX_TEX_ST, GX_F32);
    g_gxState.numTexGens = 3;
    g_gxState.tcgs[2].type = GX_TG_BUMP3;
    g_gxState.tcgs[2].src = GX_TG_TEXCOORD0;
    g_gxState.tevStages[0].texCoordId = 2;
    g_gxState.texCoordScales[2] = g_gxState.texCoordScales[0];
    // So far away that it is in the same direction everywhere.
    g_gxState.lights[3].pos = {1e6f, 1e6f, 0, 0};
    // One index fetches a single vector of three floats, so the stride is 12 bytes and not the 36
    // of all three.
    g_gxState.arrays[GX_VA_NRM].stride = 12;
    g_gxState.arrays[GX_VA_NRM].littleEndian = false;
    VertexBytes array;
    for (const auto& [x, y, z] : kNormals) array.F32({x, y, z});
    const std::span<const u8> normals = array.bytes();
    const Picture picture = [&] {
      VertexBytes bytes;
      for (const auto& [u, v] :
           std::initializer_list<std::pair<f32, f32>>{{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
        bytes.F32({2 * u - 1, 1 - 2 * v, -0.5f});
        if (how == GX_INDEX8) {
          bytes.U8({0, 1, 2});
        } else {
          for (const auto& [x, y, z] : kNormals) bytes.F32({x, y, z});
        }
        bytes.F32({u, v});
      }
      return Render({.vertices = bytes.bytes(), .array = normals});
    }();
    // The light stands at 45 degrees: 0.7 of a quarter and of a half of 16 texels.
    EXPECT_EQ(TexelAt(picture, 5, 2), (Texel{5 + 3, 2 + 6})) << how;
  }
}

TEST(TexCoords, VerticesChooseTheirMatrices) {
  ShowTexture(kTargetSize);
  AddAttribute(GX_VA_PNMTXIDX, GXCompCnt{0}, GX_U8);
  AddAttribute(GX_VA_TEX0MTXIDX, GXCompCnt{0}, GX_U8);
  AddAttribute(GX_VA_TEX0, GX_TEX_ST, GX_F32);
  g_gxState.pnMtx[0].pos = {};  // nothing to see with this one
  g_gxState.texMtxs[9] = {{{0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}}};
  for (const auto& [matrix, expected] :
       std::initializer_list<std::pair<u32, Texel>>{{GX_TEXMTX9, {2, 5}}, {GX_IDENTITY, {5, 2}}}) {
    VertexBytes bytes;
    for (const auto& [u, v] :
         std::initializer_list<std::pair<f32, f32>>{{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
      // 27 is position matrix 9, at three rows each. Slot 0 was emptied above, so a vertex whose
      // index went unread would draw nothing. Both index bytes come before the position.
      bytes.U8({27, matrix}).F32({2 * u - 1, 1 - 2 * v, -0.5f, u, v});
    }
    EXPECT_EQ(TexelAt(Render({.vertices = bytes.bytes()}), 5, 2), expected) << matrix;
  }
}

TEST(TexCoords, LitColoursMakeCoordinates) {
  for (const bool perPixel : {false, true}) {
    for (const u32 channel : {0, 1}) {
      // Lives outside g_gxState, so the test puts it back at the end for those that follow.
      gx::g_perPixelLighting = perPixel;
      ShowTexture(kTargetSize);
      g_gxState.tcgs[0].type = GX_TG_SRTG;
      g_gxState.tcgs[0].src = GX_TG_COLOR0 + channel;
      g_gxState.colorChannelConfig[channel].lightingEnabled = true;
      g_gxState.colorChannelState[channel].matColor = {1, 1, 1, 1};
      // The test switches no light on, which leaves the ambient colour: red is 0.34 * 16 = 5.4 and
      // green 0.78 * 16 = 12.5, so texel 5,12 shows wherever one looks.
      g_gxState.colorChannelState[channel].ambColor = {0.34f, 0.78f, 0, 0};
      EXPECT_EQ(TexelAt(RenderQuad(), 5, 2), (Texel{5, 12})) << perPixel << " " << channel;
    }
  }
  gx::g_perPixelLighting = false;
}

// ---- Indirect stages
// -----------------------------------------------------------------------------

// Two texels of map 0 a pixel, sampled in their middles; map 1 holds the offsets.
class Indirect : public testing::Test {
 protected:
  // gtest builds a new fixture for each test, so all of them start from the same seed and offsets.
  // Tests with fixed offsets overwrite these before Start hands them to SetTexture.
  void SetUp() override {
    for (Rgba& texel : offsets_) texel = std::bit_cast<Rgba>(static_cast<u32>(random_()));
  }

  void Start() {
    ShowTexture(kMapSize);
    AddAttribute(GX_VA_TEX0, GX_TEX_ST, GX_F32);
    SetTexture(1, kTargetSize, kTargetSize, offsets_);
    g_gxState.numIndStages = 1;
    // Coordinate 0 on map 1, halved on both axes: 32 texels across the quad become 16.
    g_gxState.indStages[0] = {0, 1, GX_ITS_2, GX_ITS_2};  // one texel of map 1 a pixel
  }

  // A pixel's centre alone would fall on a texel border, as (x + 0.5) / 16 of 32 texels is 2x + 1.
  // Half a texel more lands in the middle of texel 2x + 1, so pixel 6,3 samples 13,7.
  static Picture Show() {
    return RenderQuad(-0.5f, [](VertexBytes& vertex, f32 u, f32 v) {
      vertex.F32({u + 0.5f / kMapSize, v + 0.5f / kMapSize});
    });
  }

  // Alpha, blue and green are s, t and u.
  std::array<s32, 3> OffsetAt(u32 x, u32 y, const gx::TevStage& stage) const {
    constexpr u32 kShift[] = {0, 3, 4, 5};
    const Rgba texel = offsets_[y * kTargetSize + x];
    std::array<s32, 3> offset{texel.a, texel.b, texel.g};
    for (u32 i = 0; i < 3; ++i) {
      offset[i] >>= kShift[stage.indTexFormat];
      // Each component has its own bias bit. The 8-bit format is centred by -128 and the shorter
      // ones get 1: 0x5A in the 5-bit format is 11, or 12 with bias.
      if (stage.indTexBiasSel >> i & 1) offset[i] += stage.indTexFormat == GX_ITF_8 ? -128 : 1;
    }
    return offset;
  }

  u32 Random(u32 count) { return static_cast<u32>(random_() % count); }

  std::mt19937 random_{3};
  std::array<Rgba, kTargetSize * kTargetSize> offsets_;
};

TEST_F(Indirect, MatricesMoveByWholeTexels) {
  constexpr u32 kWraps[] = {GX_ITW_OFF, GX_ITW_16, GX_ITW_0};
  const auto wrapped = [](s32 texel, u32 wrap) {
    return wrap == GX_ITW_0 ? 0 : wrap == GX_ITW_16 ? texel % 16 : texel;
  };
  for (u32 round = 0; round < 24; ++round) {
    Start();
    gx::TevStage& stage = g_gxState.tevStages[0];
    stage.indTexFormat = round % 4;
    stage.indTexBiasSel = Random(8);
    const u32 matrix = Random(3);
    stage.indTexMtxId = GX_ITM_0 + matrix;
    stage.indTexWrapS = kWraps[Random(3)];
    stage.indTexWrapT = kWraps[Random(3)];
    gx::IndTexMtx& entries = g_gxState.indTexMtxs[matrix];
    // 1/2 and 2 to the power of 1, or 1/4 and 2: one texel for each step of the offset.
    const bool quarter = Random(2) != 0;
    entries.scaleExp = quarter ? 2 : 1;
    for (auto& row : entries.mtx) {
      // Entries are -1, 0 or 1 times the base, so after scaling each step of the offset moves a
      // whole texel or none.
      for (f32& entry : row) entry = (quarter ? 0.25f : 0.5f) * (static_cast<f32>(Random(3)) - 1);
    }
    const Picture picture = Show();
    for (u32 y = 0; y < kTargetSize; ++y) {
      for (u32 x = 0; x < kTargetSize; ++x) {
        const std::array<s32, 3> offset = OffsetAt(x, y, stage);
        std::array<s32, 2> texel{wrapped(static_cast<s32>(2 * x + 1), stage.indTexWrapS),
                                 wrapped(static_cast<s32>(2 * y + 1), stage.indTexWrapT)};
        for (u32 axis = 0; axis < 2; ++axis) {
          // Multiplying by 4 or 2 turns an entry back into -1, 0 or 1, keeping the sum in
          // integers.
          for (u32 i = 0; i < 3; ++i)
            texel[axis] += static_cast<s32>(entries.mtx[axis][i] * (quarter ? 4 : 2)) * offset[i];
        }
        // An unmoved 0 has no half texel to stand on and may fall to either side of the border.
        const auto near = [](u32 seen, s32 expected, bool border) {
          // The mask repeats the map every 32 texels and holds for negative sums too: -3 & 31 is
          // 29.
          return seen == static_cast<u32>(expected & 31) ||
                 (border && seen == static_cast<u32>((expected - 1) & 31));
        };
        const Texel seen = TexelAt(picture, x, y);
        ASSERT_TRUE(near(seen.x, texel[0], stage.indTexWrapS == GX_ITW_0) &&
                    near(seen.y, texel[1], stage.indTexWrapT == GX_ITW_0))
            << "round " << round << " pixel " << x << "," << y << " texel " << seen << " for "
            << texel[0] << "," << texel[1];
      }
    }
  }
}

TEST_F(Indirect, DynamicMatricesScaleTheCoordinate) {
  // s = 128 and t = 64 of 256, doubled: the coordinate itself, and half of it.
  offsets_.fill({0, 0, 64, 128});
  struct Case {
    u32 matrix;
    Texel expected;  // at pixel 6,3, whose texel is 13,7
  };
  for (const Case& c : {Case{GX_ITM_S1, {13, 7}}, Case{GX_ITM_T1, {6, 3}}}) {
    Start();
    gx::TevStage& stage = g_gxState.tevStages[0];
    // These matrices multiply the coordinate by the offset and need only the exponent of slot 1.
    // Pixel 6,3 stands at 13.5,7.5: times 128 / 256 * 2 it stays there, times 64 / 256 * 2 it
    // becomes 6.75,3.75.
    stage.indTexMtxId = c.matrix;
    stage.indTexWrapS = stage.indTexWrapT = GX_ITW_0;
    g_gxState.indTexMtxs[1].scaleExp = 1;
    EXPECT_EQ(TexelAt(Show(), 6, 3), c.expected) << c.matrix;
  }
}

TEST_F(Indirect, StagesAddUp) {
  offsets_.fill({0, 0, 3, 2});
  Start();
  // Stage 0 samples nothing and leaves 2,3 texels behind; stage 1 adds its own coordinate.
  g_gxState.numTevStages = 2;
  // Copied before stage 0 is cleared, since stage 1 takes over showing map 0.
  g_gxState.tevStages[1] = g_gxState.tevStages[0];
  g_gxState.tevStages[0] = {};
  g_gxState.tevStages[0].indTexMtxId = GX_ITM_0;
  g_gxState.tevStages[0].indTexWrapS = g_gxState.tevStages[0].indTexWrapT = GX_ITW_0;
  g_gxState.tevStages[1].indTexAddPrev = true;
  // 0.5 with an exponent of 1 passes the offset on unchanged, and 13,7 plus 2,3 is 15,10.
  g_gxState.indTexMtxs[0].mtx = {{{0.5f, 0, 0}, {0, 0.5f, 0}}};
  g_gxState.indTexMtxs[0].scaleExp = 1;
  EXPECT_EQ(TexelAt(Show(), 6, 3), (Texel{15, 10}));
}

TEST_F(Indirect, LeftOverBitsBecomeAlpha) {
  offsets_.fill({0, 0x11, 0x5A, 0xFF});
  struct Case {
    u32 select, format, channel;
    u32 expected;
  };
  // The 8-bit format gives its upper five bits. Shorter ones give the bits the offset drops, moved
  // to the top: 0x5A in the 5-bit format drops binary 010, which becomes 0x40. GX_ALPHA_BUMPN
  // stretches 0xF8 to 0xFF.
  constexpr Case kCases[] = {
      {GX_ITBA_S, GX_ITF_8, GX_ALPHA_BUMP, 0xF8}, {GX_ITBA_S, GX_ITF_8, GX_ALPHA_BUMPN, 0xFF},
      {GX_ITBA_T, GX_ITF_5, GX_ALPHA_BUMP, 0x40}, {GX_ITBA_U, GX_ITF_4, GX_ALPHA_BUMP, 0x10},
      {GX_ITBA_OFF, GX_ITF_8, GX_ALPHA_BUMP, 0},
  };
  for (const Case& c : kCases) {
    Start();
    gx::TevStage& stage = g_gxState.tevStages[0];
    stage.colorD = GX_CC_RASA;
    stage.channelId = c.channel;
    stage.indTexAlphaSel = c.select;
    stage.indTexFormat = c.format;
    EXPECT_EQ(Show().Middle().r, c.expected) << c.select << " " << c.format << " " << c.channel;
  }
}

}  // namespace
}  // namespace ochre::test
