// How many bytes the attributes of a vertex take in the game's command stream.
//
// Unknown types have a size here too, so that the packet behind a malformed one is still found.
#pragma once

#include "gx/gx_enums.h"
#include "ochre/state/vertex_records.h"

namespace GxVertexLayout {

using ochre::gx::VtxAttrFmt;

constexpr bool IsMatrixIndex(u32 attribute) { return attribute <= GX_VA_TEX7MTXIDX; }
constexpr bool IsColor(u32 attribute) { return attribute == GX_VA_CLR0 || attribute == GX_VA_CLR1; }
constexpr bool IsTexCoord(u32 attribute) {
  return attribute >= GX_VA_TEX0 && attribute <= GX_VA_TEX7;
}
// Normal, binormal and tangent have an index each.
constexpr bool HasThreeIndices(u32 attribute, const VtxAttrFmt& format) {
  return attribute == GX_VA_NRM && format.cnt == GX_NRM_NBT3;
}

// Of a whole colour.
constexpr u32 ColorBytes(const VtxAttrFmt& format) {
  constexpr u32 kBytes[] = {2, 3, 4, 2, 3, 4};
  if (format.type < 6) return kBytes[format.type];
  return format.cnt == GX_CLR_RGB ? 3 : 4;
}

constexpr u32 ComponentBytes(GXCompType type) {
  if (type == GX_F32) return 4;
  return type == GX_U16 || type == GX_S16 ? 2 : 1;
}

// Colours count their channels.
constexpr u32 ComponentCount(u32 attribute, const VtxAttrFmt& format) {
  const bool first = format.cnt == 0;
  if (attribute == GX_VA_POS) return first ? 2 : 3;
  if (attribute == GX_VA_NRM) return first ? 3 : 9;
  if (IsColor(attribute)) return first ? 3 : 4;
  if (IsTexCoord(attribute)) return first ? 1 : 2;
  return 1;
}

// Of the attribute's data, in the vertex or in its array. Attributes behind the texture coordinates
// are no part of a vertex.
constexpr u32 ElementBytes(u32 attribute, const VtxAttrFmt& format) {
  if (IsMatrixIndex(attribute)) return 1;
  if (attribute > GX_VA_TEX7) return 0;
  if (IsColor(attribute)) return ColorBytes(format);
  return ComponentCount(attribute, format) * ComponentBytes(format.type);
}

// What the attribute takes in the vertex itself: data or indices.
constexpr u32 BytesInVertex(u32 attribute, u32 type, const VtxAttrFmt& format) {
  if (type == GX_NONE) return 0;
  if (type == GX_DIRECT) return ElementBytes(attribute, format);
  return (type == GX_INDEX8 ? 1 : 2) * (HasThreeIndices(attribute, format) ? 3 : 1);
}

}  // namespace GxVertexLayout
