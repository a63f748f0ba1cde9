// What the engine's functions draw.
#include "bridge/hle_gx_state.h"
#include "drifmoor/engine/entries.h"
#include "drifmoor/gx/entries.h"
#include "gx/gx_tev.h"
#include "gx/gx_transform.h"
#include "tests/bridge/bridge_fixture.h"
#include "tests/drifmoor/guest/program.h"

namespace {

// Draws with the engine's functions and checks either the picture or the graphics state they
// leave. The fixture sets up a plain view in which a vertex's colour reaches the screen unchanged
// and its alpha appears as brightness. The tests put points, colours and light data at the
// addresses below, call a function and read pixels of the 640 by 528 picture. The shapes' test
// draws nothing and compares vertex descriptions instead.
constexpr u32 kBasePoint = 0x80600000, kSize = 0x80600010, kCoordinates = 0x80600020,
              kColors = 0x80600200, kLightTexture = 0x80600300, kSmallData = 0x80680000;
constexpr test::Color kGreen{0, 255, 0, 255};

void StoreFloats(u32 address, std::initializer_list<f32> values) {
  for (const f32 value : values) {
    Memory::WriteFloat32(address, value);
    address += 4;
  }
}

class DrifmoorEngine : public BridgeFixture {
 protected:
  // The picture goes from -1 to 1, and shows the vertices' colours.
  void SetUp() override {
    BridgeFixture::SetUp();
    func_8016b850(0, 0);
    // The same matrix serves as projection and as position matrix, so x and y reach the screen
    // unscaled.
    constexpr f32 kIdentity[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1, 0}, {0, 0, 0, 1}};
    GXSetProjection(kIdentity, GX_ORTHOGRAPHIC);
    GXLoadPosMtxImm(kIdentity, GX_PNMTX0);
    GXSetViewport(0, 0, 640, 528, 0, 1);
    GXSetScissor(0, 0, 640, 528);
    // Without culling the order of the corners doesn't matter.
    func_8016f3b8(GX_CULL_NONE);
    GXSetNumTexGens(0);
    GXSetNumChans(1);
    GXSetChanCtrl(GX_COLOR0A0, false, GX_SRC_REG, GX_SRC_VTX, 0, GX_DF_NONE, GX_AF_NONE);
    GXSetTevOrder(0, GX_TEXCOORD_NULL, GX_TEXMAP_NULL, GX_COLOR0A0);
    GXSetTevOp(0, GX_PASSCLR);
    // Alpha shows as brightness.
    GXSetBlendMode(GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_ZERO, GX_LO_COPY);
    registers_.gpr[2] = kSmallData;
  }
  CpuContext registers_{};
  const CpuContextScope scope_{&registers_};
};

TEST_F(DrifmoorEngine, LayoutsAreRectangles) {
  // The rectangle runs from -0.5 to 0.5 both ways, which is pixels 160 to 480 across. The middle
  // lies in it, and the point (40, 40) outside.
  StoreFloats(kBasePoint, {-0.5f, 0.5f});
  StoreFloats(kSize, {1, 1});
  // The first function ignores the last argument: its rows pass 0 and are still fully green. The
  // second multiplies it with the colour's alpha: 128 * 128 / 255 is about 64. Nine textures are
  // too many, and nothing is drawn.
  const struct {
    const char* what;
    TranslatedFunction draw;
    u32 textures, rgba, alpha;
    u32 describedColor, describedTexture;
    int green;  // in the middle
  } cases[] = {
      // First, since an empty frame keeps the last picture.
      {"too many textures", nw4r__lyt__detail__DrawQuad_800847c0, 9, 0x00FF00FF, 0, GX_DIRECT,
       GX_NONE, 0},
      {"plain", nw4r__lyt__detail__DrawQuad_800847c0, 0, 0x00FF00FF, 0, GX_DIRECT, GX_NONE, 255},
      {"half seen", nw4r__lyt__detail__DrawQuad_80084d20, 0, 0x00FF00FF, 128, GX_DIRECT, GX_NONE,
       128},
      {"alpha of both", nw4r__lyt__detail__DrawQuad_80084d20, 0, 0x00FF0080, 128, GX_DIRECT,
       GX_NONE, 64},
      {"textured", nw4r__lyt__detail__DrawQuad_800847c0, 1, 0x00FF00FF, 0, GX_DIRECT, GX_DIRECT,
       255},
  };
  for (const auto& row : cases) {
    func_8016dc34();
    func_8016d3a4(GX_VA_POS, GX_DIRECT);
    func_8016d3a4(GX_VA_CLR0, row.describedColor);
    func_8016d3a4(GX_VA_TEX0, row.describedTexture);
    func_8016dc68(GX_VTXFMT0, GX_VA_POS, GX_POS_XY, GX_F32, 0);
    func_8016dc68(GX_VTXFMT0, GX_VA_CLR0, GX_CLR_RGBA, GX_RGBA8, 0);
    func_8016dc68(GX_VTXFMT0, GX_VA_TEX0, GX_TEX_ST, GX_F32, 0);
    // The four corners get the same colour, so the middle shows it without any blend between
    // corners.
    for (u32 i = 0; i < 4; ++i) Memory::Write32(kColors + i * 4, row.rgba);
    Call(row.draw, {kBasePoint, kSize, row.textures, kCoordinates, kColors, row.alpha});
    const test::Picture picture = Picture();
    EXPECT_NEAR(picture.At(320, 264).g, row.green, 1) << row.what;
    EXPECT_NE(picture.At(40, 40), kGreen) << row.what;
  }
}

TEST_F(DrifmoorEngine, ShapesDescribeTheirVertices) {
  // An array address of 0 means that it isn't compared.
  const struct {
    u32 shape;
    u32 position, normal, texture;  // GXAttrType
    VtxAttrFmt format;              // of positions
    u32 positions, textures;        // arrays
  } cases[] = {
      {0, GX_INDEX8, GX_INDEX8, GX_NONE, {GX_POS_XYZ, GX_S16, 14}, 0x802574A0, 0},
      {1, GX_DIRECT, GX_NONE, GX_NONE, {GX_POS_XYZ, GX_F32, 0}, 0, 0},
      {6, GX_DIRECT, GX_DIRECT, GX_NONE, {GX_POS_XYZ, GX_F32, 0}, 0, 0},
      {7, GX_INDEX8, GX_INDEX8, GX_DIRECT, {GX_POS_XY, GX_S16, 14}, 0x80257520, 0},
      {11, GX_INDEX8, GX_NONE, GX_INDEX8, {GX_POS_XY, GX_U8, 0}, 0x80388BE0, 0x80388BE0},
      {14, GX_NONE, GX_NONE, GX_NONE, {GX_POS_XY, GX_U8, 0}, 0, 0},
  };
  // The state is not cleared between the rows, so GX_NONE also proves that a shape takes back what
  // the one before it described, such as the normals of shape 0 before shape 1.
  for (const auto& row : cases) {
    func_8021B344(row.shape);
    const HleGxState& gx = g_hleGxState;
    EXPECT_EQ(gx.vtxDesc[GX_VA_POS], row.position) << row.shape;
    EXPECT_EQ(gx.vtxDesc[GX_VA_NRM], row.normal) << row.shape;
    EXPECT_EQ(gx.vtxDesc[GX_VA_TEX0], row.texture) << row.shape;
    EXPECT_EQ(gx.vtxAttrFmt[0][GX_VA_POS], row.format) << row.shape;
    if (row.positions != 0) {
      EXPECT_EQ(gx.arrays[GX_VA_POS].base, row.positions) << row.shape;
    }
    if (row.textures != 0) {
      EXPECT_EQ(gx.arrays[GX_VA_TEX0].base, row.textures) << row.shape;
    }
  }
}

TEST_F(DrifmoorEngine, LightsEndWithTheWholePicture) {
  func_8021B688(7);
  func_8016d3a4(GX_VA_NRM, GX_NONE);
  // Positions have 14 bits behind the point, so 1 << 14 is 1.0 and the four corners span the whole
  // picture.
  constexpr s16 kOne = 1 << 14;
  constexpr s16 kCorners[4][2] = {{-kOne, kOne}, {kOne, kOne}, {kOne, -kOne}, {-kOne, -kOne}};
  for (u32 i = 0; i < 4; ++i) {
    Memory::Write16(0x80257520 + i * 4, static_cast<u16>(kCorners[i][0]));
    Memory::Write16(0x80257522 + i * 4, static_cast<u16>(kCorners[i][1]));
  }
  // The stage shows colour register 0 alone, so the colour in the picture tells which of the two
  // rounds has drawn.
  GXSetTevColorIn(0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_C0);
  GXSetTevAlphaIn(0, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_A0);
  constexpr GXColor kFirst{0, 255, 0, 255}, kSecond{255, 0, 0, 255};
  Memory::Write8(kLightTexture + 0x75, 3);
  // With three lights to a pass, seven leave one over for the last pass, which draws in green. Six
  // leave none: had the second round drawn, the middle would be red and its green 0.
  for (const u16 lights : {7, 6}) {
    GXSetTevColor(GX_TEVREG0, lights == 7 ? kFirst : kSecond);
    Memory::Write16(kLightTexture + 0x78, lights);
    // The call leaves 2 here, so it has to be set back before the second round.
    Memory::Write8(kLightTexture + 0x74, 0);
    Call(func_8022E2BC, {kLightTexture});
    EXPECT_EQ(Memory::Read8(kLightTexture + 0x74), 2);
    // Six lights fill two passes: nothing is left to draw, and the first picture stays.
    EXPECT_EQ(Picture().At(320, 264).g, 255) << lights;
  }
}

}  // namespace
