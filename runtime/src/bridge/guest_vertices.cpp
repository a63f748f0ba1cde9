#include "bridge/guest_vertices.h"

#include <array>

#include "bridge/hle_gx_state.h"
#include "ochre/state/vertex_size.h"

namespace KelvaneDlVertices {
namespace {

constexpr u8 kZeros[36] = {};
constexpr u8 kOpaqueBlack[][4] = {
    {0, 0},           // RGB565
    {0, 0, 0},        // RGB8
    {0, 0, 0, 0xFF},  // RGBX8
    {0, 0x0F},        // RGBA4
    {0, 0, 0x3F},     // RGBA6
    {0, 0, 0, 0xFF},  // RGBA8
    {0, 0, 0, 0xFF},  // two that the register could hold
    {0, 0, 0, 0xFF},
};

void Append(Layout& layout, GXAttr attribute, GXAttrType type, const VtxAttrFmt& format) {
  const auto size = [&](GXAttrType as) {
    return ochre::gx::attr_size_in_vertex(attribute, as, format.cnt, format.type);
  };
  const u32 bytes = size(type), dataBytes = size(GX_DIRECT);
  const u32 indexBytes = type == GX_INDEX8 ? 1 : type == GX_INDEX16 ? 2 : 0;
  // Normal, binormal and tangent may have an index each: then they are pieces of their own.
  const u32 pieces = indexBytes == 0 ? 1 : bytes / indexBytes;
  const bool isColor = attribute == GX_VA_CLR0 || attribute == GX_VA_CLR1;
  const Attribute piece{.array = static_cast<u8>(attribute),
                        .indexBytes = static_cast<u8>(indexBytes),
                        .elementSize = static_cast<u8>(dataBytes / pieces),
                        .whenAbsent = isColor ? kOpaqueBlack[format.type] : kZeros};
  layout.attributes.insert(layout.attributes.end(), pieces, piece);
  layout.bytes += bytes;
  layout.directBytes += dataBytes;
  layout.hasIndices |= indexBytes != 0;
}

}  // namespace

const Layout& LayoutOf(GXVtxFmt format) {
  // A draw asks again whenever more of its bytes arrive.
  struct Known {
    u32 generation = ~0u;
    Layout layout;
  };
  static auto& known = *new std::array<Known, GX_MAX_VTXFMT>;
  auto& [generation, layout] = known[format];
  const HleGxState& gx = g_hleGxState;
  if (generation == gx.vtxStateGeneration) return layout;
  layout = {};
  for (u32 attribute = GX_VA_PNMTXIDX; attribute <= GX_VA_TEX7; ++attribute) {
    const GXAttrType type{gx.vtxDesc[attribute]};
    if (type != GX_NONE) Append(layout, GXAttr{attribute}, type, gx.vtxAttrFmt[format][attribute]);
  }
  generation = gx.vtxStateGeneration;
  return layout;
}

}  // namespace KelvaneDlVertices
