/*
 * Writes a draw as text, from g_gxState and the raw vertex bytes, without changing either.
 * draw_line passes one string through the Append functions, which add pixel state, transform,
 * combiner and vertices in that order, and ends with the sampled textures. draw_textures_line
 * reads the bound GPU textures instead, so it is of use only after they were resolved for this
 * draw. Both must be called while g_gxState still holds the draw's state.
 */
#include "ochre/stream/draw_lines.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>

#include "ochre/sampling/texture_bind.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/vertex_size.h"
#include "ochre/texture/texture_object.h"

namespace ochre::gx {
namespace {

template <class... Args>
void Append(std::string& text, fmt::format_string<Args...> format, Args&&... args) {
  // Writes straight to the end of `text`, without a temporary string for each field.
  fmt::format_to(std::back_inserter(text), format, std::forward<Args>(args)...);
}

std::string Numbers(const Vec4& values) { return fmt::format("{:.3f}", fmt::join(values, ",")); }

std::string Rows(const Matrix3x4& matrix) {
  // The precision applies to each joined number: a pure translation reads
  // 1,0,0,5|0,1,0,0|0,0,1,-10.
  return fmt::format("{:g}|{:g}|{:g}", fmt::join(matrix[0], ","), fmt::join(matrix[1], ","),
                     fmt::join(matrix[2], ","));
}

void AppendPixelState(const DumpedDraw& draw, std::string& text) {
  const GXState& s = g_gxState;
  const AlphaCompare& test = s.alphaCompare;
  // The arguments must stay in the order of the labels: the compiler checks that they can be
  // formatted, not that they stand under the right name. {:d} shows flags as 0 or 1.
  Append(text,
         "draw {} pass={} prim={} fmt={} verts={} cull={} depth={:d}/{}/{:d} color={:d} alpha={:d} "
         "blend={}/{}/{}/{} dstalpha={} acmp={}/{}/{}/{}/{} zcomp_early={:d} ztex={} fog={}",
         draw.number, draw.pass, u32{draw.primitive}, u32{draw.format}, draw.count, s.cullMode,
         s.depthCompare, s.depthFunc, s.depthUpdate, s.colorUpdate, s.alphaUpdate, s.blendMode,
         s.blendFacSrc, s.blendFacDst, s.blendOp, s.dstAlpha, test.comp0, test.ref0, test.op,
         test.comp1, test.ref1, s.zCompLoc, s.zTexOp, s.fog.type);
}

void AppendTransform(std::string& text) {
  const GXState& s = g_gxState;
  const auto& xf = s.xfViewport;
  const webgpu::Viewport& view = s.logicalViewport;
  const gfx::ClipRect& scissor = s.logicalScissor;
  // Depth values get nine significant digits, enough to tell any two 32-bit floats apart; the
  // other numbers have the usual six.
  Append(text,
         " xfvp={:g},{:g},{:.9g},{:g},{:g},{:.9g} lvp={:g},{:g},{:g},{:g},{:.9g},{:.9g} "
         "scissor={},{},{},{} proj={}:{:g} pnmtx={} zclear=0x{:06x}",
         xf[0], xf[1], xf[2], xf[3], xf[4], xf[5], view.left, view.top, view.width, view.height,
         view.znear, view.zfar, scissor.x, scissor.y, scissor.width, scissor.height, s.projType,
         fmt::join(s.projParams, ","), s.currentPnMtx, s.clearDepth);
  // An index beyond the matrices leaves the field out instead of reading past the array.
  if (s.currentPnMtx < s.pnMtx.size()) Append(text, " mtx={}", Rows(s.pnMtx[s.currentPnMtx].pos));
}

void AppendCombiner(std::string& text) {
  const GXState& s = g_gxState;
  Append(text, " pf={} tev={} texgens={} chans={}", s.pixelFormat, s.numTevStages, s.numTexGens,
         s.numChans);
  // The stage count is a register value, so it is held to the size of the array.
  for (u32 i = 0; i < std::min<u32>(s.numTevStages, kMaxTevStages); ++i) {
    const TevStage& t = s.tevStages[i];
    // For colour and then alpha: the four inputs, operation and scale with nothing between them,
    // and the output register behind '>'. Behind m follows the texture map, behind k the constant
    // selections for colour and alpha.
    Append(text, " s{}=c{},{},{},{}/{}{}>{}|a{},{},{},{}/{}{}>{},m{},k{}/{}", i, t.colorA, t.colorB,
           t.colorC, t.colorD, t.colorOp.op, t.colorOp.scale, t.colorOp.outReg, t.alphaA, t.alphaB,
           t.alphaC, t.alphaD, t.alphaOp.op, t.alphaOp.scale, t.alphaOp.outReg, t.texMapId, t.kcSel,
           t.kaSel);
  }
  Append(text, " k0={} k1={} c0={}", Numbers(s.kcolors[0]), Numbers(s.kcolors[1]),
         Numbers(s.colorRegs[0]));
  for (u32 i = 0; i < 2; ++i) {
    const ColorChannelConfig& channel = s.colorChannelConfig[i];
    Append(text, " ch{}=src{}/amb{}/light{:d}/df{}/af{} mat={} amb={}", i, channel.matSrc,
           channel.ambSrc, channel.lightingEnabled, channel.diffFn, channel.attnFn,
           Numbers(s.colorChannelState[i].matColor), Numbers(s.colorChannelState[i].ambColor));
  }
}

// ---- Vertices ----

u32 MatrixIndexBytes() {
  // Each matrix index present is one byte at the start of the vertex, so the sum is also the
  // offset of the position.
  u32 bytes = 0;
  for (u32 attr = GX_VA_PNMTXIDX; attr <= GX_VA_TEX7MTXIDX; ++attr)
    bytes += g_gxState.vtxDesc[attr] != GX_NONE;
  return bytes;
}

// Reads one number, most significant byte first, at any alignment.
f64 Component(const u8* bytes, const VtxAttrFmt& format) {
  const auto word = [bytes](u32 size) {
    u32 value = 0;
    for (u32 i = 0; i < size; ++i) value = value << 8 | bytes[i];
    return value;
  };
  // Integers are fixed-point: the bytes 01 80 as GX_S16 with 8 fraction bits are 384 / 256 = 1.5.
  const f64 scale = std::ldexp(1.0, -format.frac);
  switch (format.type) {
    case GX_U8: return word(1) * scale;
    // The cast brings back the sign that the unsigned word lost: FF becomes -1, not 255.
    case GX_S8: return static_cast<s8>(word(1)) * scale;
    case GX_U16: return word(2) * scale;
    case GX_S16: return static_cast<s16>(word(2)) * scale;
    // Floats take no scale.
    default: return std::bit_cast<f32>(word(4));
  }
}

// Vertices `first` to `end` - 1, cut at the draw's count. The caller makes sure that the draw has
// vertices and that their positions are direct.
std::string Positions(const DumpedDraw& draw, u32 first, u32 end) {
  const VtxAttrFmt& format = g_gxState.vtxFmts[draw.format][GX_VA_POS];
  const u32 size = comp_type_size(GX_VA_POS, format.type);
  const u32 stride = draw.size / draw.count;
  std::string text;
  for (u32 vertex = first; vertex < std::min(end, draw.count); ++vertex) {
    // With one matrix index, a stride of 20 and GX_S16 components, vertex 2 begins at byte 40 and
    // has its x at 41, y at 43 and z at 45.
    const u8* const position = draw.vertices + vertex * stride + MatrixIndexBytes();
    for (u32 i = 0; i < comp_cnt_count(GX_VA_POS, format.cnt); ++i)
      Append(text, "{}{:g}", i == 0 ? "" : ",", Component(position + i * size, format));
    text += ';';
  }
  return text;
}

void AppendVertices(const DumpedDraw& draw, std::string& text) {
  const GXState& s = g_gxState;
  Append(text, " vclr0={}", u32{s.vtxDesc[GX_VA_CLR0]});
  const VtxAttrFmt& format = s.vtxFmts[draw.format][GX_VA_POS];
  // Without vertices the division below would fail, and indexed positions are not in these bytes.
  // vclr0 is written before this test, so it appears for such draws too.
  if (draw.count == 0 || s.vtxDesc[GX_VA_POS] != GX_DIRECT || format.type > GX_F32) return;
  const u32 stride = draw.size / draw.count;
  Append(text, " pos(t{},f{})={} stride={}", u32{format.type}, format.frac, Positions(draw, 0, 4),
         stride);
  if (s.vtxDesc[GX_VA_PNMTXIDX] == GX_DIRECT) {
    text += " mtxidx=";
    // The position matrix index is the first byte of the vertex.
    for (u32 vertex = 0; vertex < std::min(draw.count, 7u); ++vertex)
      Append(text, "{}{}", vertex == 0 ? "" : ",", draw.vertices[vertex * stride]);
    // All matrices are written, as the vertices may choose among them and currentPnMtx does not
    // decide.
    for (u32 i = 0; i < s.pnMtx.size(); ++i) Append(text, " m{}={}", i, Rows(s.pnMtx[i].pos));
  }
  // Positions stops at the count itself: a draw with 6 vertices gets two here.
  if (draw.count > 4) Append(text, " pos_rest={}", Positions(draw, 4, 8));
}

// ---- Textures ----

template <class Visit>
void ForEachSampledMap(Visit visit) {
  // Bit n: map n was visited. Stages that use the maps 0, 1, 0, 2 lead to visits of 0, 1 and 2, in
  // the order of first use.
  u32 seen = 0;
  for (u32 i = 0; i < std::min<u32>(g_gxState.numTevStages, kMaxTevStages); ++i) {
    const u32 map = g_gxState.tevStages[i].texMapId;
    // The range test has to come first: it drops stages without a valid map before the number is
    // used for a shift and as an index.
    if (map >= kTexMapCount || (seen >> map & 1) != 0) continue;
    seen |= 1u << map;
    visit(map, g_gxState.loadedTexObjs[map]);
  }
}

}  // namespace

std::string draw_line(const DumpedDraw& draw) {
  std::string text;
  AppendPixelState(draw, text);
  AppendTransform(text);
  AppendCombiner(text);
  AppendVertices(draw, text);
  text += " tex=";
  ForEachSampledMap([&text](u32 map, const GXTexObj_& object) {
    const gfx::TextureShape shape = gfx::shape_of(object);
    Append(text, "[{}:{}x{}/f{}@0x{:x}]", map, shape.width, shape.height, shape.format,
           object.data);
  });
  return text + '\n';
}

std::string draw_textures_line() {
  std::string text = "  tex";
  ForEachSampledMap([&text](u32 map, const GXTexObj_& object) {
    const gfx::TextureShape shape = gfx::shape_of(object);
    const gfx::TexturePtr& bound = gfx::g_boundTextures[map].texture;
    Append(text, " t{}={}x{}/f{}/tl{}/d0x{:x}/v{}/id{}/b{}", map, shape.width, shape.height,
           shape.format, object.tlutName, object.data, object.dataGeneration, object.id,
           fmt::ptr(bound.get()));
    // Without a bound texture the entry ends at the null pointer. Otherwise the texture's own size
    // and format follow, to be held against those of the game's object before them.
    if (bound) {
      Append(text, "/{}x{}/hf{}/m{}/r{:d}", bound->width, bound->height,
             static_cast<u32>(bound->format), bound->mipCount, bound->isReplacement);
    }
  });
  return text + '\n';
}

}  // namespace ochre::gx
