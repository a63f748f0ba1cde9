/*
 * Works out how many bytes a vertex takes in the command stream. Direct data counts as components
 * times component size, while indexed data counts only its indices. vertex_size adds this up over
 * the attributes, with types and formats from g_gxState, so both must be set before it is called.
 */
#include "ochre/state/vertex_size.h"

#include "ochre/core/gx_names.h"
#include "ochre/core/log.h"
#include "ochre/state/gx_state.h"

namespace ochre::gx {
namespace {

constexpr Module Log{"ochre::gx"};

bool IsMatrixIndex(GXAttr attr) { return attr <= GX_VA_TEX7MTXIDX; }
bool IsColor(GXAttr attr) { return attr == GX_VA_CLR0 || attr == GX_VA_CLR1; }

}  // namespace

u8 comp_type_size(GXAttr attr, GXCompType type) {
  // A colour type fixes the bytes of the whole colour, so comp_cnt_count answers 1 for colours and
  // the product still holds.
  constexpr u8 kColorSizes[] = {2, 3, 4, 2, 3, 4};
  constexpr u8 kNumberSizes[] = {1, 1, 2, 2, 4};
  if (IsMatrixIndex(attr)) return 1;
  if (IsColor(attr)) {
    if (type < std::size(kColorSizes)) return kColorSizes[type];
  } else if (type < std::size(kNumberSizes)) {
    return kNumberSizes[type];
  }
  Log.fatal("comp_type_size: Unsupported component type {}", type);
}

u8 comp_cnt_count(GXAttr attr, GXCompCnt count) {
  if (IsMatrixIndex(attr) || IsColor(attr)) return 1;
  if (attr == GX_VA_POS && count <= GX_POS_XYZ) return count == GX_POS_XY ? 2 : 3;
  // Direct normals with binormal and tangent have nine components, whether the count is NBT or
  // NBT3.
  if (attr == GX_VA_NRM && count <= GX_NRM_NBT3) return count == GX_NRM_XYZ ? 3 : 9;
  if (attr >= GX_VA_TEX0 && attr <= GX_VA_TEX7 && count <= GX_TEX_ST) {
    return count == GX_TEX_S ? 1 : 2;
  }
  Log.fatal("comp_cnt_count: Unsupported attr/cnt {} {}", attr, count);
}

u32 attr_size_in_vertex(GXAttr attr, GXAttrType type, GXCompCnt count, GXCompType compType) {
  // Only NBT3 has an index for each of its three vectors: with GX_INDEX16 it takes 6 bytes, NBT
  // just 2.
  const u32 indices = attr == GX_VA_NRM && count == GX_NRM_NBT3 ? 3 : 1;
  switch (type) {
    case GX_NONE: return 0;
    case GX_DIRECT: return comp_cnt_count(attr, count) * comp_type_size(attr, compType);
    case GX_INDEX8: return indices;
    case GX_INDEX16: return indices * 2;
  }
  Log.fatal("populate_pipeline_config: Invalid vertex type {}", type);
}

u32 vertex_size(GXVtxFmt format) {
  u32 size = 0;
  // Relies on the enum running from the matrix indices to GX_VA_TEX7 without a break.
  for (u32 i = GX_VA_PNMTXIDX; i <= GX_VA_TEX7; ++i) {
    const VtxAttrFmt& fmt = g_gxState.vtxFmts[format][i];
    size += attr_size_in_vertex(GXAttr{i}, g_gxState.vtxDesc[i], fmt.cnt, fmt.type);
  }
  return size;
}

}  // namespace ochre::gx
