/*
 * Writes log lines about selected draws and requests frame captures for two kinds of them, judging
 * a draw by the texture in slot 0, the GX state and its vertex bytes. The three draw entry points
 * each hand their own table to Tell, which asks an entry's predicate about the draw and, on a
 * match, spends one from that entry's budget before running its action. State is read from
 * g_gxState at the moment of the call, so a draw must be traced before the state moves on. The
 * budgets live in static tables without a lock, which ties the calls to one thread. Viewports and
 * texture invalidations bypass the tables and keep counters of their own.
 */
#include "ochre/stream/draw_traces.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <iterator>
#include <span>
#include <string>

#include "ochre.h"
#include "ochre/core/gx_trace.h"
#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/state/gx_state.h"
#include "ochre/texture/texture_object.h"
#include "platform/environment.h"

namespace ochre::gx {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

// Members are initialised in the order of declaration, so anyDraw must stay behind lines, font and
// strap, which it reads. It leaves out viewports because trace_xf_viewport tests that switch
// itself and does not go through Tell.
struct Switches {
  bool lines = traces_gx();
  bool viewports = std::getenv("OXBARROW_TRACE_KELVANE_MII") != nullptr;
  const char* font = std::getenv("OXBARROW_GPU_CAPTURE_FONT_PATH");
  const char* strap = std::getenv("OXBARROW_GPU_CAPTURE_STRAP_PATH");
  bool anyDraw = lines || font != nullptr || strap != nullptr;
};
// The switches are filled at the first call and then kept, so setting a variable later in the run
// turns nothing on.
const Switches& TheSwitches() {
  static const Switches switches;
  return switches;
}

// ---- What a draw is ----

bool SamplesTexture(u32 width, u32 height) {
  // Only texture slot 0 is examined. A height of 0 accepts every height, so SamplesTexture(640, 0)
  // matches 640 x 480 as well as 640 x 240.
  const gfx::TextureShape shape = gfx::shape_of(g_gxState.loadedTexObjs[0]);
  return shape.width == width && (height == 0 || shape.height == height);
}
bool IsFullScreen() { return SamplesTexture(640, 480); }
bool IsText() { return g_gxState.numTexGens != 0 && SamplesTexture(64, 80); }

// Bytes per vertex, worked out from the totals: 96 bytes over 4 vertices give 24. An empty draw
// gives 0 instead of a division by zero.
u32 Stride(const TracedDraw& draw) { return draw.count == 0 ? 0 : draw.size / draw.count; }

// Puts together the big-endian 32-bit word number `index` of a vertex. Nothing is checked against
// draw.size, so the caller must already know that vertex * stride + index * 4 + 4 bytes exist:
// word 5 of vertex 0 needs 24.
u32 Word(const TracedDraw& draw, u32 vertex, u32 index) {
  const u8* const bytes = draw.vertices + vertex * Stride(draw) + index * 4;
  // The bytes are widened to u32 before the shifts. A plain u8 would be promoted to a signed int,
  // where 0x80 shifted by 24 no longer fits.
  return u32{bytes[0]} << 24 | u32{bytes[1]} << 16 | u32{bytes[2]} << 8 | bytes[3];
}
// Reinterprets the bits instead of converting the number, so 0x3F800000 reads as 1.0. The result
// means something only where the vertex stores a 32-bit float there; an index or a packed integer
// gives an arbitrary value.
f32 Float(const TracedDraw& draw, u32 vertex, u32 index) {
  return std::bit_cast<f32>(Word(draw, vertex, index));
}

// ---- What is said about it ----

std::string Matrix() {
  // The remainder keeps the slot within 0 to 9: a current index of 12 would read and print slot 2.
  const u32 slot = g_gxState.currentPnMtx % 10;
  const Matrix3x4& rows = g_gxState.pnMtx[slot].pos;
  return fmt::format("slot={} values={},{},{}", slot, fmt::join(rows[0], ","),
                     fmt::join(rows[1], ","), fmt::join(rows[2], ","));
}

// These are the render-space viewport and scissor that a draw uses, not the register values in
// xfViewport that trace_xf_viewport prints.
std::string View() {
  const webgpu::Viewport& view = g_gxState.renderViewport;
  const gfx::ClipRect& scissor = g_gxState.renderScissor;
  return fmt::format(
      "viewport={},{},{},{},{},{} scissor={},{},{},{} projection_type={} projection={}", view.left,
      view.top, view.width, view.height, view.znear, view.zfar, scissor.x, scissor.y, scissor.width,
      scissor.height, g_gxState.projType, fmt::join(g_gxState.projParams, ","));
}

void StreamDrawLines(const TracedDraw& draw) {
  const GXState& s = g_gxState;
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-gx-draw-state] count={} stride={} be=1 tex_data=0x{:x} fmt={} texgens={} "
             "stages={} cull={} depth={:d}/{} update={:d} color={:d} alpha={:d}",
             draw.count, Stride(draw), s.loadedTexObjs[0].data, u32{draw.format}, s.numTexGens,
             s.numTevStages, s.cullMode, s.depthCompare, s.depthFunc, s.depthUpdate, s.colorUpdate,
             s.alphaUpdate);
  Log.report(OCHRE_LOG_INFO, "[kelvane-gx-draw-view] {}", View());
  Log.report(OCHRE_LOG_INFO, "[kelvane-gx-draw-matrix] {}", Matrix());
  // The line below reads words 0 to 5, which take 24 bytes of a vertex. It takes them for a
  // position, a colour and a texture coordinate without consulting the vertex descriptor, so with
  // another layout of the same size the numbers mean something else.
  if (Stride(draw) <= 23) return;
  Log.report(OCHRE_LOG_INFO, "[kelvane-gx-first-vertex] xyz={},{},{} color=0x{:08X} uv={},{}",
             Float(draw, 0, 0), Float(draw, 0, 1), Float(draw, 0, 2), Word(draw, 0, 3),
             Float(draw, 0, 4), Float(draw, 0, 5));
}

// Only texgen 0 and TEV stage 0 are written out. A draw with more of them shows their number in
// the first line but not their settings.
void TexturedDrawLines(const TracedDraw& draw) {
  const GXState& s = g_gxState;
  const AlphaCompare& test = s.alphaCompare;
  const TcgConfig& generator = s.tcgs[0];
  const TevStage& stage = s.tevStages[0];
  const auto& channels = s.colorChannelConfig;
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-gx-active-textured-draw] count={} fmt={} texgens={} stages={} cull={} "
             "depth={:d}/{} write={:d} blend={} src={} dst={} alpha={},{},{},{},{} "
             "host_genmode=0x{:08X}",
             draw.count, u32{draw.format}, s.numTexGens, s.numTevStages, s.cullMode, s.depthCompare,
             s.depthFunc, s.depthUpdate, s.blendMode, s.blendFacSrc, s.blendFacDst, test.comp0,
             test.ref0, test.op, test.comp1, test.ref1, s.bpRegs[0]);
  Log.report(OCHRE_LOG_INFO, "[kelvane-gx-active-textured-view] {}", View());
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-gx-active-channels] channels={} dstalpha={} fog={} filter={}", s.numChans,
             s.dstAlpha, s.fog.type, fmt::join(s.copyVFilter, ","));
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-gx-active-texgen] type={} src={} matrix={} post={} normalize={:d} "
             "input_ab11={:d}",
             generator.type, generator.src, generator.mtx, generator.postMtx, generator.normalize,
             generator.inputAB11);
  Log.report(OCHRE_LOG_INFO, "[kelvane-gx-active-textured-matrix] {}", Matrix());
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-gx-active-tev] texmap={} coord={} channel={} color={},{},{},{} "
             "alpha={},{},{},{} mat_src={}/{} lighting={:d}/{:d}",
             stage.texMapId, stage.texCoordId, stage.channelId, stage.colorA, stage.colorB,
             stage.colorC, stage.colorD, stage.alphaA, stage.alphaB, stage.alphaC, stage.alphaD,
             channels[0].matSrc, channels[2].matSrc, channels[0].lightingEnabled,
             channels[2].lightingEnabled);
}

// The last pair of the line, verts, is an offset into the staging buffer and a size, both in
// bytes, not a range of vertex numbers.
void OtherDrawLine(const TracedDraw& draw) {
  const GXState& s = g_gxState;
  const gfx::TextureShape shape = gfx::shape_of(s.loadedTexObjs[0]);
  const VtxAttrFmt& position = s.vtxFmts[draw.format][GX_VA_POS];
  const VtxAttrFmt& coordinate = s.vtxFmts[draw.format][GX_VA_TEX0];
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-gx-other-draw] frame={} prim={} count={} fmt={} texture={}x{}/{} "
             "pos={}/{}/{} uv={}/{}/{} desc={},{},{},{} verts={}/{}",
             gfx::current_frame(), u32{draw.primitive}, draw.count, u32{draw.format}, shape.width,
             shape.height, shape.format, u32{position.cnt}, u32{position.type}, position.frac,
             u32{coordinate.cnt}, u32{coordinate.type}, coordinate.frac, u32{s.vtxDesc[GX_VA_POS]},
             u32{s.vtxDesc[GX_VA_NRM]}, u32{s.vtxDesc[GX_VA_CLR0]}, u32{s.vtxDesc[GX_VA_TEX0]},
             draw.vertexOffset, draw.size);
}

// Prints the draw's first six words in hex, beside the descriptor that tells how to read them.
// With a stride below 24 they run on into the next vertices: at 12 bytes a vertex, words 3 to 5
// belong to the second one.
void RawDrawLines(const TracedDraw& draw) {
  const auto& desc = g_gxState.vtxDesc;
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-gx-raw-textured-vertex] stride={} desc={},{},{},{},{} "
             "words={:08X},{:08X},{:08X},{:08X},{:08X},{:08X}",
             Stride(draw), u32{desc[GX_VA_PNMTXIDX]}, u32{desc[GX_VA_POS]}, u32{desc[GX_VA_NRM]},
             u32{desc[GX_VA_CLR0]}, u32{desc[GX_VA_TEX0]}, Word(draw, 0, 0), Word(draw, 0, 1),
             Word(draw, 0, 2), Word(draw, 0, 3), Word(draw, 0, 4), Word(draw, 0, 5));
  // Only this layout is taken apart: position in words 0 to 2, colour in word 3, texture
  // coordinate in words 4 and 5. The last float read, word 5 of vertex 3, ends at byte 3 * 24 + 24
  // = 96, which four vertices of 24 bytes just provide.
  if (draw.count != 4 || Stride(draw) != 24) return;
  for (u32 i = 0; i < 4; ++i) {
    Log.report(OCHRE_LOG_INFO, "[kelvane-gx-quad-vertex] i={} pos={},{},{} rgba={:08X} uv={},{}", i,
               Float(draw, i, 0), Float(draw, i, 1), Float(draw, i, 2), Word(draw, i, 3),
               Float(draw, i, 4), Float(draw, i, 5));
  }
}

// ---- Captures ----

void CaptureFont(const TracedDraw& draw) {
  const GXState& s = g_gxState;
  const TevStage& stage = s.tevStages[0];
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-font-state] cull={} colorwrite={:d} alphawrite={:d} depth={:d}/{} "
             "blend={}/{}/{} texmap={} channel={} colorargs={},{},{},{} alphaargs={},{},{},{}",
             s.cullMode, s.colorUpdate, s.alphaUpdate, s.depthCompare, s.depthFunc, s.blendMode,
             s.blendFacSrc, s.blendFacDst, stage.texMapId, stage.channelId, stage.colorA,
             stage.colorB, stage.colorC, stage.colorD, stage.alphaA, stage.alphaB, stage.alphaC,
             stage.alphaD);
  const char* const delay = std::getenv("OXBARROW_GPU_CAPTURE_FONT_DELAY");
  // Text that is no number parses as 0 and adds no delay. The cap is applied before the narrowing
  // to u32, so a parsed 5000 becomes 600.
  const u32 frames =
      delay != nullptr ? static_cast<u32>(std::min(std::strtoul(delay, nullptr, 10), 600ul)) : 0;
  // The request names a frame after the current count: at frame 7 without a delay it asks for 8,
  // and with a delay of 10 for 18.
  ochre_request_frame_capture(gfx::current_frame() + frames + 1, TheSwitches().font);
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-font-frame-capture-request] frame={} vertex_offset={} vertex_bytes={} "
             "count={}",
             gfx::current_frame() + 1, draw.vertexOffset, draw.size, draw.count);
}

void CaptureStrap(const TracedDraw& draw) {
  ochre_request_frame_capture(gfx::current_frame() + 1, TheSwitches().strap);
  Log.report(OCHRE_LOG_INFO, "[kelvane-strap-frame-capture-request] frame={} alpha={}",
             gfx::current_frame() + 1, draw.vertices[15]);
}

// ---- The traces ----

struct Trace {
  // Runs on every draw while the budget lasts, so it should stay cheap. It must also establish
  // what `tell` relies on, such as the number of vertex bytes that may be read.
  bool (*concerns)(const TracedDraw& draw);
  void (*tell)(const TracedDraw& draw);
  u32 left;  // how often it will still tell
};

// More than one entry can match the same draw, and each then spends from its own budget.
void Tell(std::span<Trace> traces, const TracedDraw& draw) {
  // Without a draw switch no predicate runs at all. An empty draw stops here too and costs no
  // budget.
  if (!TheSwitches().anyDraw || draw.count == 0) return;
  for (Trace& trace : traces) {
    // The budget is tested first, so a trace that is used up no longer pays for its predicate. It
    // counts draws and not lines: 8 draws told by StreamDrawLines can make 32 lines.
    if (trace.left == 0 || !trace.concerns(draw)) continue;
    --trace.left;
    trace.tell(draw);
  }
}

bool Lines() { return TheSwitches().lines; }

// Decoding thread.
Trace s_streamTraces[] = {
    {[](const TracedDraw&) { return Lines() && IsFullScreen(); }, StreamDrawLines, 8},
};
Trace s_rawTraces[] = {
    {[](const TracedDraw& draw) {
       // The size is that of the whole draw and not of one vertex, since RawDrawLines reads 24
       // bytes from the start whatever the stride.
       return Lines() && g_gxState.numTexGens != 0 && draw.size > 23 && SamplesTexture(640, 0);
     },
     RawDrawLines, 8},
    {[](const TracedDraw& draw) {
       // Waits until the picture is at least half opaque. In a 24-byte vertex, byte 15 is the last
       // of word 3, the alpha of the colour. Count and stride are tested before it, so the byte
       // exists when it is read. A fainter draw does not match and leaves the budget of one for a
       // later draw.
       return TheSwitches().strap != nullptr && draw.count == 4 && Stride(draw) == 24 &&
              IsFullScreen() && g_gxState.numTexGens == 1 && draw.vertices[15] >= 128;
     },
     CaptureStrap, 1},
};
Trace s_recordedTraces[] = {
    {[](const TracedDraw&) { return Lines() && g_gxState.numTexGens != 0 && IsFullScreen(); },
     TexturedDrawLines, 16},
    {[](const TracedDraw&) { return TheSwitches().font != nullptr && IsText(); }, CaptureFont, 1},
    {[](const TracedDraw&) {
       // A 64 x 80 font texture passes this test as well, so with both switches on, one text draw
       // can match this entry and the font capture.
       const u32 width = gfx::shape_of(g_gxState.loadedTexObjs[0]).width;
       return Lines() && g_gxState.numTexGens != 0 && width > 8 && width != 640;
     },
     OtherDrawLine, 24},
};

}  // namespace

void trace_stream_draw(const TracedDraw& draw) { Tell(s_streamTraces, draw); }
void trace_raw_draw(const TracedDraw& draw) { Tell(s_rawTraces, draw); }
void trace_recorded_draw(const TracedDraw& draw) { Tell(s_recordedTraces, draw); }

void trace_xf_viewport(u32 header) {
  if (!TheSwitches().viewports) return;
  static u32 s_seen = 0;
  static u32 s_unusual = 0;  // told beyond the first ones
  const auto& view = g_gxState.xfViewport;
  // The first two values are half the width and half the height, the second negative because y is
  // flipped. 320 and -240 give 640 and 480, which is usual. Anything under one pixel is unusual,
  // and so is a NaN, which fails the comparison.
  const bool usual = 2 * view[0] >= 1 && -2 * view[1] >= 1;
  // The short circuits do the counting. The first 24 loads are told whatever they hold and leave
  // s_unusual alone. From the 25th on, a usual viewport returns at once, and an unusual one takes
  // one of 16 further places.
  if (s_seen++ >= 24 && (usual || s_unusual++ >= 16)) return;
  // The raw bits go beside the floats because they show what decimal text does not, such as the
  // payload of a NaN.
  std::array<u32, 6> bits;
  std::transform(view.begin(), view.end(), bits.begin(),
                 [](f32 value) { return std::bit_cast<u32>(value); });
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-xf-viewport] header={:08x} sx={} sy={} sz={} ox={} oy={} oz={} bits={:08x}",
             header, view[0], view[1], view[2], view[3], view[4], view[5], fmt::join(bits, ","));
}

void trace_texture_invalidation(u32 region) {
  static const bool wanted = platform::IsSwitchedOn("OXBARROW_KELVANE_PERFORMANCE_TRACE");
  static u64 commands = 0;
  // The count advances only while the trace is switched on. Commands 1 to 8 are told, then 1024,
  // 2048 and so on, so the number in the line tells how many there were, not how many lines were
  // written.
  if (!wanted || (++commands > 8 && commands % 1024 != 0)) return;
  Log.report(OCHRE_LOG_INFO, "[kelvane-texture-invalidation] commands={} region={:06X}", commands,
             region);
}

}  // namespace ochre::gx
