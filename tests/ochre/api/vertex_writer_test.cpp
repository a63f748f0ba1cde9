// Immediate-mode drawing: values arrive in the types that the vertex format declares.
#include <algorithm>
#include <cmath>
#include <functional>

#include "gx/gx_control.h"
#include "gx/gx_vertex.h"
#include "ochre/api/vertex_writer.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_writer.h"
#include "tests/ochre/stream/fake_renderer.h"

namespace test {
namespace {

using namespace ochre::gx;

// These tests check the bytes that immediate-mode calls produce and what happens when a draw ends.
// Most of them set a vertex layout, then let Written() record one draw into a display list and cut
// out its vertex bytes for comparison. The last test draws directly, to see the renderer's draw,
// its complaint about a wrong byte count, and an abandoned draw.
class VertexWriterTest : public StreamTest {
 public:
  // Clearing leaves a direct position as the only attribute, so tests of positions need to set
  // only its format.
  VertexWriterTest() { GXClearVtxDesc(); }
};

using Bytes = std::vector<u8>;

// The vertex bytes of a draw, recorded so that nothing is decoded.
Bytes Written(u16 count, const std::function<void()>& write) {
  // A draw starts with one command byte and a two-byte vertex count.
  constexpr u32 kHeader = 3;
  constexpr u8 kEndMark[] = {0xDE, 0xAD, 0xBE, 0xEF};
  GXFlush();  // the layout's registers are not part of the draw
  alignas(32) u8 list[1024];
  fifo::begin_display_list(list, sizeof(list));
  GXBegin(GX_TRIANGLES, GX_VTXFMT0, count);
  write();
  GXEnd();
  // A display list is padded at its end, so its length does not show where the vertices stop. The
  // mark does, provided that no expected data contains the same four bytes.
  fifo::write_data_bulk(kEndMark, sizeof(kEndMark));
  u8* end = list + fifo::end_display_list();
  return Bytes(list + kHeader, std::search(list, end, std::begin(kEndMark), std::end(kEndMark)));
}

TEST_F(VertexWriterTest, ConvertsComponents) {
  struct Case {
    const char* name;
    GXCompType type;
    u8 frac;
    std::function<void()> write;
    Bytes expected;
  };
  // Floats are scaled by 2^frac, rounded and limited to the type: 1.5 * 256 = 384 = 0x0180, 0.5
  // becomes 1, 300 becomes 127 in a signed byte, and NaN becomes 0. Integers are not scaled, so 5
  // stays 5 with four fraction bits, but they are limited too.
  const Case cases[] = {
      {"fraction",
       GX_S16,
       8,
       [] { GXPosition3f32(1.5f, -2.25f, 3); },
       {0x01, 0x80, 0xFD, 0xC0, 0x03, 0x00}},
      {"limits", GX_S8, 0, [] { GXPosition3f32(300, -300, 0.5f); }, {127, 0x80, 1}},
      {"sign", GX_U8, 4, [] { GXPosition3s16(-5, 5, 256); }, {0, 5, 255}},
      {"integer to float",
       GX_F32,
       4,
       [] { GXPosition3u8(1, 2, 0); },
       {0x3F, 0x80, 0, 0, 0x40, 0, 0, 0, 0, 0, 0, 0}},
      {"not a number", GX_U16, 0, [] { GXPosition3f32(NAN, 1e30f, -1); }, {0, 0, 0xFF, 0xFF, 0, 0}},
  };
  for (const Case& c : cases) {
    GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_POS, GX_POS_XYZ, c.type, c.frac);
    EXPECT_EQ(Written(1, c.write), c.expected) << c.name;
  }
}

TEST_F(VertexWriterTest, PacksColours) {
  struct Case {
    GXCompType type;
    Bytes expected;  // of 255, 128, 0, 64
  };
  // RGB565 keeps 31, 32 and 0, which pack to 0xFC00. RGBA6 keeps 63, 32, 0 and 16, which pack to
  // 0xFE0010. RGBX8 writes 255 in place of the alpha given.
  const Case cases[] = {
      {GX_RGB565, {0xFC, 0x00}}, {GX_RGB8, {255, 128, 0}},       {GX_RGBX8, {255, 128, 0, 255}},
      {GX_RGBA4, {0xF8, 0x04}},  {GX_RGBA6, {0xFE, 0x00, 0x10}}, {GX_RGBA8, {255, 128, 0, 64}},
  };
  GXSetVtxDesc(GX_VA_POS, GX_NONE);
  GXSetVtxDesc(GX_VA_CLR0, GX_DIRECT);
  for (const Case& c : cases) {
    GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_CLR0, GX_CLR_RGBA, c.type, 0);
    EXPECT_EQ(Written(1, [] { GXColor4u8(255, 128, 0, 64); }), c.expected) << c.type;
  }
}

TEST_F(VertexWriterTest, FindsTheAttributeThatIsNext) {
  GXSetVtxDesc(GX_VA_POS, GX_INDEX16);
  GXSetVtxDesc(GX_VA_CLR1, GX_DIRECT);
  GXSetVtxDesc(GX_VA_TEX1, GX_DIRECT);
  GXSetVtxDesc(GX_VA_TEX2, GX_INDEX8);
  GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_CLR1, GX_CLR_RGB, GX_RGB8, 0);
  GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_TEX1, GX_TEX_ST, GX_U8, 0);
  const Bytes vertex{0x12, 0x34, 1, 2, 3, 4, 5, 6};
  // The second vertex shows that the search starts again at the position.
  Bytes twice = vertex;
  twice.insert(twice.end(), vertex.begin(), vertex.end());
  EXPECT_EQ(Written(2,
                    [] {
                      for (u32 i = 0; i < 2; ++i) {
                        GXPosition1x16(0x1234);
                        GXNormal3f32(1, 2, 3);  // not in this vertex
                        // The call names no colour slot. With colour 0 off it fills colour 1, and
                        // likewise the two coordinate calls fill 1 and 2.
                        GXColor3u8(1, 2, 3);
                        GXTexCoord2u8(4, 5);
                        GXTexCoord1x8(6);
                      }
                    }),
            twice);
}

TEST_F(VertexWriterTest, DrawsAtOnceAndComplainsAboutStrayBytes) {
  GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_POS, GX_POS_XYZ, GX_F32, 0);
  const auto draw = [](u32 stray) {
    GXBegin(GX_TRIANGLES, GX_VTXFMT0, 3);
    for (u32 i = 0; i < 3; ++i) GXPosition3f32(0, 0, 0);
    for (u32 i = 0; i < stray; ++i) GXParam1u8(0);
    GXEnd();
  };
  draw(0);
  EXPECT_EQ(g_renderer.draws.size(), 1);
  EXPECT_TRUE(g_renderer.log.empty());
  draw(1);
  // Three positions of three floats take 36 bytes, and the stray one makes 37.
  EXPECT_TRUE(g_renderer.Logged("37 bytes for 3 vertices"));

  GXBegin(GX_TRIANGLES, GX_VTXFMT0, 3);
  GXPosition3f32(0, 0, 0);
  // Giving up after one vertex of three must also take back the bytes already written.
  fifo::abort_vertex_writer();
  EXPECT_FALSE(fifo::in_begin());
  EXPECT_EQ(fifo::get_buffer_size(), 0);
}

}  // namespace
}  // namespace test
