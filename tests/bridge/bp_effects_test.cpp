// Textures, palettes and copies between guest memory and the renderer.
#include <bit>
#include <stdexcept>

#include "bridge/bp_effects.h"
#include "bridge/bp_registers.h"
#include "bridge/frame_buffer_copies.h"
#include "bridge/guest_write_generations.h"
#include "bridge/gx_gpu_thread.h"
#include "bridge/gx_stream.h"
#include "bridge/tlut_memory.h"
#include "bridge_fixture.h"
#include "ochre/core/gpu_mutex.h"
#include "ochre/sampling/copy_texture_cache.h"

using namespace KelvaneRawBp;
using namespace small_console;
using test::Color;
using test::CommandBytes;

namespace {

// One set of register values and the copy they stand for: format, bytes, size in pixels, and
// whether the picture is halved.
struct CopyCase {
  const char* what;
  u32 pixelFormat, control, source, width, height, strideWord;
  Registers::ColorCopy copy;  // bytes 0: refused
};

constexpr u32 kAuto = 0x10000, kGray = 0x18000, kHalf = 0x200;
// The register keeps the format's lower three bits from bit 4 on and the fourth in bit 3: format
// 11 becomes 0x38.
constexpr u32 Format(u32 format) { return (format & 7) << 4 | (format & 8); }

// Bytes count whole blocks of 32: 16 x 9 in 4 bits takes 2 x 2 blocks of 8 x 8, so 128. The stride
// is a row of blocks in units of 32 bytes, which makes 16 / 4 = 4 for RGB565, and 5 is refused;
// RGBA8 needs two units per block. For alpha, a copy from 631 ends at 647 and passes, one from 632
// ends at 648 and fails. The height ends at 528: 2 + 527 is one line too many.
constexpr CopyCase kCopies[] = {
    {"RGB565, everything",
     0,
     kAuto | Format(4),
     0,
     640,
     528,
     160,
     {GX_TF_RGB565, 675840, 640, 528, false}},
    {"RGBA8", 0, kAuto | Format(6), 0, 64, 8, 32, {GX_TF_RGBA8, 2048, 64, 8, false}},
    {"4 bits of red", 0, kAuto | Format(0), 0, 16, 9, 2, {GX_CTF_R4, 128, 16, 9, false}},
    {"red", 0, kAuto | Format(8), 0, 16, 4, 2, {GX_CTF_R8, 64, 16, 4, false}},
    {"green and blue", 0, kAuto | Format(12), 0, 16, 4, 4, {GX_CTF_GB8, 128, 16, 4, false}},
    {"grey", 0, kGray | Format(1), 0, 16, 4, 2, {GX_TF_I8, 64, 16, 4, false}},
    {"depth", 3, kAuto | Format(11), 0, 16, 4, 4, {GX_TF_Z16, 128, 16, 4, false}},
    {"halved", 0, kAuto | Format(4) | kHalf, 0, 64, 64, 8, {GX_TF_RGB565, 2048, 32, 32, true}},
    {"alpha across the edge",
     1,
     kAuto | Format(7),
     640 - 9,
     16,
     4,
     2,
     {GX_CTF_A8, 64, 16, 4, false}},
    {"alpha too far", 1, kAuto | Format(7), 640 - 8, 16, 4, 2, {}},
    {"too wide", 0, kAuto | Format(4), 1, 640, 4, 160, {}},
    {"too high", 0, kAuto | Format(4), 2 << 10, 4, 527, 1, {}},
    {"odd and halved", 0, kAuto | Format(4) | kHalf, 0, 63, 64, 8, {}},
    {"wrong stride", 0, kAuto | Format(4), 0, 16, 4, 5, {}},
    {"colour without conversion", 0, Format(4), 0, 16, 4, 4, {}},
    {"no such colour", 0, kAuto | Format(1), 0, 16, 4, 2, {}},
    {"no such grey", 0, kGray | Format(4), 0, 16, 4, 2, {}},
    {"no such depth", 3, kAuto | Format(3), 0, 16, 4, 4, {}},
    {"one channel", 4, kAuto | Format(4), 0, 16, 4, 4, {}},
};

TEST(CopyRegisters, AcceptWhatTheGameUses) {
  for (const CopyCase& row : kCopies) {
    Registers registers;
    registers.Load(kPixelControl, row.pixelFormat);
    registers.Load(kCopyExecute, row.control);
    registers.Load(kCopySource, row.source);
    // Width and height are stored less one, the height from bit 10 on.
    registers.Load(kCopySize, (row.width - 1) | (row.height - 1) << 10);
    registers.Load(kCopyStride, row.strideWord);
    if (row.copy.bytes == 0) {
      EXPECT_THROW(registers.DecodeColorCopy(), std::runtime_error) << row.what;
    } else {
      EXPECT_EQ(registers.DecodeColorCopy(), row.copy) << row.what;
    }
  }
}

TEST(CopyRegisters, MaskCoversOneLoad) {
  Registers registers;
  registers.Load(kCopyExecute, 0xABCDEF);
  registers.Load(kWriteMask, 0x00FF00);
  // Within the mask the new bits count, outside it the old ones stay: AB and EF are kept, 34 is
  // new. The load after it is unmasked again.
  EXPECT_EQ(registers.Load(kCopyExecute, 0x123456), 0xAB34EFu);
  EXPECT_EQ(registers.Load(kCopyExecute, 0x123456), 0x123456u);
}

TEST(TlutMemory, KnowsWhatWasLoaded) {
  KelvaneTlutMemory memory;
  const std::vector<u8> colors(1024, 5);
  memory.Load(512, colors.data(), 1024);
  // A number for the state of a range, which callers compare to see whether its colours changed.
  const u64 generation = memory.Generation(0, 2048);
  memory.Load(512, colors.data(), 1024);
  // An empty load counts as a load, but needs no data and changes nothing.
  memory.Load(0, nullptr, 0);
  EXPECT_EQ(memory.loads, 3u);
  EXPECT_EQ(memory.Generation(0, 2048), generation) << "the same colours";
  EXPECT_EQ(memory.Span(512, 1024)[1023], 5);
  // Byte 511 was never loaded, and a span may not contain such bytes.
  EXPECT_THROW(memory.Span(511, 1024), std::runtime_error);
  // One byte differs, within the range loaded before. The range below 1024 isn't touched, so its
  // generation stays at 1.
  memory.Load(1024, std::vector<u8>(1, 6).data(), 1);
  EXPECT_EQ(memory.Generation(0, 2048), generation + 1);
  EXPECT_EQ(memory.Generation(0, 1024), 1u);
  // The second byte would lie behind the end of the palette memory.
  EXPECT_THROW(memory.Load(KelvaneTlutMemory::kBytes - 1, colors.data(), 2), std::out_of_range);
}

TEST(WriteGenerations, CountPagesOfPhysicalMemory) {
  // Pages are 64 KiB of physical memory: two bytes from 0x8000FFFF touch pages 0 and 1. The
  // 0x90000000, 0xD0000000 and 0x10000000 addresses are the same page, 4096. Lengths are cut at
  // the end of a memory, so 0x817F0000 counts page 383 alone, and the length ~0u must not wrap
  // around. Empty ranges and hardware registers count nothing.
  const struct {
    u32 address, length;
    u32 firstPage, pages;
  } kCases[] = {
      {0x8000FFFF, 1, 0, 1},      {0x8000FFFF, 2, 0, 2},         {0xC0000000, 0x10000, 0, 1},
      {0x90000000, 32, 4096, 1},  {0xD0000000, 32, 4096, 1},     {0x10000000, 32, 4096, 1},
      {0x97FF0000, ~0u, 6143, 1}, {0x817F0000, 0x20000, 383, 1}, {0x80000000, 0, 0, 0},
      {0xCC000000, 32, 0, 0},
  };
  for (const auto& row : kCases) {
    // Generations only grow and are shared by all tests, so the row compares with the values
    // before it.
    std::vector<u32> before(GxGuestWrite::g_generations.begin(), GxGuestWrite::g_generations.end());
    GxNotifyDisplayListMemoryWrite(row.address, row.length);
    for (u32 page = 0; page < before.size(); ++page) {
      // Unsigned: for pages before the first, the difference wraps to a huge number and the test
      // is false.
      const bool written = page - row.firstPage < row.pages;
      ASSERT_EQ(GxGuestWrite::g_generations[page], before[page] + written)
          << std::hex << row.address << " page " << page;
    }
  }
  // An empty range, and one that runs past the last page, have no sum.
  EXPECT_EQ(GxGuestWrite::SumGenerations(0, 0), GxGuestWrite::kUnknown);
  EXPECT_EQ(GxGuestWrite::SumGenerations(0x17FFFFFF, 2), GxGuestWrite::kUnknown);
}

class BpEffects : public BridgeFixture {
 protected:
  static constexpr u32 kTexture = 0x80200000;
  static constexpr u32 kPalette = 0x90300000;

  // Texture map 0 shows this.
  static CommandBytes& Texture(CommandBytes& commands, u32 width, u32 height, u32 format) {
    return commands.Bp(kTextureImage0, (width - 1) | (height - 1) << 10 | format << 20)
        .Bp(kTextureImage3, (kTexture & 0x1FFFFFFF) >> 5);
  }
};

TEST_F(BpEffects, DrawsIndexedTexturesWithTheLoadedPalette) {
  // All texels use colour 3 of the palette.
  for (u32 i = 0; i < 32; ++i) Memory::Write8(kTexture + i, 3);  // one block of 8 x 4
  constexpr u32 kOffset = 0x200;                                 // in units of 512 bytes
  CommandBytes commands;
  TexturedState(commands);
  commands.Bp(kTlutSource, (kPalette & 0x1FFFFFFF) >> 5)
      .Bp(kTextureTlut, kOffset | GX_TL_RGB565 << 10);
  Texture(commands, 8, 4, GX_TF_C8);
  Store(commands);
  const struct {
    u16 color;
    Color shown;
  } kPalettes[] = {{0xF800, {255, 0, 0, 255}}, {0x001F, {0, 0, 255, 255}}};
  for (const auto& row : kPalettes) {
    // Colours have two bytes, so number 3 is at offset 6.
    Memory::Write16(kPalette + 6, row.color);
    CommandBytes draw;
    // The count is in units of 16 colours. The second round loads other colours to the same place
    // without setting the texture again, and they have to show all the same.
    draw.Bp(kTlutLoad, kOffset | 16 << 10);  // 256 colours
    Store(TexturedRectangle(draw, 0, 0, 8, 4, 50));
    EXPECT_EQ(Picture().At(100, 100), row.shown);
  }
}

// Normal, binormal and tangent have an index each. The texture shows where the binormal points.
TEST_F(BpEffects, VerticesFindEachOfTheirThreeNormals) {
  // Three vectors, 12 bytes apart, of which the test writes the first component.
  constexpr u32 kNormals = 0x80300000;
  constexpr f32 kAcross[] = {0.1f, 0.9f, 0.2f};
  for (u32 i = 0; i < 3; ++i) Memory::Write32(kNormals + 12 * i, std::bit_cast<u32>(kAcross[i]));
  // The first 16 texels are the left block of 4 x 4, in red; the other 16 are the right block, in
  // blue. Across 8 texels, 0.9 falls into the right one and 0.1 and 0.2 into the left, so blue
  // appears only with the second vector.
  for (u32 i = 0; i < 32; ++i) Memory::Write16(kTexture + 2 * i, i < 16 ? 0xF800 : 0x001F);
  CommandBytes commands;
  TexturedState(commands);
  Texture(commands, 8, 4, GX_TF_RGB565);
  // The texture's width and height less one, by which the coordinates are scaled.
  commands.Bp(0x30, 7).Bp(0x31, 3);
  constexpr u32 kBinormal = 3 << 7 | 4;
  // Where the normals begin and how far apart they are.
  commands.Xf(0x1040, {kBinormal}).Cp(0xA1, kNormals & 0x1FFFFFFF).Cp(0xB1, 12);
  commands.Cp(0x50, GX_DIRECT << 9 | GX_INDEX8 << 11 | GX_DIRECT << 13).Cp(0x60, 0);
  // The top bit gives each vertex three index bytes for its normals. Without it there would be
  // one, and the next two would be taken for part of the colour.
  commands.Cp(0x70, 1 | GX_F32 << 1 | 1 << 9 | GX_F32 << 10 | 1 << 13 | GX_RGBA8 << 14 | 1u << 31);
  commands.Draw(GX_QUADS, GX_VTXFMT0, 4);
  for (const auto& [x, y] :
       std::initializer_list<std::pair<f32, f32>>{{0, 0}, {100, 0}, {100, 100}, {0, 100}}) {
    commands.F32(x).F32(y).F32(0.5).U8(0).U8(1).U8(2).U32(~0u);
  }
  Store(commands);
  EXPECT_EQ(Picture().At(50, 50), (Color{0, 0, 255, 255}));
}

// What the game's copy wrote stays a picture of the renderer until other bytes arrive there.
TEST_F(BpEffects, SamplesCopiesUntilTheirMemoryChanges) {
  CommandBytes commands;
  // Red all over, so that the copied area is red.
  commands.FlatState().FlatRectangle(0, 0, 640, 528, 0.5, 0xFF0000FF);
  commands.Bp(kCopySource, 0)
      .Bp(kCopySize, 127 | 127 << 10)
      .Bp(kCopyDestination, (kTexture & 0x1FFFFFFF) >> 5);
  // Loading this register starts the copy, so source, size, destination and stride have to be set
  // before.
  commands.Bp(kCopyStride, 128 / 4).Bp(kCopyExecute, kAuto | Format(4));
  TexturedState(commands);
  Texture(commands, 128, 128, GX_TF_RGB565);
  Store(TexturedRectangle(commands, 200, 200, 128, 128));
  EXPECT_EQ(Picture().At(250, 250), (Color{255, 0, 0, 255}));

  const auto drawAgain = [&] {
    CommandBytes again;
    // Covers the earlier rectangle with black first, so that it can't pass for the new one.
    TexturedState(again).FlatState().FlatRectangle(0, 0, 640, 528, 0.5, 0x000000FF);
    TexturedState(again);
    Texture(again, 128, 128, GX_TF_RGB565);
    Store(TexturedRectangle(again, 200, 200, 128, 128));
    return Picture().At(250, 250);
  };
  GxNotifyGuestRamDmaWrite(kTexture, 128 * 128 * 2);  // the same bytes, as a cache flush has it
  EXPECT_EQ(drawAgain(), (Color{255, 0, 0, 255}));
  // Green in RGB565, for the whole texture, so that any point of the rectangle tells which picture
  // was used.
  for (u32 i = 0; i < 128 * 128; ++i) Memory::Write16(kTexture + i * 2, 0x07E0);
  GxNotifyGuestRamDmaWrite(kTexture, 128 * 128 * 2);
  EXPECT_EQ(drawAgain(), (Color{0, 255, 0, 255}));
}

// Small copies reach guest memory frames later. That is no write of the game, which would make the
// renderer take the picture from there: at the game's size instead of the player's.
TEST_F(BpEffects, KeepsTheRenderersPictureWhenItsBytesArrive) {
  CommandBytes commands;
  commands.FlatState().FlatRectangle(0, 0, 640, 528, 0.5, 0xFF0000FF);
  commands.Bp(kCopySource, 0)
      .Bp(kCopySize, 15 | 15 << 10)
      .Bp(kCopyDestination, (kTexture & 0x1FFFFFFF) >> 5);
  Store(commands.Bp(kCopyStride, 16 / 4).Bp(kCopyExecute, kAuto | Format(4)));
  // Draws frames until the first red texel shows up in guest memory. The limit keeps a copy that
  // never arrives from hanging the test; the assertion after the loop then fails.
  for (u32 frame = 0; frame < 200 && Memory::Read16(kTexture) != 0xF800; ++frame) {
    Picture();
    CommandBytes next;
    Store(next.FlatState().FlatRectangle(0, 0, 8, 8, 0.5, 0xFF0000FF));
  }
  ASSERT_EQ(Memory::Read16(kTexture), 0xF800);
  const auto isKept = [] {
    // The consumer has to be through with what was stored before the cache is asked, and the cache
    // is read under the renderer's lock.
    small_console::Finish();
    const ochre::RendererLock lock(ochre::renderer_gpu_mutex());
    return ochre::gx::g_copyTextures.byAddress.contains(Memory::GetPointer(kTexture, 1));
  };
  // Announces a write though the bytes are still those of the copy: the renderer's picture stays.
  GxNotifyGuestRamDmaWrite(kTexture, 16 * 16 * 2);
  EXPECT_TRUE(isKept());
  // A single texel in the third block is enough to give the picture up.
  Memory::Write16(kTexture + 64, 0x07E0);
  GxNotifyGuestRamDmaWrite(kTexture, 16 * 16 * 2);
  EXPECT_FALSE(isKept());
}

// An error would end the consumer, and with it the other tests.
TEST_F(BpEffects, RefusesWhatItCannotDoFaithfully) {
  // Held for the whole test, which calls the bridge directly on this thread, so that the
  // exceptions arrive here.
  const GxGpuThread::Sync sync;
  // Set past the stream; loading the address below then reads this format.
  g_kelvaneRawBp.values[kTextureImage0] = 7 << 20;
  EXPECT_THROW(GX_HLE_ApplyRawBp(kTextureImage3, 0x1000), std::runtime_error) << "no such texture";
  g_kelvaneRawBp.values[kCopyScale] = 0x80;
  EXPECT_THROW(GX_HLE_ApplyRawBp(kCopyExecute, 0x4000), std::runtime_error) << "stretched";
  g_kelvaneRawBp.values[kTextureImage0] = GX_TF_RGBA8 << 20;
  // 0x1A00000 is behind the end of the first memory, 0x1800000, and before the second, which
  // begins at 0x10000000.
  EXPECT_THROW(GX_HLE_ApplyRawBp(kTextureImage3, 0x1A00000 >> 5), Memory::AccessViolation)
      << "no memory";
}

TEST_F(BpEffects, RefusesRecordsItDoesNotKnow) {
  if (ochre_async_decoder_enabled()) GTEST_SKIP() << "the error would come with a later command";
  // One id that nothing is registered for, and a known one whose payload is a byte short. The size
  // is checked before the payload is used.
  const struct {
    u32 id, size;
    const char* error;
  } kCases[] = {{7, 2, "Unknown Kelvane GX stream callback id 7"},
                {KelvaneGxStream::TexBind::kId, sizeof(KelvaneGxStream::TexBind) - 1,
                 "Kelvane GX stream callback payload size mismatch"}};
  const u8 payload[64] = {};
  for (const auto& row : kCases) {
    try {
      ochre_stream_host_callback(row.id, payload, row.size);
      // Reached when nothing was thrown, which the catch below wouldn't notice.
      ADD_FAILURE() << row.error;
    } catch (const std::runtime_error& error) {
      EXPECT_STREQ(error.what(), row.error);
    }
  }
}

TEST_F(BpEffects, TellsTheGameItsToken) {
  Store(CommandBytes().Bp(kToken, 0x1234));
  // The token is written when the consumer reaches it, so the register may be read only after
  // this.
  Finish();
  EXPECT_EQ(Memory::Read16(0xCC00100E), 0x1234);
}

TEST_F(BpEffects, CountsTheLinesThatTheVideoHardwareShows) {
  // An interlaced picture has two fields of 240 lines, so a copy of 480 fills 480, while one of
  // 240 gives 240. A copy of 448 is too short for 480 lines and gives 0; one of 528 is cut to the
  // 240 shown.
  const struct {
    u16 activeLines;
    bool interlaced;
    u32 copyHeight, lines;
  } kCases[] = {
      {240, true, 480, 480}, {240, true, 240, 240}, {480, false, 448, 0}, {240, false, 528, 240}};
  for (const auto& row : kCases) {
    // The register holds the line count from bit 4 on.
    Memory::Write16(0xCC002000, static_cast<u16>(row.activeLines << 4));
    // Bit 2 turns interlacing off.
    Memory::Write16(0xCC002002, row.interlaced ? 1 : 5);
    EXPECT_EQ(KelvaneViVisibleLines(row.copyHeight), row.lines) << row.activeLines;
  }
}

}  // namespace
