// Register loads and what they make of the graphics state.
#include "gx/gx_enums.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/decoder.h"
#include "tests/ochre/stream/fake_renderer.h"
#include "tests/ochre/support/command_bytes.h"

namespace test {
namespace {

using namespace ochre::gx;
using namespace ochre::gx::fifo;

class RegisterTest : public StreamTest {};

// Whether the bytes mark the state as changed, and whether pipelines are affected.
enum class Mark { None, Dirty, Epoch };

// Clears the dirty flag and remembers the epoch before decoding, then reports the stronger mark
// first: a new epoch hides a dirty flag. The state is kept between calls, so the same bytes may
// give another answer the second time.
Mark MarkOf(const CommandBytes& bytes) {
  g_gxState.stateDirty = false;
  const u32 epoch = g_gxState.stateEpoch;
  EXPECT_EQ(Decode(bytes), bytes.size());
  if (g_gxState.stateEpoch != epoch) return Mark::Epoch;
  return g_gxState.stateDirty ? Mark::Dirty : Mark::None;
}

TEST_F(RegisterTest, MarksExactlyWhatChanged) {
  struct Case {
    const char* name;
    CommandBytes bytes;
    Mark first, repeated;
  };
  // Each case is decoded twice in a row. Plain registers mark only when their value changes,
  // though a first write of 0 counts as a change. Matrices and invalidations mark every time, even
  // with equal data, while the copy filter and the channel count never mark here.
  const Case cases[] = {
      {"general mode 0", CommandBytes().Bp(0x00, 0), Mark::Epoch, Mark::None},
      {"blend mode", CommandBytes().Bp(0x41, 0x18), Mark::Epoch, Mark::None},
      {"colour register", CommandBytes().Bp(0xE0, 5), Mark::Dirty, Mark::None},
      {"copy filter", CommandBytes().Bp(0x53, 5), Mark::None, Mark::None},
      {"texture invalidation", CommandBytes().Bp(0x66, 5), Mark::Dirty, Mark::Dirty},
      {"vertex descriptor", CommandBytes().Cp(0x50, 1 << 9), Mark::Epoch, Mark::None},
      {"array stride", CommandBytes().Cp(0xB0, 12), Mark::Epoch, Mark::None},
      {"unknown CP register", CommandBytes().Cp(0x20, 12), Mark::None, Mark::None},
      {"channel count", CommandBytes().Xf(0x1009, {1}), Mark::None, Mark::None},
      {"texture generators", CommandBytes().Xf(0x103F, {1}), Mark::Epoch, Mark::None},
      {"matrix", CommandBytes().XfFloats(0, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0}), Mark::Dirty,
       Mark::Dirty},
      {"array invalidation", CommandBytes().U8(0x48), Mark::Dirty, Mark::Dirty},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(MarkOf(c.bytes), c.first) << c.name;
    EXPECT_EQ(MarkOf(c.bytes), c.repeated) << c.name << " again";
  }
  // One case invalidates textures and it was decoded twice; repeating it must not be skipped.
  EXPECT_EQ(g_renderer.textureInvalidations, 2);
}

// A write may be skipped as a repetition only while the state still holds what it wrote. Here
// something else changes that state in between, and the same bytes have to take effect again.
TEST_F(RegisterTest, KnowsWhenARepeatedRegisterIsNoRepetition) {
  const CommandBytes descriptor = CommandBytes().Cp(0x50, 1 << 9);
  const CommandBytes generators = CommandBytes().Xf(0x103F, {1});
  const CommandBytes indices = CommandBytes().Xf(0x1018, {3});
  for (const CommandBytes& bytes : {descriptor, generators, indices})
    EXPECT_NE(MarkOf(bytes), Mark::None);

  reset_cp_register_cache();
  EXPECT_EQ(MarkOf(descriptor), Mark::Epoch);
  // General mode 0 also holds the number of texture generators and sets it to 2, so writing 1 to
  // 0x103F is a change although that register was 1 before.
  MarkOf(CommandBytes().Bp(0x00, 2));  // the other register of the same count
  EXPECT_EQ(MarkOf(generators), Mark::Epoch);
  EXPECT_EQ(g_gxState.numTexGens, 1);
  // The current matrix can be set from both sides as well. The index counts rows, three to a
  // matrix: 6 selects matrix 2, and 3 brings back matrix 1.
  MarkOf(CommandBytes().Cp(0x30, 6));
  EXPECT_EQ(MarkOf(indices), Mark::Epoch);
  EXPECT_EQ(g_gxState.currentPnMtx, 1);
}

TEST_F(RegisterTest, MasksOneBpWrite) {
  // The mask lets through only the bits in 0xF0F and the others keep their old 0, which gives
  // 0x000F0F. The top byte holds the register's number. The mask is used up by this write, so the
  // next one changes all 24 bits.
  Decode(CommandBytes().Bp(0x41, 0).Bp(0xFE, 0xF0F).Bp(0x41, 0xFFFFFF));
  EXPECT_EQ(g_gxState.bpRegs[0x41], 0x41000F0F);
  Decode(CommandBytes().Bp(0x41, 0xFFFFFF));
  EXPECT_EQ(g_gxState.bpRegs[0x41], 0x41FFFFFF);
}

TEST_F(RegisterTest, DecodesPixelSideFields) {
  // Neighbouring fields get different values where possible, so that a wrong shift shows up as the
  // value of another field.
  Decode(
      CommandBytes()
          .Bp(0x00, 5 | 2 << 4 | 3 << 10 | 1 << 14 | 7 << 16)
          .Bp(0xC0, 0x1234 | 3 << 16 | 1 << 18 | 2 << 20)
          .Bp(0xC3, 1 | 2 << 2 | 3 << 4 | 4 << 7 | 5 << 10 | 6 << 13 | 1 << 16 | 1 << 20 | 1 << 22)
          .Bp(0x28, 5 | 2 << 3 | 5 << 7 | 3 << 12 | 1 << 18 | 7 << 19)
          .Bp(0xF7, 1 | 2 << 2 | 9 << 4 | 10 << 9 | 11 << 14 | 12 << 19)
          .Bp(0x43, 4 | 1 << 6)
          .Bp(0x42, 2 << 9 | 1 << 8 | 0x80)
          .Bp(0xE0, 0x7FF | 255 << 12)
          .Bp(0xE1, 1 << 23 | 0x7FF | 255 << 12)
          .Bp(0x08, 0x400 | 1 << 11 | 3 << 22));
  EXPECT_EQ(g_gxState.numTexGens, 5);
  // The register holds the number of stages less one, 3 for four.
  EXPECT_EQ(g_gxState.numTevStages, 4);
  EXPECT_EQ(g_gxState.numIndStages, 7);
  EXPECT_EQ(g_gxState.cullMode, GX_CULL_BACK);

  const TevStage& first = g_gxState.tevStages[0];
  const TevStage& second = g_gxState.tevStages[1];
  EXPECT_EQ(first.colorA << 12 | first.colorB << 8 | first.colorC << 4 | first.colorD, 0x1234u);
  // Bias 3 marks a comparison, and the operation is then built from the other fields: 8 + 2 *
  // scale 2 + subtract bit 1 = 13.
  EXPECT_EQ(first.colorOp.op, 13);  // a comparison: bias and scale mean something else
  EXPECT_EQ(first.colorOp.bias + first.colorOp.scale, 0);
  EXPECT_EQ(second.alphaOp.scale, GX_CS_SCALE_2);
  EXPECT_EQ(second.alphaOp.outReg, GX_TEVREG0);
  EXPECT_EQ(second.alphaA, 6);
  EXPECT_EQ(second.tevSwapTex, 2);
  // Register 0x28 serves two stages. The lower half names map 5 without its enable bit, the upper
  // half names map 3 with it.
  EXPECT_EQ(first.texMapId, kNoTexMap);  // not enabled, whatever the map
  EXPECT_EQ(first.channelId, GX_ALPHA_BUMP);
  EXPECT_EQ(second.texMapId, 3);
  EXPECT_EQ(second.channelId, GX_COLOR_ZERO);
  // Register 0xF7 holds the selections of stages 2 and 3 and also the blue and alpha part of swap
  // table 0.
  EXPECT_EQ(g_gxState.tevStages[3].kaSel, 12);
  EXPECT_EQ(g_gxState.tevSwapTable[0].blue, 1);

  // Value 4 in register 0x43 covers several formats; the 2 in bits 9 and 10 of register 0x42
  // selects this one.
  EXPECT_EQ(g_gxState.pixelFormat, GX_PF_V8);
  EXPECT_EQ(g_gxState.dstAlpha, 0x80);
  // Colour registers are signed with 11 bits, so 0x7FF is -1. With bit 23 set the same bits go to
  // a constant colour, where only the low eight count: 255, or 1.
  EXPECT_FLOAT_EQ(g_gxState.colorRegs[0][0], -1 / 255.0f);
  EXPECT_FLOAT_EQ(g_gxState.colorRegs[0][3], 1);
  EXPECT_FLOAT_EQ(g_gxState.kcolors[0][2], 1);
  // Signed with 11 bits in steps of 1/1024: 0x400 is -1024, or -1. The exponent is stored with 17
  // added, and this register contributes 16 to it.
  EXPECT_FLOAT_EQ(g_gxState.indTexMtxs[0].mtx[0][2], -1);
  EXPECT_EQ(g_gxState.indTexMtxs[0].scaleExp, 16 - 17);
}

TEST_F(RegisterTest, MapsScissorRegisters) {
  struct Case {
    u32 x0, y0, x1, y1;
    ochre::gfx::ClipRect expected;
  };
  // Coordinates are stored with 342 added and the right and bottom edges are inclusive: 981 - 342
  // + 1 = 640. In the second case the right edge lies left of the left one, so the width is
  // clamped to 0 and does not become -10.
  constexpr Case kCases[] = {
      {342, 342, 981, 821, {0, 0, 640, 480}},
      {352, 362, 341, 821, {10, 20, 0, 460}},
  };
  for (const Case& c : kCases) {
    Decode(CommandBytes().Bp(0x20, c.x0 << 12 | c.y0).Bp(0x21, c.x1 << 12 | c.y1));
    EXPECT_EQ(g_gxState.logicalScissor, c.expected);
  }
}

TEST_F(RegisterTest, ReadsTextureRegistersOfBothBlocks) {
  // Stands for a size set through a texture object. Writing the image register has to clear it, or
  // the old width would win over the new register.
  g_gxState.loadedTexObjs[5].width = 99;
  // Maps 0 to 3 and 4 to 7 have separate register blocks: 0x81 belongs to map 1, while 0xA5 and
  // 0xA9 both belong to map 5.
  Decode(CommandBytes().Bp(0x81, 1).Bp(0xA5, 2).Bp(0xA9, 3).Bp(0x9B, 4));
  EXPECT_EQ(g_gxState.loadedTexObjs[1].mode0, 0x81000001);
  EXPECT_EQ(g_gxState.loadedTexObjs[5].mode1, 0xA5000002);
  EXPECT_EQ(g_gxState.loadedTexObjs[5].image0, 0xA9000003);
  EXPECT_EQ(g_gxState.loadedTexObjs[5].width, 0);  // the register decides now
  EXPECT_EQ(g_gxState.loadedTexObjs[5].format, kFormatFromImage0);
}

TEST_F(RegisterTest, LoadsWholeMatricesOnly) {
  struct Case {
    u16 address;
    u32 words;
    const char* complaint;  // null: accepted
  };
  // Position matrices take 12 words, so 0x6C is number 9; normal matrices take 9, so 0x451 is
  // 0x400 + 9 * 9, again number 9. A texture matrix may come with two rows, 8 words, but not from
  // its middle. A light has 16 words, and four from offset 14 would run into the next one. Address
  // 0x700 is passed over without a message.
  constexpr Case kCases[] = {
      {0x06C, 12, nullptr},
      {0x078, 8, nullptr},
      {0x07C, 12, "XF TexMtx sub-copy unsupported: offs=4, len=12"},
      {0x451, 9, nullptr},
      {0x400, 12, "XF: NrmMtx sub-copy unsupported: offs=0, len=12"},
      {0x5E4, 12, nullptr},
      {0x603, 4, nullptr},
      {0x60E, 4, "crosses across light boundaries unsupported: offs=14, len=4"},
      {0x700, 4, nullptr},
  };
  for (const Case& c : kCases) {
    g_renderer.log.clear();
    CommandBytes bytes;
    // The header holds the word count less one above the address.
    bytes.U8(kOpLoadXf).U32((c.words - 1) << 16 | c.address);
    // The values start at 1, so a 0 in the state means that the word was not written.
    for (u32 i = 0; i < c.words; ++i) bytes.F32(f32(i + 1));
    Decode(bytes);
    EXPECT_EQ(g_renderer.log.size(), c.complaint == nullptr ? 0 : 1) << c.address;
    EXPECT_TRUE(c.complaint == nullptr || g_renderer.Logged(c.complaint)) << c.address;
  }
  EXPECT_EQ(g_gxState.pnMtx[9].pos[2][3], 12);
  EXPECT_EQ(g_gxState.texMtxs[0][1][3], 8);
  EXPECT_EQ(g_gxState.texMtxs[0][2][0], 0);
  EXPECT_EQ(g_gxState.pnMtx[9].nrm[1][0], 4);
  EXPECT_EQ(g_gxState.ptTexMtxs[19][0][0], 1);
  // The load starts at word 3 of the light, its colour, so the attenuation gets the second to
  // fourth values.
  EXPECT_EQ(g_gxState.lights[0].cosAtt, (Vec4{2, 3, 4, 0}));
}

TEST_F(RegisterTest, ReadsIndexedLoadsInsideTheirArrayOnly) {
  std::vector<u32> words(48);
  // Array data is big-endian like the game's memory, hence the swap on a little-endian host.
  for (u32 i = 0; i < words.size(); ++i) words[i] = __builtin_bswap32(std::bit_cast<u32>(f32(i)));
  ArrayState& array = g_gxState.arrays[GX_POS_MTX_ARRAY];
  array = {.data = words.data(), .size = 48 * 4, .stride = 48};
  const auto load = [](u32 index) {
    // Index, then word count less one, then the address: 12 words to address 12, the second
    // position matrix.
    return CommandBytes().U8(0x20).U32(index << 16 | 11 << 12 | 12);
  };
  // Index 3 covers bytes 144 to 191, the last that fit into 192, and its first value is word 36.
  // Index 4 would start behind the end, and a stride of 0 is refused even for index 0. Both
  // refusals leave the matrix alone and log one message each.
  Decode(load(3));
  EXPECT_EQ(g_gxState.pnMtx[1].pos[0][0], 36);
  Decode(load(4));
  array.stride = 0;
  Decode(load(0));
  EXPECT_EQ(g_gxState.pnMtx[1].pos[0][0], 36);
  EXPECT_EQ(g_renderer.log.size(), 2);
}

TEST_F(RegisterTest, BuildsViewportAndProjection) {
  // Half sizes first, then the centre with 342 added: 662 - 342 - 320 = 0 is the left edge and 2 *
  // 320 the width. The height is negative because y points up. Depth is in steps of 1/16777216, so
  // the far plane ends just below 1.
  Decode(CommandBytes().XfFloats(0x101A, {320, -240, 16777215, 662, 582, 16777215}));
  const f32 farthest = 16777215.0f / 16777216.0f;
  EXPECT_EQ(g_gxState.logicalViewport, (ochre::webgpu::Viewport{0, 0, 640, 480, 0, farthest}));
  g_renderer.scissors.clear();
  Decode(CommandBytes().XfFloats(0x101A, {320, -240, 16777215, 662, 582, 16777215}));
  EXPECT_EQ(g_renderer.scissors.size(), 1);  // applied again: the target may have changed

  Decode(CommandBytes().XfFloats(0x1020, {1, 2, 3, 4, 5, 6}).Xf(0x1026, {1}));
  EXPECT_EQ(g_gxState.proj, (Matrix4x4{{{1, 0, 0, 2}, {0, 3, 0, 4}, {0, 0, 5, 6}, {0, 0, 0, 1}}}));
  // Only the type is written. The six values have to be kept from the load before, because the
  // matrix is built again from them: in perspective the 2 and 4 move to the third column.
  Decode(CommandBytes().Xf(0x1026, {0}));
  EXPECT_EQ(g_gxState.proj, (Matrix4x4{{{1, 0, 2, 0}, {0, 3, 4, 0}, {0, 0, 5, 6}, {0, 0, -1, 0}}}));
}

TEST_F(RegisterTest, ReadsLittleEndianLists) {
  // The opcode is one byte and stays in front; only the four bytes of the value are reversed, with
  // the register number 0x41 last.
  const u8 bytes[] = {0x61, 0x34, 0x12, 0x00, 0x41};
  EXPECT_EQ(process(bytes, sizeof(bytes), false), sizeof(bytes));
  EXPECT_EQ(g_gxState.bpRegs[0x41], 0x41001234);
}

TEST_F(RegisterTest, StopsAtWhatItCannotRead) {
  struct Case {
    const char* name;
    CommandBytes bytes;
  };
  const CommandBytes probe = CommandBytes().Bp(0x44, 3);
  // Each list but the last ends inside a command: the header of "XF words" asks for 65536 words
  // and one follows, and the string claims nine bytes and has one. An unknown host operation has
  // an unknown length, so the register write behind it must not be decoded either.
  const Case cases[] = {
      {"CP load", CommandBytes().U8(0x08).U8(0x50).U16(0)},
      {"BP load", CommandBytes().U8(0x61).U16(0)},
      {"XF header", CommandBytes().U8(0x10).U16(0)},
      {"XF words", CommandBytes().U8(0x10).U32(0xFFFF1000).U32(0)},
      {"draw header", CommandBytes().U8(0x90).U8(0)},
      {"texture bind", CommandBytes().U8(0x50).U16(0x30).U32(0)},
      {"string", CommandBytes().U8(0x50).U16(0x20).U16(9).U8('a')},
      {"callback", CommandBytes().U8(0x50).U16(0x40).U32(1).U32(0xFFFFFFFF)},
      {"unknown host operation", CommandBytes().U8(0x50).U16(0x99).Bp(0x44, 1)},
  };
  for (const Case& c : cases) {
    // The whole list counts as read, so that a caller does not try the same bytes again.
    EXPECT_EQ(Decode(c.bytes), c.bytes.size()) << c.name;
    EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), 0) << c.name;
    // A callback with half of its operands must not be left waiting.
    EXPECT_FALSE(dispatch_pending_host_callback()) << c.name;
  }
  Decode(CommandBytes().U8(0x18).U8(0xFF).Bp(0x44, 3));  // unknown opcodes are stepped over
  EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), 3);
}

}  // namespace
}  // namespace test
