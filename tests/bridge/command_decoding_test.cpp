// The game's stores become register values, draws and pictures in the window.
#include <stdexcept>

#include "bridge/cp_registers.h"
#include "bridge/fifo_storage.h"
#include "bridge/gx_fifo.h"
#include "bridge/gx_gpu_thread.h"
#include "bridge/hle_gx_state.h"
#include "bridge_fixture.h"
#include "graphics_hooks.h"

using namespace small_console;
using test::Color;
using test::CommandBytes;

namespace {

// Feeds command bytes to the FIFO decoder in pieces, whole, held back or broken off, and compares
// the register values in g_hleGxState or the finished picture with what was stored. CommandBytes
// builds the stream and Store passes it on; Finish has to come before a look at the registers when
// a consumer thread may still be decoding. The global state is shared by the tests, so
// BridgeFixture resets the console before each of them. The last test needs no console: it checks
// the buffer arithmetic of GxFifoStorage alone.
class CommandDecoding : public BridgeFixture {};

TEST_F(CommandDecoding, FindsPacketsHoweverTheyAreCut) {
  constexpr u32 kWidths[][3] = {{1, 1, 1}, {2, 2, 2}, {4, 4, 4}, {1, 4, 2}};
  // Each round draws another colour, so a picture left over from the round before cannot pass:
  // 0x204060FF is followed by 0x406080FF, and the lowest byte stays 0xFF.
  u32 color = 0x204060FF;
  for (const auto& widths : kWidths) {
    CommandBytes commands;
    commands.U8(0x48).U8(0x00).U8(0x62).FlatState();  // commands without a payload, and no command
    // No vertices follow a draw of zero, so the next byte has to be read as a new command.
    commands.Draw(GX_QUADS, GX_VTXFMT0, 0);
    commands.FlatRectangle(0, 0, 640, 528, 0.5, color);
    const std::span<const u8> bytes = commands;
    for (u32 i = 0, turn = 0; i < bytes.size(); ++turn) {
      // The last piece is cut to what is left, so no write reads behind the bytes. With {1, 4, 2}
      // the pieces begin at 0, 1, 5 and 7.
      const u32 width = std::min<u32>(widths[turn % 3], static_cast<u32>(bytes.size()) - i);
      GX_HLE_FIFO_WriteBurst(&bytes[i], width);
      i += width;
      ASSERT_LT(g_hleGxState.fifoPendingBytes, 68u);
    }
    EXPECT_TRUE(GX_HLE_KelvaneFifoAtBoundary());
    const Color expected{u8(color >> 24), u8(color >> 16), u8(color >> 8), 255};
    EXPECT_EQ(Picture().At(320, 264), expected) << widths[0] << widths[1] << widths[2];
    color += 0x20202000;
  }
}

TEST_F(CommandDecoding, ReadsVertexRegisters) {
  CommandBytes commands;
  // The descriptor is split over two registers. In 0x50 the position takes bits 9 and 10 and gives
  // vtxDesc[9] = 3; in 0x60 each texture coordinate has two bits, so 3 << 14 arrives at index 13 +
  // 7 = 20.
  commands.Cp(0x50, 1 | 1 << 8 | 3 << 9 | 2 << 11 | 1 << 13).Cp(0x60, 3 << 14);
  // The last digit of 0x73, 0x83 and 0x93 selects format 3. Bit 31 turns the normal's count into
  // GX_NRM_NBT3, and its fraction of 6 follows from GX_S8, as the register has no field for it.
  commands.Cp(0x73, 1 | GX_S16 << 1 | 9 << 4 | GX_S8 << 10 | 1u << 31 | GX_RGBA6 << 14);
  // GX_VA_TEX4 is split: count and type come from 0x83, the fraction of 21 from the low five bits
  // of 0x93.
  commands.Cp(0x83, 1 << 27 | GX_U8 << 28).Cp(0x93, 21 | 1 << 5 | GX_F32 << 6 | 3 << 9);
  commands.Cp(0xA0, 0x00123400).Cp(0xB0, 12).Cp(0xAC, 0x10000040);
  Store(commands);
  Finish();
  const HleGxState& gx = g_hleGxState;
  const u32 descriptor[] = {1, 0, 0, 0, 0, 0, 0, 0, 1, 3, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 3};
  for (u32 i = 0; i < std::size(descriptor); ++i) EXPECT_EQ(gx.vtxDesc[i], descriptor[i]) << i;

  const auto& formats = gx.vtxAttrFmt[3];
  const struct {
    GXAttr attribute;
    u32 cnt, type, frac;
  } kFormats[] = {{GX_VA_POS, 1, GX_S16, 9},
                  {GX_VA_NRM, GX_NRM_NBT3, GX_S8, 6},
                  {GX_VA_CLR0, 0, GX_RGBA6, 0},
                  {GX_VA_TEX4, 1, GX_U8, 21},
                  {GX_VA_TEX5, 1, GX_F32, 3}};
  for (const auto& row : kFormats) {
    const VtxAttrFmt& format = formats[row.attribute];
    EXPECT_EQ(format.cnt, row.cnt) << row.attribute;
    EXPECT_EQ(format.type, row.type) << row.attribute;
    EXPECT_EQ(format.frac, row.frac) << row.attribute;
  }
  EXPECT_EQ(gx.vtxAttrFmt[2][GX_VA_TEX4].type, GX_F32) << "another format";
  EXPECT_EQ(gx.arrays[GX_VA_POS], (HleGxState::Array{0x00123400, 12}));
  EXPECT_EQ(gx.arrays[GX_POS_MTX_ARRAY].base, 0x10000040u);

  const u32 generation = gx.vtxStateGeneration;
  Store(commands);
  Finish();
  EXPECT_EQ(gx.vtxStateGeneration, generation) << "nothing new";
}

TEST_F(CommandDecoding, HoldsCommandsBackAtABreakpoint) {
  if (GxGpuThread::Enabled()) GTEST_SKIP() << "bursts are kept back by the consumer's queue";
  constexpr u16 kReadAndStop = kCpReadEnable | kCpBreakpointEnable;
  Memory::Write16(0xCC000002, kReadAndStop);  // both pointers are 0
  ASSERT_TRUE(KelvaneGpuCpReadBlocked());
  // One more than the present stride is sure to be a change, whatever value was there.
  const u32 before = g_hleGxState.arrays[GX_VA_POS].stride;
  CommandBytes commands;
  Store(commands.Cp(0xB0, before + 1));
  EXPECT_EQ(g_hleGxState.arrays[GX_VA_POS].stride, before);
  Memory::Write16(0xCC000002, 0);  // the breakpoint is off, and nobody says "go on"
  // This store has to bring out the held command as well as its own.
  Store(CommandBytes().Cp(0xB1, 7));
  EXPECT_EQ(g_hleGxState.arrays[GX_VA_POS].stride, before + 1);
  EXPECT_EQ(g_hleGxState.arrays[GX_VA_NRM].stride, 7u);
}

TEST_F(CommandDecoding, StartsAnewAfterAResetInsideOfAPacket) {
  CommandBytes half;
  half.FlatState().Draw(GX_QUADS, GX_VTXFMT0, 4).F32(1);
  Store(half);
  EXPECT_FALSE(GX_HLE_KelvaneFifoAtBoundary());
  // The draw still lacks most of its four vertices; without the reset, the next commands would be
  // taken for their data.
  Memory::Write32(0xCC003018, 1);
  EXPECT_TRUE(GX_HLE_KelvaneFifoAtBoundary());
  CommandBytes whole;
  Store(whole.FlatState().FlatRectangle(0, 0, 640, 528, 0.5, 0x00FF00FF));
  EXPECT_EQ(Picture().At(10, 10), (Color{0, 255, 0, 255}));
}

TEST(FifoStorage, GrowsAndMovesWithinItsBounds) {
  constexpr u64 kMost = GxFifoStorage::kMostBytes;
  // Room is needed behind the pending bytes: 60 + 2 + 2 just fits into 64, while 60 + 2 + 4 = 66
  // does not, so the two bytes move to the front. 56 + 1000 is more than twice 64, so the storage
  // becomes exactly 1056. In the last row doubling would pass kMost, so growth ends there.
  const struct {
    u64 size, offset, pending, needed;  // before
    u64 sizeAfter, offsetAfter;
  } kCases[] = {
      {64, 0, 0, 64, 64, 0},      {64, 60, 2, 2, 64, 60},  // fits behind
      {64, 60, 2, 4, 64, 0},                               // moved to the front
      {64, 0, 60, 32, 128, 0},                             // doubled
      {64, 8, 56, 1000, 1056, 0}, {kMost / 2 + 1, 0, kMost / 2, kMost / 2, kMost, 0},
  };
  for (const auto& row : kCases) {
    std::vector<u8> storage(row.size);
    // The 7 marks the first pending byte and has to be found again at the new offset.
    if (row.pending != 0) storage[row.offset] = 7;
    u64 offset = row.offset;
    GxFifoStorage::EnsureAppendSpace(storage, offset, row.pending, row.needed);
    EXPECT_EQ(storage.size(), row.sizeAfter);
    EXPECT_EQ(offset, row.offsetAfter);
    EXPECT_EQ(storage[offset], row.pending != 0 ? 7 : 0);
  }
  std::vector<u8> storage(64);
  u64 offset = 0;
  EXPECT_THROW(GxFifoStorage::EnsureAppendSpace(storage, offset, 1, kMost), std::length_error);
  // An offset behind the 64 bytes is a mistake of the caller, not a lack of room, hence another
  // exception.
  offset = 65;
  EXPECT_THROW(GxFifoStorage::EnsureAppendSpace(storage, offset, 0, 1), std::logic_error);
}

}  // namespace
