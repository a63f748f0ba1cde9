// The vertex descriptor, the vertex formats and the vertex arrays.
#include "gx/gx_vertex.h"
#include "ochre/api/register_shadow.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

namespace {

constexpr bool IsNormal(u32 attr) { return attr == GX_VA_NRM || attr == GX_VA_NBT; }

// With its own decoding thread the decoder's state must not be looked at: it lags behind.
bool MayCompareWithDecoder() { return !fifo::async_enabled(); }

// ---- Descriptor ----

struct DescriptorShadow {
  // The initialisers read g_shadow, so constructing this struct takes a snapshot. One made before
  // a change and one made after it show whether anything really changed.
  DescriptorWords vcd = g_shadow.vcd;
  bool hasNormals = g_shadow.hasNormals;
  bool hasBinormals = g_shadow.hasBinormals;
  GXAttrType normalType = g_shadow.normalType;
  bool operator==(const DescriptorShadow&) const = default;
};

// Tells whether the descriptor must be sent even if the shadow does not change, because the
// decoder may hold another type. Attributes outside the table never force it.
bool DecoderMayDiffer(u32 attr, GXAttrType type) {
  return attr < kAttrCount && (fifo::vertex_cp_unknown_vcd() ||
                               (MayCompareWithDecoder() && g_gxState.vtxDesc[attr] != type));
}

// Normals and NBT share one descriptor field, which is filled as long as either of them is
// present.
void ApplyNormalType() {
  const bool present = g_shadow.hasNormals || g_shadow.hasBinormals;
  encode_descriptor(g_shadow.vcd, GX_VA_NRM, present ? g_shadow.normalType : GX_NONE);
}

void ApplyDescriptor(u32 attr, GXAttrType type) {
  if (IsNormal(attr)) {
    (attr == GX_VA_NRM ? g_shadow.hasNormals : g_shadow.hasBinormals) = type != GX_NONE;
    // Removing one of the two must not lose the type the other still uses, so GX_NONE only clears
    // the presence flag.
    if (type != GX_NONE) g_shadow.normalType = type;
  } else if (attr <= GX_VA_TEX7) {
    encode_descriptor(g_shadow.vcd, attr, type);
  }
  ApplyNormalType();
}

void DescriptorSet(bool changed) {
  // A repeated setting costs nothing, except inside a display list, which has to contain the
  // command itself because the state at replay may be different.
  if (!changed && !fifo::in_display_list()) return;
  g_shadow.dirtyFlags |= kDirtyVertexDescriptor;
  // The epoch rises so that holders of an older value, read through GXOchreVtxStateEpoch, can tell
  // that the vertex state was set again.
  ++g_gxVtxStateEpoch;
}

// ---- Formats ----

bool HasFormat(u32 attr) { return attr >= GX_VA_POS && attr <= GX_VA_TEX7; }

bool DecoderMayDiffer(u32 format, u32 attr, const VtxAttrFmt& wanted) {
  // Values outside the tables cannot be compared, and this test also guards the indexing below.
  if (attr < GX_VA_POS || attr >= kAttrCount || format >= GX_MAX_VTXFMT) return true;
  if (fifo::vertex_cp_unknown_vat(format)) return true;
  if (!MayCompareWithDecoder()) return false;
  const VtxAttrFmt& current = g_gxState.vtxFmts[format][attr];
  // A fraction is compared only where the format words have a place for it; otherwise a difference
  // that cannot be encoded would force a write every time.
  const bool hasFraction =
      HasFormat(attr) && kFormatFields[attr - GX_VA_POS].fracWord != kNoFraction;
  return current.cnt != wanted.cnt || current.type != wanted.type ||
         (hasFraction && current.frac != wanted.frac);
}

void ApplyFormat(u32 format, u32 attr, const VtxAttrFmt& wanted) {
  if (format >= GX_MAX_VTXFMT) return;
  // NBT has no format of its own and uses that of the normal.
  if (attr == GX_VA_NBT) attr = GX_VA_NRM;
  if (HasFormat(attr)) encode_format(g_shadow.vat[format], attr, wanted);
}

void FormatSet(u32 format, bool changed) {
  if (!changed && !fifo::in_display_list()) return;
  g_shadow.dirtyFlags |= kDirtyVertexFormats;
  // One bit per format, so format 3 sets 0x8 and only the formats touched are marked.
  if (format < GX_MAX_VTXFMT) g_shadow.dirtyVatMask |= 1u << format;
  ++g_gxVtxStateEpoch;
}

FormatWords CurrentFormat(u32 format) {
  // An out-of-range format reads as empty words, so comparisons before and after find no change
  // and the shadow array is not overrun.
  return format < GX_MAX_VTXFMT ? g_shadow.vat[format] : FormatWords{};
}

}  // namespace

void GXSetVtxDesc(GXAttr attr, GXAttrType type) {
  // The snapshot must come before ApplyDescriptor, or the comparison at the end would find no
  // difference.
  const DescriptorShadow before;
  const bool force = DecoderMayDiffer(attr, type);
  ApplyDescriptor(attr, type);
  DescriptorSet(force || before != DescriptorShadow());
}

// Applies a list that must end with GX_VA_NULL. The changes are judged together at the end, so a
// whole list raises the epoch at most once.
void GXSetVtxDescv(const GXVtxDescList* list) {
  const DescriptorShadow before;
  bool force = false;
  ApplyNormalType();
  for (; list->attr != GX_VA_NULL; ++list) {
    force |= DecoderMayDiffer(list->attr, list->type);
    ApplyDescriptor(list->attr, list->type);
  }
  DescriptorSet(force || before != DescriptorShadow());
}

void GXClearVtxDesc() {
  g_shadow.vcd = {};
  // Position stays as direct data after clearing; all other attributes are off. The result counts
  // as changed without any comparison.
  encode_descriptor(g_shadow.vcd, GX_VA_POS, GX_DIRECT);
  g_shadow.hasNormals = g_shadow.hasBinormals = false;
  DescriptorSet(true);
}

void GXSetSourceVtxDesc(GXAttr attr, GXAttrType type) {
  if (attr >= kAttrCount) return;
  // This setting bypasses the stream and goes straight into the decoder's state. Draining first
  // lets queued commands finish with the old value and makes the comparison below valid even with
  // a decoding thread.
  fifo::drain();
  if (g_gxState.sourceVtxDesc[attr] == type) return;
  g_gxState.sourceVtxDesc[attr] = type;
  ++g_gxVtxStateEpoch;
}

// Changes one attribute of a format in the shadow. The words are marked for sending if they differ
// from before, if the decoder may hold something else, or if a display list is being recorded.
void GXSetVtxAttrFmt(GXVtxFmt format, GXAttr attr, GXCompCnt count, GXCompType type, u8 frac) {
  const VtxAttrFmt wanted{count, type, frac};
  const FormatWords before = CurrentFormat(format);
  const bool force = DecoderMayDiffer(format, attr, wanted);
  ApplyFormat(format, attr, wanted);
  FormatSet(format, force || before != CurrentFormat(format));
}

void GXSetVtxAttrFmtv(GXVtxFmt format, const GXVtxAttrFmtList* list) {
  const FormatWords before = CurrentFormat(format);
  // An out-of-range format counts as changed even when the list is empty.
  bool force = format >= GX_MAX_VTXFMT;
  for (; list->attr != GX_VA_NULL; ++list) {
    const VtxAttrFmt wanted{list->cnt, list->type, list->frac};
    force |= DecoderMayDiffer(format, list->attr, wanted);
    ApplyFormat(format, list->attr, wanted);
  }
  FormatSet(format, force || before != CurrentFormat(format));
}

void GXGetVtxDesc(GXAttr attr, GXAttrType* type) {
  // The shared field cannot tell normals from NBT, so the presence flags decide which of them
  // reports the type.
  const GXAttrType normal = decode_descriptor(g_shadow.vcd, GX_VA_NRM);
  if (attr == GX_VA_NRM) {
    *type = g_shadow.hasNormals ? normal : GX_NONE;
  } else if (attr == GX_VA_NBT) {
    *type = g_shadow.hasBinormals ? normal : GX_NONE;
  } else {
    *type = attr <= GX_VA_TEX7 ? decode_descriptor(g_shadow.vcd, attr) : GX_NONE;
  }
}

// Writes an entry for each attribute up to GX_VA_TEX7, then one for NBT and the terminator, so the
// list needs room for two entries beyond that range.
void GXGetVtxDescv(GXVtxDescList* list) {
  const auto add = [&](GXAttr attr) {
    list->attr = attr;
    GXGetVtxDesc(attr, &list->type);
    ++list;
  };
  for (u32 attr = GX_VA_PNMTXIDX; attr <= GX_VA_TEX7; ++attr) add(GXAttr{attr});
  add(GX_VA_NBT);
  *list = {GX_VA_NULL, GX_NONE};
}

void GXGetVtxAttrFmt(GXVtxFmt format, GXAttr attr, GXCompCnt* count, GXCompType* type, u8* frac) {
  const u32 field = attr == GX_VA_NBT ? u32{GX_VA_NRM} : u32{attr};
  // Attributes without a format, such as matrix indices, report fixed values.
  if (!HasFormat(field)) {
    *count = GXCompCnt{1};
    *type = GXCompType{0};
    *frac = 0;
    return;
  }
  const VtxAttrFmt found = decode_format(CurrentFormat(format), field);
  *count = found.cnt;
  *type = found.type;
  *frac = found.frac;
  // The library reports fractions of signed normals only.
  if (field == GX_VA_NRM && found.type != GX_S8 && found.type != GX_S16) *frac = 0;
}

void GXGetVtxAttrFmtv(GXVtxFmt format, GXVtxAttrFmtList* list) {
  // The entries run from position to the last texture coordinate, and the caller must leave room
  // for the terminator after them.
  for (u32 attr = GX_VA_POS; attr <= GX_VA_TEX7; ++attr, ++list) {
    list->attr = GXAttr{attr};
    GXGetVtxAttrFmt(format, list->attr, &list->cnt, &list->type, &list->frac);
  }
  *list = {GX_VA_NULL, GXCompCnt{0}, GXCompType{0}, 0};
}

void GXSetArray(GXAttr attr, const void* data, u32 size, u8 stride, bool littleEndian) {
  // Arrays are numbered from position, and NBT uses the normal's array.
  const u32 array = attr == GX_VA_NBT ? GX_VA_NRM - GX_VA_POS : attr - GX_VA_POS;
  fifo::write_subcommand(u16(fifo::kSubArrayBase + array));
  fifo::write_u64(reinterpret_cast<u64>(data));
  fifo::write_u32(size);
  fifo::write_u8(littleEndian);
  // The stride has a CP register of its own; address, size and byte order travel in the subcommand
  // before it.
  fifo::write_cp(u8(fifo::kCpArrayStride + array), stride);
}

void GXInvalidateVtxCache() { fifo::write_u8(fifo::kOpInvalidateVertexCache); }

u64 GXOchreVtxStateEpoch() { return g_gxVtxStateEpoch; }
