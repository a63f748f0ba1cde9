// The layout of vertices. The bridge keeps it, since it puts the elements of arrays in place of
// indices; the renderer only ever hears of direct data.
#include "bridge/hle_gx_state.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/gx/functions.h"
#include "gx/gx_vertex.h"

namespace {

// An entry of a list in guest memory; GX_VA_NULL ends the list.
struct DescriptorEntry {
  static constexpr u32 kSize = 8;
  u32 address;
  Field<u32> Attribute() const { return {address}; }
  Field<u32> Type() const { return {address + 4}; }
};
struct FormatEntry {
  // The fraction is one byte at offset 12, but entries stand 16 bytes apart.
  static constexpr u32 kSize = 16;
  u32 address;
  Field<u32> Attribute() const { return {address}; }
  Field<u32> Count() const { return {address + 4}; }
  Field<u32> Type() const { return {address + 8}; }
  Field<u8> Fraction() const { return {address + 12}; }
};

// A normal with binormal and tangent takes the normal's place.
u32 Slot(u32 attribute) { return attribute == GX_VA_NBT ? u32{GX_VA_NRM} : attribute; }
// GX_VA_NBT passes, since it maps to the normal's slot. GX_VA_NULL and other values above it fail,
// which guards the table lookups.
bool HasSlot(u32 attribute) { return Slot(attribute) < GX_VA_NBT; }
// Matrix indices come before GX_VA_POS; the bridge records them, and the renderer isn't told.
bool RendererKnows(u32 attribute) { return attribute >= GX_VA_POS && attribute <= GX_VA_NBT; }

template <typename Value>
void Change(Value& known, const Value& value) {
  // Setting the same value again leaves the generation alone, so it moves only when the layout
  // really differs.
  if (known == value) return;
  known = value;
  ++g_hleGxState.vtxStateGeneration;
}

VtxAttrFmt FormatOf(u32 format, u32 attribute) {
  // A format or attribute outside the table gets a fixed answer instead of a read past its end.
  if (format >= GX_MAX_VTXFMT || !HasSlot(attribute)) return {GXCompCnt{1}, GX_F32, 0};
  return g_hleGxState.vtxAttrFmt[format][Slot(attribute)];
}

}  // namespace

void GX__ClearVtxDesc_8016dc34() {
  // Replaces the whole table at once, so the generation goes up by one at most, however many slots
  // differ.
  Change(g_hleGxState.vtxDesc, {});
  GXClearVtxDesc();
}

void GX__SetVtxDesc_8016d3a4(u32 attribute, u32 type) {
  if (!HasSlot(attribute)) return;
  // The mask keeps the two bits that tell none, direct, 8-bit and 16-bit index apart.
  Change(g_hleGxState.vtxDesc[Slot(attribute)], type & GX_INDEX16);
  // The attribute goes on without Slot, so the renderer can still tell NBT from a plain normal.
  // GX_INDEX8 is kept as such in the bridge but reaches the renderer as GX_DIRECT.
  if (RendererKnows(attribute))
    GXSetVtxDesc(GXAttr{attribute}, type == GX_NONE ? GX_NONE : GX_DIRECT);
}

void GX__SetVtxDescv_8016d608(u32 list) {
  if (list == 0) return;
  // Moves a local handle through the list. Attributes that the list doesn't name keep their type.
  for (DescriptorEntry entry{list}; entry.Attribute() != GX_VA_NULL; entry.address += entry.kSize)
    GX__SetVtxDesc_8016d3a4(entry.Attribute(), entry.Type());
}

void GX__GetVtxDesc_8016d9f0(u32 attribute, u32 target) {
  StoreUnlessNull(target, HasSlot(attribute) ? g_hleGxState.vtxDesc[Slot(attribute)] : 0);
}

void GX__GetVtxDescv_8016dba4(u32 list) {
  if (list == 0) return;
  DescriptorEntry entry{list};
  const auto add = [&](u32 attribute) {
    entry.Attribute() = attribute;
    // The getter stores through a guest address, so it gets the field's address and not its value.
    GX__GetVtxDesc_8016d9f0(attribute, entry.Type().address);
    entry.address += entry.kSize;
  };
  // The list needs room for 22 entries of 8 bytes and the closing attribute word, 180 bytes in
  // all. NBT and the normal share a slot, so both report the same type.
  for (u32 attribute = GX_VA_PNMTXIDX; attribute <= GX_VA_TEX7; ++attribute) add(attribute);
  add(GX_VA_NBT);
  entry.Attribute() = GX_VA_NULL;
}

void GX__SetVtxAttrFmt_8016dc68(u32 format, u32 attribute, u32 count, u32 type, u32 fraction) {
  if (format >= GX_MAX_VTXFMT || !HasSlot(attribute)) return;
  // As many bits as the registers have.
  const VtxAttrFmt wanted{GXCompCnt{count & 3}, GXCompType{type & 7},
                          static_cast<u8>(fraction & 31)};
  // The bridge and the renderer get the same masked values: a count of 5 is 1 for both.
  Change(g_hleGxState.vtxAttrFmt[format][Slot(attribute)], wanted);
  if (RendererKnows(attribute))
    GXSetVtxAttrFmt(GXVtxFmt{format}, GXAttr{attribute}, wanted.cnt, wanted.type, wanted.frac);
}

void GX__SetVtxAttrFmtv_8016de08(u32 format, u32 list) {
  if (list == 0) return;
  for (FormatEntry entry{list}; entry.Attribute() != GX_VA_NULL; entry.address += entry.kSize) {
    GX__SetVtxAttrFmt_8016dc68(format, entry.Attribute(), entry.Count(), entry.Type(),
                               entry.Fraction());
  }
}

void GX__GetVtxAttrFmt_8016e04c(u32 format, u32 attribute, u32 count, u32 type, u32 fraction) {
  const VtxAttrFmt known = FormatOf(format, attribute);
  StoreUnlessNull(count, u32{known.cnt});
  StoreUnlessNull(type, u32{known.type});
  StoreUnlessNull(fraction, known.frac);
}

void GX__GetVtxAttrFmtv_8016e2b8(u32 format, u32 list) {
  if (list == 0) return;
  FormatEntry entry{list};
  // Twelve entries from position to the last texture coordinate, then the end mark; NBT isn't
  // listed.
  for (u32 attribute = GX_VA_POS; attribute <= GX_VA_TEX7; ++attribute) {
    entry.Attribute() = attribute;
    GX__GetVtxAttrFmt_8016e04c(format, attribute, entry.Count().address, entry.Type().address,
                               entry.Fraction().address);
    entry.address += entry.kSize;
  }
  entry.Attribute() = GX_VA_NULL;
}

void GX__SetArray_8016e1c4(u32 attribute, u32 base, u32 stride) {
  // Moving an array doesn't change the layout, so the generation stays. Base and stride aren't
  // checked here; the indexed matrix loads, which read the same table, test them on use.
  if (HasSlot(attribute)) g_hleGxState.arrays[Slot(attribute)] = {base, stride};
}
