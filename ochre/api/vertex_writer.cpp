/*
 * Turns immediate-mode vertex calls into the bytes of a draw command in the stream buffer. GXBegin
 * writes pending state and the draw header; the calls after it look up their attribute in a layout
 * decoded from the shadowed registers, convert the value and append it. s_draw remembers which
 * attribute and component come next, since colour and texture coordinate calls leave that open.
 * GXEnd checks the byte count, closes the draw and hands the bytes on, unless a display list is
 * being recorded.
 */
#include "ochre/api/vertex_writer.h"

#include "gx/gx_vertex.h"
#include "ochre/api/register_shadow.h"
#include "ochre/api/vertex_conversion.h"
#include "ochre/core/log.h"
#include "ochre/stream/stream_control.h"
#include "platform/environment.h"

using namespace ochre;
using namespace ochre::gx;

namespace {

constexpr Module Log{"ochre::gx"};

constexpr u32 kNoAttr = GX_VA_NULL;
// One byte of opcode and two of vertex count, as GXBegin writes them; abort_vertex_writer steps
// back by this much.
constexpr u32 kDrawHeaderSize = 3;

struct AttrLayout {
  GXAttrType desc = GX_NONE;
  VtxAttrFmt format;
  u32 components = 1;  // values in a vertex
  u32 next = kNoAttr;  // the attribute after this one
};

// The vertex format that is being written, decoded from the register shadow.
struct VertexLayout {
  struct Key {
    u32 format = GX_MAX_VTXFMT;
    DescriptorWords vcd{};
    FormatWords vat{};
    bool operator==(const Key&) const = default;
  };
  Key key;
  std::array<AttrLayout, GX_VA_TEX7 + 1> attrs;
  u32 first = kNoAttr;
};

VertexLayout s_layout;

struct OpenDraw {
  GXPrimitive primitive{};
  GXVtxFmt format{};
  u16 count = 0;
  u32 start = 0;  // of the vertices in the stream buffer
  // The value that comes next.
  u32 attr = kNoAttr;
  u32 written = 0;  // components of it
};

OpenDraw s_draw;

// Counts values as the write calls send them, not bytes: a colour is 1, a direct XYZ position 3.
// Normals with binormal and tangent take 9 direct values or, with GX_NRM_NBT3, three indices.
u32 ComponentCount(u32 attr, GXAttrType desc, const VtxAttrFmt& format) {
  if (desc == GX_INDEX8 || desc == GX_INDEX16)
    return attr == GX_VA_NRM && format.cnt == GX_NRM_NBT3 ? 3 : 1;
  if (attr == GX_VA_POS) return format.cnt == GX_POS_XYZ ? 3 : 2;
  if (attr == GX_VA_NRM) return format.cnt == GX_NRM_XYZ ? 3 : 9;
  if (attr >= GX_VA_TEX0) return format.cnt == GX_TEX_ST ? 2 : 1;
  return 1;
}

void BuildLayout(const VertexLayout::Key& key) {
  s_layout.key = key;
  u32 next = kNoAttr;
  // Backwards, so that the follower is already known. With position, colour 0 and texture
  // coordinate 0 present, TEX0 gets no follower, CLR0 gets TEX0, POS gets CLR0, and POS ends up as
  // the first. Absent attributes are skipped as followers.
  for (u32 attr = GX_VA_TEX7 + 1; attr-- > 0;) {
    AttrLayout& layout = s_layout.attrs[attr];
    layout.desc = decode_descriptor(key.vcd, attr);
    layout.format = attr >= GX_VA_POS ? decode_format(key.vat, attr) : VtxAttrFmt{};
    layout.components = ComponentCount(attr, layout.desc, layout.format);
    layout.next = next;
    if (layout.desc != GX_NONE) next = attr;
  }
  s_layout.first = next;
}

const VertexLayout& Layout() {
  const VertexLayout::Key key{s_draw.format, g_shadow.vcd, g_shadow.vat[s_draw.format & 7]};
  if (key != s_layout.key) BuildLayout(key);
  return s_layout;
}

// ---- The place in the vertex ----

void MoveTo(u32 attr) {
  if (!fifo::in_begin() || s_draw.attr == attr) return;
  s_draw.attr = attr;
  s_draw.written = 0;
}

void Advance(const AttrLayout& layout, u32 components) {
  if (!fifo::in_begin()) return;
  // A nine-value normal sent as three GXNormal3f32 calls counts 3, 6, 9 and moves on only at 9.
  // After the last attribute the place wraps to the first one, where the next vertex starts.
  s_draw.written += components;
  if (s_draw.written < layout.components) return;
  s_draw.written = 0;
  s_draw.attr = layout.next == kNoAttr ? s_layout.first : layout.next;
}

// Colours and texture coordinates do not say which one they are: the next that the vertex has.
u32 ChooseAttr(u32 first, u32 last) {
  const VertexLayout& layout = Layout();
  // With TEX0 and TEX2 present, the place stands on TEX2 once TEX0 is full, so the next call goes
  // there. If nothing is found from the place up to `last`, the second round searches from
  // `first`.
  const u32 start = fifo::in_begin() ? std::max(first, s_draw.attr) : first;
  for (const u32 from : {start, first}) {
    for (u32 attr = from; attr <= last; ++attr) {
      if (layout.attrs[attr].desc == GX_NONE) continue;
      MoveTo(attr);
      return attr;
    }
  }
  return kNoAttr;
}
u32 ChooseColor() { return ChooseAttr(GX_VA_CLR0, GX_VA_CLR1); }
u32 ChooseTexCoord() { return ChooseAttr(GX_VA_TEX0, GX_VA_TEX7); }

// ---- Values ----

template <class T>
void WriteNumbers(u32 attr, std::initializer_list<T> values) {
  if (attr == kNoAttr) return;
  const AttrLayout& layout = Layout().attrs[attr];
  MoveTo(attr);
  if (layout.desc != GX_DIRECT) return;
  // A count at or above the layout's would make the unsigned subtraction below wrap, so it starts
  // from 0 then.
  const u32 written = fifo::in_begin() && s_draw.written < layout.components ? s_draw.written : 0;
  // Surplus values are dropped: GXPosition3f32 into an XY format writes two. Too few leave the
  // attribute open for the next call.
  const u32 count = std::min<u32>(layout.components - written, u32(values.size()));
  for (u32 i = 0; i < count; ++i)
    write_component(layout.format.type, layout.format.frac, values.begin()[i]);
  Advance(layout, count);
}

void WriteColor(ColorBytes color) {
  const u32 attr = ChooseColor();
  if (attr == kNoAttr) return;
  const AttrLayout& layout = Layout().attrs[attr];
  if (layout.desc != GX_DIRECT) return;
  write_color(layout.format.type, color);
  Advance(layout, 1);
}

void WriteIndex(u32 attr, u16 index, bool wide) {
  // Also catches kNoAttr from ChooseColor and ChooseTexCoord, which would index past the table.
  if (attr > GX_VA_TEX7) return;
  const AttrLayout& layout = Layout().attrs[attr];
  MoveTo(attr);
  // The descriptor decides the width, and the call only when the descriptor names no index size:
  // GXPosition1x16 with GX_INDEX8 writes the low byte, GXPosition1x8 with GX_INDEX16 writes two
  // bytes.
  if (layout.desc == GX_INDEX16 || (wide && layout.desc != GX_INDEX8)) {
    fifo::write_u16(index);
  } else {
    fifo::write_u8(u8(index));
  }
  Advance(layout, 1);
}

u8 UnitToByte(f32 value) { return convert_component<u8>(value * 255.0f, 0); }

void CheckVertexBytes() {
  const u32 size = fifo::get_buffer_size();
  // Zero vertices would divide by zero. Only divisibility is tested: 50 bytes for 4 vertices warn,
  // 48 pass, even if each vertex lacks the same attribute.
  if (s_draw.count == 0 || size <= s_draw.start || (size - s_draw.start) % s_draw.count == 0)
    return;
  const FormatWords& vat = g_shadow.vat[s_draw.format & 7];
  Log.report(OCHRE_LOG_WARNING,
             "GXEnd: vertex data not evenly divisible: {} bytes for {} vertices prim={} fmt={} "
             "vcdLo=0x{:08x} vcdHi=0x{:08x} vatA=0x{:08x} vatB=0x{:08x} vatC=0x{:08x}",
             size - s_draw.start, s_draw.count, u32{s_draw.primitive}, u32{s_draw.format},
             g_shadow.vcd[0], g_shadow.vcd[1], vat[0], vat[1], vat[2]);
}

void CloseDraw() {
  fifo::set_in_begin(false);
  s_draw.attr = kNoAttr;
  s_draw.written = 0;
}

// The bytes then wait for the next drain, which saves one for each draw.
bool DrainsLazily() {
  static const bool lazy = platform::IsSwitchedOn("OXBARROW_OCHRE_LAZY_END_DRAIN");
  return lazy;
}

}  // namespace

void ochre::gx::fifo::abort_vertex_writer() {
  if (!async_enabled() || on_decoder_thread()) {
    clear_buffer();
  } else if (in_begin() && get_buffer_size() >= s_draw.start && s_draw.start >= kDrawHeaderSize) {
    // Cuts the draw off together with its header and keeps the commands before it: a start of 67
    // leaves 64 bytes. The checks above keep out a start that the buffer no longer reaches and an
    // unsigned underflow.
    truncate_buffer(s_draw.start - kDrawHeaderSize);
  }
  CloseDraw();
  s_draw.count = 0;
  s_draw.start = 0;
}

void GXBegin(GXPrimitive primitive, GXVtxFmt format, u16 count) {
  // State commands must come before the header, as the bytes after it count as vertices.
  write_dirty_state();
  fifo::write_u8(u8(u32{primitive} | u32{format}));
  fifo::write_u16(count);
  // The start is taken after the three header bytes. The assignment also resets the place in the
  // vertex, and must come before Layout(), which reads s_draw.format.
  s_draw = {
      .primitive = primitive, .format = format, .count = count, .start = fifo::get_buffer_size()};
  fifo::set_in_begin(true);
  s_draw.attr = Layout().first;
}

void GXEnd() {
  if (fifo::in_begin()) {
    if (!fifo::in_display_list()) CheckVertexBytes();
    CloseDraw();
  }
  if (fifo::in_display_list()) return;
  if (fifo::async_enabled()) {
    fifo::commit();
  } else if (!DrainsLazily()) {
    fifo::drain();
  }
}

// The argument type is just how the values arrive; write_component gets the type and fraction bits
// to store from the vertex format.
void GXPosition3f32(f32 x, f32 y, f32 z) { WriteNumbers(GX_VA_POS, {x, y, z}); }
void GXPosition3u16(u16 x, u16 y, u16 z) { WriteNumbers(GX_VA_POS, {x, y, z}); }
void GXPosition3s16(s16 x, s16 y, s16 z) { WriteNumbers(GX_VA_POS, {x, y, z}); }
void GXPosition3u8(u8 x, u8 y, u8 z) { WriteNumbers(GX_VA_POS, {x, y, z}); }
void GXPosition3s8(s8 x, s8 y, s8 z) { WriteNumbers(GX_VA_POS, {x, y, z}); }
void GXPosition2f32(f32 x, f32 y) { WriteNumbers(GX_VA_POS, {x, y}); }
void GXPosition2u16(u16 x, u16 y) { WriteNumbers(GX_VA_POS, {x, y}); }
void GXPosition2s16(s16 x, s16 y) { WriteNumbers(GX_VA_POS, {x, y}); }
void GXPosition2u8(u8 x, u8 y) { WriteNumbers(GX_VA_POS, {x, y}); }
void GXPosition2s8(s8 x, s8 y) { WriteNumbers(GX_VA_POS, {x, y}); }
void GXPosition1x16(u16 index) { WriteIndex(GX_VA_POS, index, true); }
void GXPosition1x8(u8 index) { WriteIndex(GX_VA_POS, index, false); }

void GXNormal3f32(f32 x, f32 y, f32 z) { WriteNumbers(GX_VA_NRM, {x, y, z}); }
void GXNormal3u16(u16 x, u16 y, u16 z) { WriteNumbers(GX_VA_NRM, {x, y, z}); }
void GXNormal3s16(s16 x, s16 y, s16 z) { WriteNumbers(GX_VA_NRM, {x, y, z}); }
void GXNormal3u8(u8 x, u8 y, u8 z) { WriteNumbers(GX_VA_NRM, {x, y, z}); }
void GXNormal3s8(s8 x, s8 y, s8 z) { WriteNumbers(GX_VA_NRM, {x, y, z}); }
void GXNormal1x16(u16 index) { WriteIndex(GX_VA_NRM, index, true); }
void GXNormal1x8(u8 index) { WriteIndex(GX_VA_NRM, index, false); }

void GXColor4u8(u8 r, u8 g, u8 b, u8 a) { WriteColor({r, g, b, a}); }
void GXColor3u8(u8 r, u8 g, u8 b) { WriteColor({r, g, b, 0xFF}); }
void GXColor1u32(u32 rgba) {
  WriteColor({u8(rgba >> 24), u8(rgba >> 16), u8(rgba >> 8), u8(rgba)});
}
void GXColor1u16(u16 rgb565) {
  // Stretches 5 and 6 bits to the full byte by integer division: a red of 31 gives 255, 16 gives
  // 131. Alpha is opaque.
  WriteColor({u8((rgb565 >> 11) * 255 / 31), u8((rgb565 >> 5 & 63) * 255 / 63),
              u8((rgb565 & 31) * 255 / 31), 0xFF});
}
void GXColor4f32(f32 r, f32 g, f32 b, f32 a) {
  WriteColor({UnitToByte(r), UnitToByte(g), UnitToByte(b), UnitToByte(a)});
}
void GXColor1x16(u16 index) { WriteIndex(ChooseColor(), index, true); }
void GXColor1x8(u8 index) { WriteIndex(ChooseColor(), index, false); }

void GXTexCoord2f32(f32 s, f32 t) { WriteNumbers(ChooseTexCoord(), {s, t}); }
void GXTexCoord2u16(u16 s, u16 t) { WriteNumbers(ChooseTexCoord(), {s, t}); }
void GXTexCoord2s16(s16 s, s16 t) { WriteNumbers(ChooseTexCoord(), {s, t}); }
void GXTexCoord2u8(u8 s, u8 t) { WriteNumbers(ChooseTexCoord(), {s, t}); }
void GXTexCoord2s8(s8 s, s8 t) { WriteNumbers(ChooseTexCoord(), {s, t}); }
void GXTexCoord1f32(f32 s) { WriteNumbers(ChooseTexCoord(), {s}); }
void GXTexCoord1u16(u16 s) { WriteNumbers(ChooseTexCoord(), {s}); }
void GXTexCoord1s16(s16 s) { WriteNumbers(ChooseTexCoord(), {s}); }
void GXTexCoord1u8(u8 s) { WriteNumbers(ChooseTexCoord(), {s}); }
void GXTexCoord1s8(s8 s) { WriteNumbers(ChooseTexCoord(), {s}); }
void GXTexCoord1x16(u16 index) { WriteIndex(ChooseTexCoord(), index, true); }
void GXTexCoord1x8(u8 index) { WriteIndex(ChooseTexCoord(), index, false); }

void GXMatrixIndex1u8(GXAttr attr, u8 index) { WriteIndex(attr, index, false); }

// These append raw bytes and leave s_draw alone, so between GXBegin and GXEnd they would not move
// the place in the vertex.
void GXCmd1u8(u8 value) { fifo::write_u8(value); }
void GXCmd1u16(u16 value) { fifo::write_u16(value); }
void GXCmd1u32(u32 value) { fifo::write_u32(value); }
void GXCmd1u64(u64 value) { fifo::write_u64(value); }
void GXParam1u8(u8 value) { fifo::write_u8(value); }
void GXParam1s8(s8 value) { fifo::write_u8(u8(value)); }
void GXParam1u16(u16 value) { fifo::write_u16(value); }
void GXParam1s16(s16 value) { fifo::write_u16(u16(value)); }
void GXParam1u32(u32 value) { fifo::write_u32(value); }
void GXParam1s32(s32 value) { fifo::write_u32(u32(value)); }
void GXParam1f32(f32 value) { fifo::write_f32(value); }
void GXParam3f32(f32 x, f32 y, f32 z) {
  for (const f32 value : {x, y, z}) fifo::write_f32(value);
}
void GXParam4f32(f32 x, f32 y, f32 z, f32 w) {
  for (const f32 value : {x, y, z, w}) fifo::write_f32(value);
}
