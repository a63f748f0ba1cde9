// Copies of the frame buffer: into guest memory, sampled by later draws, and on the screen.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "gx/gx_copy.h"
#include "gx/gx_texture.h"
#include "ochre/copy/guest_encoding.h"
#include "ochre/sampling/copy_texture_cache.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/texture/texture_decode.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/ochre/support/textured_commands.h"

namespace {

using namespace ochre::gfx;
using test::Color;
using test::CommandBytes;
using test::Picture;

// Red is in the top byte and alpha in the lowest.
constexpr u32 kRed = 0xFF0000FF, kGreen = 0x00FF00FF, kBlue = 0x0000FFFF;

// Counts calls of the guest write hook. A test sets it to zero before it installs the hook, then
// runs frames until the expected number is reached.
std::atomic<u32> s_guestWrites;

// Copies reach guest memory frames later, so it must outlive the renderer, as the real one does.
std::span<u8> GuestMemory(size_t size) {
  // Blocks are handed out one after another and never given back. Sizes are rounded up to 32, so a
  // request for 100 bytes takes 128 and no two blocks share a group of 32 bytes, which would let
  // copies of one test touch those of another.
  alignas(32) static u8 memory[1 << 20];
  static size_t used = 0;
  const std::span<u8> block(memory + used, size);
  used += (size + 31) / 32 * 32;
  EXPECT_LE(used, sizeof(memory));
  return block;
}

class Copy : public testing::Test {
 protected:
  // The budget is put in the environment before the renderer is built. The old renderer is
  // destroyed first, since assigning the new one directly would have both alive while the second
  // is constructed.
  static void Start(const test::TestRenderer::Options& options) {
    setenv("OXBARROW_OCHRE_COPY_BUDGET_MB", "64", 1);
    s_renderer.reset();
    s_renderer = std::make_unique<test::TestRenderer>(options);
  }
  static void TearDownTestSuite() { s_renderer.reset(); }
  void SetUp() override {
    // The renderer is shared by the tests of a suite and built only when there is none. A test
    // that calls Start itself therefore leaves its renderer, with its options, to the tests after
    // it.
    if (s_renderer == nullptr) Start({});
  }

  void Decode(const CommandBytes& commands) { s_renderer->Decode(commands); }
  // Sets the whole flat state again, because ShowTexture may have left the state for textured
  // drawing behind.
  void Fill(f32 x, f32 y, f32 width, f32 height, u32 rgba) {
    CommandBytes commands;
    Decode(commands.FlatState().FlatRectangle(x, y, width, height, 0.5, rgba));
  }
  // Source and destination are settings that stay in force, so both are given before the copy that
  // uses them. With clear, the source rectangle is cleared once it has been copied.
  void CopyTexture(void* destination, u16 left, u16 top, u16 width, u16 height, GXTexFmt format,
                   bool clear = false) {
    GXSetTexCopySrc(left, top, width, height);
    GXSetTexCopyDst(width, height, format, false);
    GXCopyTex(destination, clear);
  }
  // Draws the texture at its own size, one texel to a pixel, so texel (u, v) is found at (x + u, y
  // + v). The address decides whether an earlier copy or the bytes in memory are sampled.
  void ShowTexture(const void* data, u16 width, u16 height, u32 format, f32 x, f32 y) {
    GXBindRawTextureMemory(0, data, width, height, format, 0);
    CommandBytes commands;
    Decode(test::TexturedRectangle(test::TexturedState(commands), x, y, width, height));
  }

  static inline std::unique_ptr<test::TestRenderer> s_renderer;
};

// Colour and depth of the whole frame buffer are known exactly, since a copy cleared it.
class CopyFormats : public Copy, public testing::WithParamInterface<u32> {};
INSTANTIATE_TEST_SUITE_P(Samples, CopyFormats, testing::Values(4, 1));

TEST_P(CopyFormats, ReachGuestMemoryAsTheConsoleWritesThem) {
  Start({.msaa = GetParam()});
  struct Case {
    GXTexFmt format;
    std::vector<u8> bytes;  // of one texel, or of two with four bits
  };
  // The bytes follow from alpha 0x58, red 0x9A, green 0x3C, blue 0xE7 and depth 0x123456. RGB565
  // keeps the top bits 10011, 001111 and 11100, together 0x99FC. RGB5A3 has alpha below its opaque
  // range, so it packs three bits of alpha and four of each colour: 2, 9, 3 and 14 make 0x293E.
  const Case cases[] = {
      {GX_TF_I4, {0x66}},          {GX_TF_I8, {0x6C}},           {GX_TF_IA4, {0x56}},
      {GX_TF_IA8, {0x58, 0x6C}},   {GX_TF_RGB565, {0x99, 0xFC}}, {GX_TF_RGB5A3, {0x29, 0x3E}},
      {GX_CTF_R4, {0x99}},         {GX_CTF_RA4, {0x59}},         {GX_CTF_RA8, {0x58, 0x9A}},
      {GX_CTF_A8, {0x58}},         {GX_CTF_R8, {0x9A}},          {GX_CTF_G8, {0x3C}},
      {GX_CTF_B8, {0xE7}},         {GX_CTF_RG8, {0x3C, 0x9A}},   {GX_CTF_GB8, {0xE7, 0x3C}},
      {GX_TF_Z8, {0x12}},          {GX_TF_Z16, {0x34, 0x12}},    {GX_CTF_Z4, {0x11}},
      {GX_CTF_Z8M, {0x34}},        {GX_CTF_Z8L, {0x56}},         {GX_CTF_Z16L, {0x56, 0x34}},
      {GX_TF_RGBA8, {0x58, 0x9A}}, {GX_TF_Z24X8, {0xFF, 0x12}},  // green and blue follow below
  };
  const std::span<u8> scratch = GuestMemory(8192);
  std::map<GXTexFmt, std::span<u8>> memory;
  s_guestWrites = 0;
  ochre_set_guest_write_hooks(nullptr, [](void*, u64) { ++s_guestWrites; });

  s_renderer->BeginFrame();
  CommandBytes state;
  // The clear registers hold alpha and red, then green and blue, then depth. Nothing is drawn: the
  // copy below only serves to clear, and leaves these values in 64 x 64 pixels.
  state.FlatState().Bp(0x40, 1 << 4).Bp(0x4F, 0x589A).Bp(0x50, 0x3CE7).Bp(0x51, 0x123456);
  Decode(state);
  CopyTexture(scratch.data(), 0, 0, 64, 64, GX_TF_I8, true);
  for (const Case& c : cases) {
    // The size depends on the format: 8 x 8 texels take 32 bytes with four bits each and 256 bytes
    // in RGBA8.
    const std::span<u8> target = GuestMemory(ochre::gfx::efb_ram::encoded_size(c.format, 8, 8));
    memory[c.format] = target;
    // Reads the square from 8 to 15 in both directions, well inside the cleared area, so neither
    // its edge nor the multisampling there can mix in another colour.
    CopyTexture(target.data(), 8, 8, 8, 8, c.format);
    EXPECT_EQ(std::ranges::count(target, 0xFF), std::ssize(target))
        << "nothing old may be taken for the copy";
  }
  s_renderer->EndFrame();
  // Each announces the filling and the copy.
  for (u32 frame = 0; frame < 200 && s_guestWrites < 2 * (std::size(cases) + 1); ++frame) {
    s_renderer->BeginFrame();
    s_renderer->EndFrame();
  }
  ochre_set_guest_write_hooks(nullptr, nullptr);
  for (const Case& c : cases) {
    const std::span<u8> bytes = memory[c.format];
    // These two formats store a tile as 32 bytes of one pair of channels and then 32 bytes of the
    // other. For RGBA8 that is alpha and red, then green and blue; for Z24X8 it is 0xFF and the
    // high byte, then the two lower bytes.
    const bool split = c.format == GX_TF_RGBA8 || c.format == GX_TF_Z24X8;
    const std::vector<u8> second =
        c.format == GX_TF_RGBA8 ? std::vector<u8>{0x3C, 0xE7} : std::vector<u8>{0x34, 0x56};
    for (size_t i = 0; i < bytes.size(); ++i) {
      const std::vector<u8>& expected = split && i / 32 % 2 == 1 ? second : c.bytes;
      // The picture has one colour, so the expected bytes simply repeat. The test thus covers the
      // packing of texels, not their order.
      ASSERT_EQ(bytes[i], expected[i % expected.size()]) << "format " << c.format << " byte " << i;
    }
  }
}

// Copies arrive frames later, into memory that the game and other copies have written since.
TEST_F(Copy, ArriveWhereNothingNewerLies) {
  s_guestWrites = 0;
  ochre_set_guest_write_hooks(nullptr, [](void*, u64) { ++s_guestWrites; });
  // Paints 32 rows but copies only the number asked for. A copy of 8 rows covers 64 bytes, and its
  // value is the red of the colour, 0x10 or 0x20.
  const auto copy = [&](std::span<u8> memory, u16 rows, u32 rgba) {
    Fill(0, 0, 8, 32, rgba);
    CopyTexture(memory.data(), 0, 0, 8, rows, GX_CTF_R8);  // 8 bytes a row
  };
  // Ends the frame in progress and runs eight empty ones, in which the copies on their way get
  // time to land.
  const auto finish = [&] {
    s_renderer->EndFrame();
    for (u32 frame = 0; frame < 8; ++frame) {
      s_renderer->BeginFrame();
      s_renderer->EndFrame();
    }
  };
  const auto all = [](std::span<const u8> bytes, u8 value) {
    return std::ranges::count(bytes, value) == std::ssize(bytes);
  };
  // Both values differ from the 0xFF that fills the memory first and from the 0x12 that stands for
  // the game's own write, so each byte tells who wrote it last.
  constexpr u32 k10 = 0x100000FF, k20 = 0x200000FF;

  const std::span<u8> rewritten = GuestMemory(8 * 8), untouched = GuestMemory(8 * 8);
  s_renderer->BeginFrame();
  copy(rewritten, 8, k10);
  copy(untouched, 8, k10);
  // Written after the copy was asked for and before it lands. One changed byte makes the whole
  // copy give way, so byte 6 still has its filling, while the copy to the other block is
  // unaffected.
  rewritten[5] = 0x12;
  finish();
  EXPECT_EQ(rewritten[5], 0x12);
  EXPECT_EQ(rewritten[6], 0xFF) << "the game wants its own bytes, all of them";
  EXPECT_TRUE(all(untouched, 0x10));
  s_renderer->BeginFrame();
  copy(rewritten, 8, k10);
  finish();
  EXPECT_TRUE(all(rewritten, 0x10)) << "the next copy counts again";

  // A large copy is on its way when a small one follows; the game writes behind the small one.
  const std::span<u8> reused = GuestMemory(8 * 32);
  s_renderer->BeginFrame();
  copy(reused, 32, k10);
  // Ending the frame here sends the large copy off before the small one is recorded.
  s_renderer->EndFrame();
  s_renderer->BeginFrame();
  // Four rows cover bytes 0 to 31. Byte 200 belongs to the large copy alone, so the write below
  // has to hold off a copy that was already under way.
  copy(reused, 4, k20);
  reused[200] = 0x12;
  finish();
  EXPECT_TRUE(all(reused.first(32), 0x20));
  EXPECT_EQ(reused[200], 0x12);

  // Two copies share 32 bytes: the second one has them, and the first one the rest.
  const std::span<u8> shared = GuestMemory(8 * 12);
  s_renderer->BeginFrame();
  // This copy covers bytes 0 to 63 and the next one bytes 32 to 95. Of the overlap, 32 to 63, the
  // later copy is the owner.
  copy(shared, 8, k10);
  copy(shared.subspan(32), 8, k20);
  finish();
  EXPECT_TRUE(all(shared.first(32), 0x10));
  EXPECT_TRUE(all(shared.subspan(32), 0x20));
  ochre_set_guest_write_hooks(nullptr, nullptr);
}

TEST_F(Copy, AreThereAtOnceWhenTheHostAsks) {
  const std::span<u8> large = GuestMemory(64 * 128), small = GuestMemory(64);
  s_renderer->BeginFrame();
  Fill(0, 0, 64, 128, kRed);
  CopyTexture(large.data(), 0, 0, 64, 128, GX_CTF_R8);
  CopyTexture(small.data(), 0, 0, 8, 8, GX_CTF_G8);
  // Asked for in the middle of a frame: the bytes must be there when the call returns, without
  // further frames. The first call names one address, the second names none and has to bring the
  // small copy too.
  EXPECT_TRUE(ochre_flush_efb_copy_to_ram(large.data()));
  EXPECT_EQ(std::ranges::count(large, 0xFF), std::ssize(large));
  EXPECT_TRUE(ochre_flush_efb_copies_to_ram());
  // Red has no green in it, so this copy is 0 throughout.
  EXPECT_EQ(std::ranges::count(small, 0), std::ssize(small));
  Fill(0, 0, 8, 8, kBlue);  // the frame goes on
  s_renderer->EndFrame();
  EXPECT_EQ(s_renderer->FrameBuffer().At(4, 4), (Color{0, 0, 255, 255}));
  // Drawn before the flushes and outside the blue square, so it shows that the frame kept its
  // contents when the flushes interrupted it.
  EXPECT_EQ(s_renderer->FrameBuffer().At(12, 12), (Color{255, 0, 0, 255}));
}

// The second copy must not show in the draw that sampled the first, though the frame is encoded
// later.
TEST_F(Copy, DrawsKeepTheCopyThatTheySampled) {
  const std::span<u8> memory = GuestMemory(16 * 16 * 4);
  s_renderer->BeginFrame();
  Fill(0, 0, 16, 16, kRed);
  CopyTexture(memory.data(), 0, 0, 16, 16, GX_TF_RGBA8);
  ShowTexture(memory.data(), 16, 16, GX_TF_RGBA8, 100, 0);
  // Only the left half changes, so the second copy is green in columns 0 to 7 and red in 8 to 15.
  // Drawn at 200, the border falls between 207 and 208.
  Fill(0, 0, 8, 16, kGreen);
  CopyTexture(memory.data(), 0, 0, 16, 16, GX_TF_RGBA8);
  ShowTexture(memory.data(), 16, 16, GX_TF_RGBA8, 200, 0);
  s_renderer->EndFrame();
  const Picture picture = s_renderer->FrameBuffer();
  test::Show(picture, "copies");
  EXPECT_EQ(picture.At(100, 0), (Color{255, 0, 0, 255}));
  EXPECT_EQ(picture.At(207, 15), (Color{0, 255, 0, 255}));
  EXPECT_EQ(picture.At(208, 15), (Color{255, 0, 0, 255}));

  // Of another size the memory itself is read.
  std::ranges::fill(memory, 0x80);
  s_renderer->BeginFrame();
  // The copy on record is 16 x 16, so a texture of 8 x 8 at the same address doesn't match it and
  // the 0x80 bytes are decoded instead.
  ShowTexture(memory.data(), 8, 8, GX_TF_RGBA8, 0, 0);
  s_renderer->EndFrame();
  EXPECT_EQ(s_renderer->FrameBuffer().At(3, 3), (Color{0x80, 0x80, 0x80, 0x80}));
  GXDestroyCopyTex(memory.data());
  // The record is gone only after the pending commands have been worked through, so they are
  // drained before looking.
  ochre::gx::fifo::drain();
  EXPECT_FALSE(ochre::gx::g_copyTextures.byAddress.contains(memory.data()));
}

// Palettes bound from guest memory have no identity of their own: both draws are in one pass.
TEST_F(Copy, TwoPalettesOverOneCopyOfIndices) {
  const std::span<u8> indices = GuestMemory(16 * 16);
  std::vector<u8> first(512), second(512);
  // Two bytes an entry, high byte first. 0xFC00 is the opaque bit with all five bits of red,
  // 0x801F the opaque bit with all five of blue.
  first[2 * 200] = 0xFC;   // entry 200: red in RGB5A3
  second[2 * 200] = 0x80;  // ... and blue
  second[2 * 200 + 1] = 0x1F;
  s_renderer->BeginFrame();
  // The red value 0xC8 is 200, so the R8 copy holds index 200 in each texel and picks the entry
  // set above.
  Fill(0, 0, 16, 16, 0xC80000FF);
  CopyTexture(indices.data(), 0, 0, 16, 16, GX_CTF_R8);
  GXBindRawTexturePalette(0, first.data(), GX_TL_RGB5A3, 256, 1);
  ShowTexture(indices.data(), 16, 16, GX_TF_C8, 100, 0);
  GXBindRawTexturePalette(0, second.data(), GX_TL_RGB5A3, 256, 1);
  ShowTexture(indices.data(), 16, 16, GX_TF_C8, 200, 0);
  s_renderer->EndFrame();
  const Picture picture = s_renderer->FrameBuffer();
  EXPECT_EQ(picture.At(108, 8), (Color{255, 0, 0, 255}));
  EXPECT_EQ(picture.At(208, 8), (Color{0, 0, 255, 255}));
}

// The GPU reads an index as a fraction, which must not fall short of the whole number.
TEST_F(Copy, EveryIndexFindsItsColor) {
  std::vector<u8> palette(512);
  // Makes the 256 entries differ. The first byte of entry i is 154 * i modulo 256, which repeats
  // after 128 entries; the added 1 makes it odd in the second half, so entry 128 + i can't be
  // taken for entry i.
  for (u32 i = 0; i < palette.size(); ++i) palette[i] = static_cast<u8>(i * 77 + i / 256);
  // Converted on the CPU from the same bytes, this gives the colours the GPU's lookup has to match
  // exactly.
  const ConvertedTexture colors =
      convert_tlut(tlut_texture_format(GX_TL_RGB565), 256, ochre::gfx::ArrayRef<u8>(palette));
  constexpr struct {
    GXTexFmt copied, sampled;
    u32 indices;
  } kFormats[] = {{GX_CTF_R8, GX_TF_C8, 256}, {GX_CTF_R4, GX_TF_C4, 16}};
  for (const auto& [copied, sampled, indices] : kFormats) {
    const std::span<u8> memory = GuestMemory(16 * 16);
    s_renderer->BeginFrame();
    CommandBytes commands;
    commands.FlatState();
    for (u32 i = 0; i < 256; ++i) {
      // Spreads the indices over the range of red. With 256 indices red is the index itself; with
      // 16 it is 17 times the index, so index 5 gives 85, or 0x55, whose upper four bits are 5
      // again.
      const u32 red = i % indices * 255 / (indices - 1);
      // One pixel for each of 256 values, in rows of 16, so the copy holds the full range of
      // indices at once.
      commands.FlatRectangle(static_cast<f32>(i % 16), static_cast<f32>(i / 16), 1, 1, 0.5,
                             red << 24 | 0xFF);
    }
    Decode(commands);
    CopyTexture(memory.data(), 0, 0, 16, 16, copied);
    GXBindRawTexturePalette(0, palette.data(), GX_TL_RGB565, 256, 1);
    ShowTexture(memory.data(), 16, 16, sampled, 100, 0);
    s_renderer->EndFrame();
    const Picture picture = s_renderer->FrameBuffer();
    for (u32 i = 0; i < 256; ++i) {
      Color expected;
      std::memcpy(&expected, colors.data.data() + i % indices * 4, 4);
      ASSERT_EQ(picture.At(100 + i % 16, i / 16), expected) << "index " << i % indices;
    }
  }
}

// The textures of both shapes come back from the pool each time.
TEST_F(Copy, PalettesFollowCopiesThatTakeTurns) {
  const std::span<u8> indices = GuestMemory(16 * 16);
  std::vector<u8> palette(512);
  // Sets the opaque bit and five bits of red. Index 0x40 gives 64 / 8 = 8, which widens to about
  // 66. That error is why the check allows 8, far less than the step of 64 between rounds that a
  // stale copy would show.
  for (u32 i = 0; i < 256; ++i) palette[2 * i] = 0x80 | i / 8 << 2;  // red as bright as the index
  for (const u32 brightness : {0x40, 0x80, 0xC0}) {
    s_renderer->BeginFrame();
    Fill(0, 0, 16, 16, brightness << 24 | 0xFF);
    CopyTexture(indices.data(), 0, 0, 16, 16, GX_CTF_R8);
    GXBindRawTexturePalette(0, palette.data(), GX_TL_RGB5A3, 256, 1);
    ShowTexture(indices.data(), 16, 16, GX_TF_C8, 100, 0);
    // Replaces the copy at this address by a smaller one, so the next round has to go back to the
    // first shape.
    CopyTexture(indices.data(), 0, 0, 8, 8, GX_CTF_R8);
    s_renderer->EndFrame();
    EXPECT_NEAR(s_renderer->FrameBuffer().At(108, 8).r, brightness, 8);
  }
}

TEST_F(Copy, EachScreenAddressKeepsItsPicture) {
  u8 first, second;  // only the addresses count
  GXSetDispCopySrc(0, 0, 640, 480);
  GXSetDispCopyDst(640, 480);
  s_renderer->BeginFrame();
  Fill(0, 0, 640, 528, kRed);
  // The copy is filed under its address. The 0 leaves the height at the 480 lines set above,
  // whereas the 240 given for the second copy limits what is shown to 240.
  GXCopyDispTracked(&first, false, 0);
  Fill(0, 0, 640, 100, kBlue);
  GXCopyDispTracked(&second, false, 240);
  // With nothing selected yet, the latest copy is the one on the screen.
  Picture shown = s_renderer->Shown();
  EXPECT_EQ(shown.height, 240u);
  EXPECT_TRUE(GXSelectTrackedDisplayCopy(&first));
  s_renderer->EndFrame();
  shown = s_renderer->Shown();
  EXPECT_EQ(shown.width, 640u);
  EXPECT_EQ(shown.height, 480u);
  EXPECT_EQ(shown.At(10, 10), (Color{255, 0, 0, 255}));
  s_renderer->BeginFrame();
  EXPECT_TRUE(GXSelectTrackedDisplayCopy(&second));
  s_renderer->EndFrame();
  shown = s_renderer->Shown();
  EXPECT_EQ(shown.At(10, 99), (Color{0, 0, 255, 255}));
  // The border is still at row 100, so a smaller height shown doesn't squeeze the picture.
  EXPECT_EQ(shown.At(10, 100), (Color{255, 0, 0, 255}));
  // No copy was made to this address, so selecting it is refused.
  EXPECT_FALSE(GXSelectTrackedDisplayCopy(&shown));
}

// Rows 0, 255, 0, 255... and one column that differs.
TEST_F(Copy, FiltersRowsAndHalvesTheSize) {
  const std::span<u8> filtered = GuestMemory(32 * 32 * 4), halved = GuestMemory(32 * 32 * 4);
  s_renderer->BeginFrame();
  Fill(0, 0, 64, 64, 0x000000FF);
  for (u32 y = 1; y < 64; y += 2) Fill(0, static_cast<f32>(y), 64, 1, 0xFFFFFFFF);
  // The seven weights serve three rows: 7 + 7 above, 12 + 12 + 12 for the row itself and 7 + 7
  // below, 64 in all.
  constexpr u8 kWeights[7] = {7, 7, 12, 12, 12, 7, 7};
  GXSetCopyFilter(false, nullptr, true, kWeights);
  GXSetCopyClamp(3);
  // Starts at row 1, which is white. Copied row 0 is therefore white, row 1 black, and row 31 is
  // source row 32, black again.
  CopyTexture(filtered.data(), 0, 1, 32, 32, GX_TF_RGBA8);
  // The filter stays in force until it is set again. It goes back to neutral so that the second
  // copy shows the halving alone.
  GXSetCopyFilter(false, nullptr, false, nullptr);
  GXSetTexCopySrc(0, 0, 64, 64);
  GXSetTexCopyDst(32, 32, GX_TF_RGBA8, true);
  GXCopyTex(halved.data(), false);
  const auto& copies = ochre::gx::g_copyTextures.byAddress;
  // Holding the textures themselves keeps them readable after the frame, whatever happens to the
  // records.
  const wgpu::Texture filteredTexture = copies.at(filtered.data()).texture->texture;
  const wgpu::Texture halvedTexture = copies.at(halved.data()).texture->texture;
  s_renderer->EndFrame();
  const Picture rows = test::ReadTexture(filteredTexture);
  // (14, 36, 14) of 64. At the clamped top the row itself stands in for the one above.
  EXPECT_EQ(rows.At(3, 0).r, (14 + 36) * 255 / 64);
  EXPECT_EQ(rows.At(3, 1).r, 28 * 255 / 64);
  EXPECT_EQ(rows.At(3, 2).r, 36 * 255 / 64);
  // Row 33 below is white but lies outside the source, so the clamp puts the black row itself in
  // its place. Only the 14 of the row above remain: 14 * 255 / 64 = 55.
  EXPECT_EQ(rows.At(3, 31).r, (28 * 255 - 14 * 255) / 64);
  const Picture half = test::ReadTexture(halvedTexture);
  // Each texel averages as many black rows as white ones.
  EXPECT_NEAR(half.At(5, 5).r, 127.5, 1);
  EXPECT_NEAR(half.At(31, 31).r, 127.5, 1);
}

// 64 copies of the whole screen are 82 MiB, over the budget of 64.
TEST_F(Copy, IdleCopiesAreDroppedOverTheBudget) {
  constexpr u32 kCopies = 64;
  const std::span<u8> memory = GuestMemory(kCopies);  // only the addresses count
  const auto& copies = ochre::gx::g_copyTextures.byAddress;
  s_renderer->BeginFrame();
  for (u8& destination : memory) CopyTexture(&destination, 0, 0, 640, 528, GX_TF_RGBA8);
  s_renderer->EndFrame();
  const auto kept = [&] {
    return std::ranges::count_if(memory, [&](u8& byte) { return copies.contains(&byte); });
  };
  for (u32 frame = 0; frame < 290; ++frame) {
    s_renderer->BeginFrame();
    s_renderer->EndFrame();
  }
  EXPECT_EQ(kept(), kCopies) << "none was idle for long";
  s_renderer->BeginFrame();
  // Sampling counts as use, so this one copy starts its idle time anew while the others go on
  // ageing.
  ShowTexture(&memory[0], 640, 528, GX_TF_RGBA8, 0, 0);
  s_renderer->EndFrame();
  for (u32 frame = 0; frame < 80; ++frame) {
    s_renderer->BeginFrame();
    s_renderer->EndFrame();
  }
  EXPECT_TRUE(copies.contains(&memory[0])) << "it was sampled";
  // Dropping goes down to 48 MiB, three quarters of the budget: at 1,351,680 bytes a copy, 37 fit.
  // The lower bound of 30 catches dropping far more than that.
  EXPECT_LE(kept(), 48 * 1024 * 1024 / (640 * 528 * 4));
  EXPECT_GE(kept(), 30);
}

// At twice the size copies have twice the texels, and what reaches guest memory is scaled back.
TEST_F(Copy, FollowsTheRenderScale) {
  // SetUp keeps an existing renderer, so a test added after this one would run at double size too,
  // unless it calls Start.
  Start({.scale = 2, .overlap = true});
  const std::span<u8> memory = GuestMemory(16 * 16);
  s_guestWrites = 0;
  ochre_set_guest_write_hooks(nullptr, [](void*, u64) { ++s_guestWrites; });
  s_renderer->BeginFrame();
  Fill(0, 0, 16, 16, kRed);
  Fill(8, 0, 8, 16, kGreen);
  CopyTexture(memory.data(), 0, 0, 16, 16, GX_CTF_R8);
  const auto& record = ochre::gx::g_copyTextures.byAddress.at(memory.data());
  EXPECT_EQ(record.texture->width, 32u);
  EXPECT_EQ(record.texture->height, 32u);
  s_renderer->EndFrame();
  for (u32 frame = 0; frame < 200 && s_guestWrites < 2; ++frame) {
    // Two announcements are awaited, one for the filling and one for the copy. The limit of 200
    // frames keeps a lost copy from hanging the test.
    s_renderer->BeginFrame();
    s_renderer->EndFrame();
  }
  ochre_set_guest_write_hooks(nullptr, nullptr);
  // Tiles of 8 x 4: left halves red, right halves not.
  for (size_t i = 0; i < memory.size(); ++i) ASSERT_EQ(memory[i], i / 32 % 2 == 0 ? 255 : 0) << i;
}

}  // namespace
