// What the game reads back from the graphics library, and what it hears of its mistakes.
#include <gtest/gtest.h>

#include <array>
#include <string>

#include "bridge/gx_fifo.h"
#include "bridge/hle_gx_state.h"
#include "drifmoor/gx/entries.h"
#include "drifmoor/gx/library_state.h"
#include "graphics_hooks.h"
#include "interrupts/register_window.h"
#include "tests/memory/console_memory.h"

namespace {

// Addresses in the game's memory, spaced so that nothing overlaps: a texture object fills 32 bytes
// and ends well before kCopy.
constexpr u32 kObject = 0x80600000;
constexpr u32 kCopy = 0x80600040;
constexpr u32 kResult = 0x80600100;
constexpr u32 kList = 0x80601000;
constexpr u32 kTexels = 0x80610000;
constexpr u32 kGxData = 0x803437C0;

// Starts the graphics library before each test, once the register window and memory are up. Tests
// that zero kGxDataAddress do so near their end, because the earlier steps need the record.
class DrifmoorGraphics : public ConsoleMemory {
 protected:
  void SetUp() override {
    InstallRegisterWindow();
    ConsoleMemory::SetUp();
    EXPECT_EQ(func_8016b850(0, 0), 0x80343740u);
  }
};

template <size_t Count>
std::array<u32, Count> Words(u32 address) {
  std::array<u32, Count> words;
  for (u32& word : words) {
    word = Memory::Read32(address);
    address += 4;
  }
  return words;
}

// Word 0 holds the sampling bits: in the plain row REPEAT, 1, and MIRROR, 2 << 2, make the low 9
// of 0x99. Word 1 holds the range of levels in sixteenths: 16 texels allow 4 halvings, hence
// 0x4000.
TEST_F(DrifmoorGraphics, TextureObjectsHoldTheConsolesWords) {
  // Word 2 packs width - 1, height - 1 from bit 10 and the format from bit 20: 64 by 32 gives 0x3F
  // | 31 << 10 | 4 << 20 = 0x00407C3F. Word 3 is the physical address in units of 32 bytes,
  // 0x00610000 >> 5 = 0x30800. The upper half of word 7 counts tiles, rounded up: 9 by 9 in tiles
  // of 8 by 8 makes 4.
  const struct {
    const char* what;
    void (*init)();
    std::array<u32, 8> words;
  } cases[] = {
      {"plain",
       [] { func_801707f8(kObject, kTexels, 64, 32, GX_TF_RGB565, GX_REPEAT, GX_MIRROR, 0); },
       {0x99, 0, 0x00407C3F, 0x00030800, 0, GX_TF_RGB565, 0, 0x00800202}},
      {"mipmapped, in the second memory",
       [] { func_801707f8(kObject, 0xD0001000, 16, 4, GX_TF_RGBA8, 0, 0, 1); },
       {0xD0, 0x4000, 0x00600C0F, 0x00800080, 0, GX_TF_RGBA8, 0, 0x00040303}},
      {"colour-indexed",
       [] { func_80170a04(kObject, kTexels, 8, 8, GX_TF_C8, 0, 0, 1, 7); },
       {0xB0, 0x3000, 0x00901C07, 0x00030800, 0, GX_TF_C8, 7, 0x00020201}},
      {"parts of tiles",
       [] { func_801707f8(kObject, kTexels, 9, 9, GX_TF_CMPR, 0, 0, 0); },
       {0x90, 0, 0x00E02008, 0x00030800, 0, GX_TF_CMPR, 0, 0x00040002}},
      {"a user's word",
       [] { func_80170be8(kObject, 0x12345678); },
       {0, 0, 0, 0, 0x12345678, 0, 0, 0}},
      {"wrap modes alone",
       [] {
         // All ones beforehand show that only the low four bits are replaced: 2 | 1 << 2 = 6.
         Memory::Write32(kObject, 0xFFFFFFFF);
         func_80170b50(kObject, GX_MIRROR, GX_REPEAT);
       },
       {0xFFFFFFF6, 0, 0, 0, 0, 0, 0, 0}},
      {"all of the sampling",
       [] { func_80170a4c(kObject, GX_NEAR_MIP_LIN, GX_NEAR, 0.5f, 4, -1, 1, 0, GX_ANISO_4); },
       {0x0031C140, 0x4008, 0, 0, 0, 0, 0, 0}},
      {"levels the wrong way round",
       [] { func_80170a4c(kObject, GX_NEAR, GX_NEAR, 3, 2, 0, 0, 1, 0); },
       {0, 0x2020, 0, 0, 0, 0, 0, 0}},
      {"no levels", [] { func_80170a4c(kObject, GX_NEAR, GX_NEAR, -2, -1, 0, 0, 1, 0); }, {}},
      {"the largest bias", [] { func_80170b94(kObject, 5); }, {0x7F << 9}},
      {"the smallest bias", [] { func_80170b94(kObject, -7); }, {0x80 << 9}},
  };
  // In the sampling rows, levels 0.5 and 4 become 0x08 and 0x40 in word 1, and a bias of -1
  // becomes -32, or 0xE0 from bit 9. A minimum of 3 above a maximum of 2 falls to 2, negative
  // levels become 0, and biases of 5 and -7 stop at 127 and -128.
  for (const auto& row : cases) {
    for (u32 i = 0; i < 32; i += 4) Memory::Write32(kObject + i, 0);
    row.init();
    EXPECT_EQ(Words<8>(kObject), row.words) << row.what;
  }
}

// The game may copy an object: it is all in its words.
TEST_F(DrifmoorGraphics, TellWhatATextureObjectSays) {
  func_80170a04(kObject, kTexels, 100, 50, GX_TF_C4, GX_REPEAT, GX_MIRROR, 1, 3);
  func_80170a4c(kObject, GX_LIN_MIP_LIN, GX_LINEAR, 1, 2.5f, -0.25f, 1, 1, GX_ANISO_2);
  // Only the eight words move, so an answer kept elsewhere under the object's address would not be
  // found for the copy.
  for (u32 i = 0; i < 32; i += 4) Memory::Write32(kCopy + i, Memory::Read32(kObject + i));
  const u32 r = kResult;
  // Width and height are halfwords and share one word; the last answer is a byte. The address
  // comes back physical, without its leading 0x80.
  func_80170bf8(kCopy, r, r + 4, r + 6, r + 8, r + 12, r + 16, r + 20);
  EXPECT_EQ((Words<6>(r)), (std::array<u32, 6>{0x00610000, 100 << 16 | 50, GX_TF_C4, GX_REPEAT,
                                               GX_MIRROR, 0x01000000}));
  func_80170cbc(kCopy, r, r + 4, r + 8, r + 12, r + 16, r + 20, r + 21, r + 24);
  EXPECT_EQ((Words<7>(r)), (std::array<u32, 7>{GX_LIN_MIP_LIN, GX_LINEAR, 0x3F800000, 0x40200000,
                                               0xBE800000, 0x01010000, GX_ANISO_2}));
  func_80170bf8(kCopy, 0, 0, 0, 0, 0, 0, 0);
}

TEST_F(DrifmoorGraphics, KeepTheGamesOwnRecord) {
  // Scissor edges are stored plus 342 in fields of eleven bits: 0 becomes 0x156, and the ends 640
  // + 341 and 480 + 341 become 0x3D5 and 0x335. Bits between the fields survive, which turns
  // 0x156156 into 0x956956. A scale of 64 is stored as 63, in the word 4 * 2 behind 0x108. Depth
  // turns 1 into the float 16777215 and 0.5 into 8388608.
  const struct {
    const char* what;
    void (*set)();
    u32 offset, before, after;
  } cases[] = {
      {"first texture coordinate", [] {}, 0x108, 0x30000000, 0x30000000},
      {"last texture coordinate", [] {}, 0x144, 0x3F000000, 0x3F000000},
      {"scissor", [] { func_80173430(0, 0, 640, 480); }, 0x148, 0xFFFFFFFF, 0xFF956956},
      {"scissor's end", [] { func_80173430(0, 0, 640, 480); }, 0x14C, 0x20000000, 0x203D5335},
      {"scale by hand", [] { func_80171180(2, 1, 64, 32); }, 0x110, 0x34010000, 0x3401003F},
      {"which by hand", [] { func_80171180(2, 1, 64, 32); }, 0x5E4, 0x80, 0x84},
      {"no coordinate", [] { func_80171180(255, 1, 64, 32); }, 0x5E4, 0, 0},
      {"bias", [] { func_801711fc(7, 0, 1); }, 0x144, 0x3F000000, 0x3F010000},
      {"depth offset", [] { func_80173400(0.5f, 1); }, 0x55C, 0, 0x4B7FFFFF},
      {"depth scale", [] { func_80173400(0.5f, 1); }, 0x560, 0, 0x4B000000},
      {"fields", [] { func_8016f5f8(2); }, 0x23C, 0x1003, 0x2003},
      {"clamps", [] { func_8016f618(1); }, 0x24C, 0x3002, 0x3001},
      {"end of drawing", [] { func_8016eab0(); }, 0x008, 0, 8},
      {"pending writes", [] { func_8016eb70(); }, 0x000, 0x11112222, 0x11110000},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    const u32 word = kGxData + row.offset;
    Memory::Write32(word, row.before);
    row.set();
    EXPECT_EQ(Memory::Read32(word), row.after) << std::hex << Memory::Read32(word);
  }
  EXPECT_EQ(Memory::Read8(0x803867D8), 1) << "the game waits for this after drawing";

  // Without a record, only the renderer learns of it.
  kGxDataAddress = 0;
  // The zero planted here would betray a write to the old place.
  Memory::Write32(kGxData + 0x148, 0);
  func_80173430(0, 0, 640, 480);
  EXPECT_EQ(Memory::Read32(kGxData + 0x148), 0u);
}

TEST_F(DrifmoorGraphics, RememberViewportAndProjection) {
  const auto expectViewport = [](const char* what) {
    func_801733e0(kResult);
    EXPECT_EQ((Words<6>(kResult)),
              (std::array<u32, 6>{0x3F800000, 0x40000000, 0x40400000, 0x40800000, 0, 0x3F800000}))
        << what;
  };
  func_801733b4(1, 2, 3, 4, 0, 1);
  expectViewport("whole pictures");
  func_80173378(1, 2, 3, 4, 0, 1, 0);
  expectViewport("the field that lies higher");

  const auto projection = [](std::array<u32, 7> values) {
    for (u32 i = 0; i < 7; ++i) Memory::Write32(kObject + i * 4, values[i]);
    func_80173080(kObject);
    func_801730cc(kResult);
    return Words<7>(kResult);
  };
  // n << 23 is a float whose exponent field is n, so 1 to 6 are distinct normal numbers and a
  // mixed-up place shows.
  EXPECT_EQ(projection({0x80000000, 1 << 23, 2 << 23, 3 << 23, 4 << 23, 5 << 23, 6 << 23}),
            (std::array<u32, 7>{0, 1 << 23, 2 << 23, 3 << 23, 4 << 23, 5 << 23, 6 << 23}))
      << "minus nothing is a perspective, too";

  // Row by row; places 2 and 4 come from the last column of an orthographic one.
  for (u32 i = 0; i < 16; ++i) Memory::Write32(kObject + i * 4, (i + 1) << 23);
  func_8017301c(kObject, GX_ORTHOGRAPHIC);
  func_801730cc(kResult);
  // Place i of the matrix holds (i + 1) << 23, so 1, 4, 6, 8, 11 and 12 stand for places 0, 3, 5,
  // 7, 10 and 11. The leading 1.0 marks the kind.
  const std::array<u32, 7> orthographic{0x3F800000, 1 << 23,  4 << 23, 6 << 23,
                                        8 << 23,    11 << 23, 12 << 23};
  EXPECT_EQ(Words<7>(kResult), orthographic);
  func_8017301c(0x81A00000, GX_PERSPECTIVE);
  func_801730cc(kResult);
  EXPECT_EQ(Words<7>(kResult), orthographic) << "nothing stands at that address";
}

TEST_F(DrifmoorGraphics, DescribeVertices) {
  func_8016dc34();
  func_8016d3a4(GX_VA_TEX1MTXIDX, GX_DIRECT);
  func_8016d3a4(GX_VA_NBT, GX_INDEX8);
  func_8016d3a4(26, GX_DIRECT);
  // NBT and NRM share one setting, so giving NRM the type that NBT just got must not count as a
  // new vertex state.
  const u32 generation = g_hleGxState.vtxStateGeneration;
  func_8016d3a4(GX_VA_NRM, GX_INDEX8);
  EXPECT_EQ(g_hleGxState.vtxStateGeneration, generation) << "the same again";

  // The list holds pairs of attribute and type: 0 to 20 in order, then NBT, then GX_VA_NULL as the
  // end mark.
  func_8016dba4(kList);
  const auto descriptors = Words<46>(kList);
  for (u32 i = 0; i < 21; ++i) {
    EXPECT_EQ(descriptors[i * 2], i);
    const u32 type = i == GX_VA_TEX1MTXIDX ? GX_DIRECT : i == GX_VA_NRM ? GX_INDEX8 : GX_NONE;
    EXPECT_EQ(descriptors[i * 2 + 1], type) << i;
  }
  EXPECT_EQ(descriptors[42], u32{GX_VA_NBT});
  EXPECT_EQ(descriptors[43], u32{GX_INDEX8});
  EXPECT_EQ(descriptors[44], u32{GX_VA_NULL});
  // Emptied first, so the answer for NBT can only come from the loaded list.
  func_8016dc34();
  func_8016d608(kList);
  func_8016d9f0(GX_VA_NBT, kResult);
  EXPECT_EQ(Memory::Read32(kResult), u32{GX_INDEX8});

  const auto format = [](u32 number, u32 attribute) {
    func_8016e04c(number, attribute, kResult, kResult + 4, kResult + 8);
    return std::array<u32, 3>{Memory::Read32(kResult), Memory::Read32(kResult + 4),
                              Memory::Read8(kResult + 8)};
  };
  // The format travels from number 5 through a list into number 6. Number 9 lies beyond the eight
  // formats and answers with defaults.
  func_8016dc68(5, GX_VA_TEX3, GX_TEX_S, GX_S16, 9);
  func_8016e2b8(5, kList);
  func_8016de08(6, kList);
  EXPECT_EQ(format(6, GX_VA_TEX3), (std::array<u32, 3>{GX_TEX_S, GX_S16, 9}));
  EXPECT_EQ(format(9, GX_VA_TEX3), (std::array<u32, 3>{1, GX_F32, 0}));
}

TEST_F(DrifmoorGraphics, RecordDisplayLists) {
  // Writes 1 + 2 bytes and then whole words, so bytes must be 3 plus a multiple of 4.
  const auto record = [](u32 size, u32 bytes) {
    func_80172e00(kList, size);
    GX_HLE_FIFO_Write8(0x01);
    GX_HLE_FIFO_Write16(0x0203);
    for (u32 i = 3; i < bytes; i += 4) GX_HLE_FIFO_Write32(0x04050607);
    return func_80172EB4();
  };
  EXPECT_EQ(record(32, 7), 7u);
  EXPECT_EQ(Memory::Read64(kList), 0x0102030405060700u);
  EXPECT_EQ(Memory::Read32(0x803440A4), kList + 7);
  EXPECT_EQ(record(35, 35), 35u);
  // Planted only now, because the list of 35 bytes itself reached past byte 32.
  Memory::Write32(kList + 32, 0x99999999);
  EXPECT_EQ(record(32, 35), 0u) << "it doesn't fit";
  EXPECT_EQ(Memory::Read32(kList + 32), 0x99999999u) << "behind the list";
  EXPECT_EQ(record(32, 3), 3u);
  kGxDataAddress = 0;
  func_80172e00(kList, 32);
  EXPECT_EQ(g_gxFifoRecorder, nullptr);
}

TEST_F(DrifmoorGraphics, ReportMistakes) {
  // Static, so the rows' lambdas can use it without capturing and still become plain function
  // pointers.
  static const auto load = [](u32 address, u32 format) {
    func_801707f8(kObject, address, 1024, 1024, format, 0, 0, 0);
    func_80170f2c(kObject, 0);
  };
  // Stage 15 passes and 16 doesn't, while 16 is a good count of stages. With stage and register
  // both wrong, only the stage is reported. 1024 by 1024 in I8 takes 0x100000 bytes, but only
  // 0x10000 remain from 0x817F0000 to the end of main memory at 0x81800000. The map id is judged
  // before the object, which is still the ill-placed one from the row before.
  const struct {
    void (*call)();
    const char* said;  // empty: nothing
  } cases[] = {
      {[] { func_80171c4c(15, 0); }, ""},
      {[] { func_80171c4c(16, 0); }, "[gx] TEV stage out of range: 16 (max 15), ignoring\n"},
      {[] { func_80171d60(20, 0, 0, 0, 0, 9); },
       "[gx] TEV stage out of range: 20 (max 15), ignoring\n"},
      {[] { func_80171d60(0, 0, 0, 0, 0, 9); },
       "[gx] TEV register out of range: 9 (max 3), ignoring\n"},
      {[] { func_80171fd0(3, 4, 7); },
       "[gx] TEV swap selector out of range: 4 (max 3), ignoring\n"},
      {[] { func_801722a8(16); }, ""},
      {[] { func_801722a8(17); }, "[gx] GXSetNumTevStages: invalid count 17, ignoring\n"},
      {[] { func_80170320(0, 1); }, "[gx] GXLoadLightObjImm: invalid GXLightObj @0x00000000\n"},
      {[] { load(kTexels, GX_TF_I4); }, ""},
      {[] { load(0, GX_TF_I4); },
       "[gx] GXLoadTexObj rejected reason=invalid-meta oa=0x80600000 tid=0 data=0x00000000 "
       "1024x1024\n"},
      {[] { load(kTexels, 7); },
       "[gx] GXLoadTexObj rejected reason=unknown-format oa=0x80600000 tid=0 fmt=0x7 1024x1024\n"},
      {[] { load(kTexels, GX_CTF_R4); },
       "[gx] GXLoadTexObj rejected reason=unsupported-format oa=0x80600000 tid=0 fmt=0x20 "
       "1024x1024\n"},
      {[] { load(0x817F0000, GX_TF_I8); },
       "[gx] GXLoadTexObj rejected reason=data-out-of-range oa=0x80600000 tid=0 data=0x017F0000 "
       "size=0x100000 1024x1024 fmt=0x1 mip=0 maxLod=0 pc=0x00000000 lr=0x00000000\n"},
      {[] { func_80170f2c(kObject, 8); },
       "[gx] GXLoadTexObj: invalid tex map id 8 (oa=0x80600000)\n"},
      {[] { func_80170f80(kObject, kTexels, 3, 16); },
       "[gx] invalid TLUT format 0x3 (oa=0x80600000)\n"},
      {[] { func_80170f80(kObject, 0x817FFFFF, 0, 16); },
       "[gx] invalid TLUT range (oa=0x80600000 data=0x817FFFFF entries=16)\n"},
      {[] { func_80170fa8(kObject, 20); },
       "[gx] GXLoadTlut: invalid TLUT index 20 (oa=0x80600000)\n"},
  };
  for (const auto& row : cases) {
    testing::internal::CaptureStderr();
    row.call();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), row.said);
  }
}

}  // namespace
