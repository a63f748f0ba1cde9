/*
 * Draws a unit sphere as `major` strips around the z axis. SphereLayout saves the game's vertex
 * layout, sets its own for the draws and restores the old one when it goes out of scope.
 */
#include <algorithm>
#include <cmath>

#include "bridge/hle_gx_state.h"
#include "bridge/renderer_frame.h"
#include "drifmoor/gx/functions.h"
#include "gx/gx_vertex.h"

namespace {

constexpr u32 kFormat = GX_VTXFMT3;

void SetLayout(const std::array<u32, GX_VA_MAX_ATTR>& descriptor,
               const HleGxState::AttributeFormats& format) {
  GX__ClearVtxDesc_8016dc34();
  // Clearing came first, so attributes with GX_NONE need no call, but formats are written for all,
  // present or not.
  for (u32 attribute = GX_VA_PNMTXIDX; attribute <= GX_VA_TEX7; ++attribute) {
    if (descriptor[attribute] != GX_NONE) GX__SetVtxDesc_8016d3a4(attribute, descriptor[attribute]);
    const auto& [count, type, fraction] = format[attribute];
    GX__SetVtxAttrFmt_8016dc68(kFormat, attribute, count, type, fraction);
  }
}

// The game's layout comes back at the end.
class SphereLayout {
 public:
  explicit SphereLayout(bool textured) {
    std::array<u32, GX_VA_MAX_ATTR> descriptor{};
    HleGxState::AttributeFormats format = format_;
    descriptor[GX_VA_POS] = descriptor[GX_VA_NRM] = GX_DIRECT;
    format[GX_VA_POS] = {GX_POS_XYZ, GX_F32, 0};
    format[GX_VA_NRM] = {GX_NRM_XYZ, GX_F32, 0};
    if (textured) {
      descriptor[GX_VA_TEX0] = GX_DIRECT;
      format[GX_VA_TEX0] = {GX_TEX_ST, GX_F32, 0};
    }
    SetLayout(descriptor, format);
  }
  ~SphereLayout() { SetLayout(descriptor_, format_); }

 private:
  // Members are copied before the constructor's body runs, hence before SetLayout changes the
  // global state they come from.
  const std::array<u32, GX_VA_MAX_ATTR> descriptor_ = g_hleGxState.vtxDesc;
  const HleGxState::AttributeFormats format_ = g_hleGxState.vtxAttrFmt[kFormat];
};

}  // namespace

// Strips from pole to pole.
void GX__DrawSphere_80172a30(u32 major, u32 minor) {
  constexpr f32 kPi = 3.1415927f;
  constexpr u32 kMostColumns = 0x7FFE;  // a draw has 16 bits for its vertices
  // 2 * 0x7FFE + 2 is 65534, which still fits in 16 bits.
  minor = std::min(minor, kMostColumns);
  EnsureOchreFrameActive();
  // Must be read before SphereLayout replaces the descriptors.
  const bool textured = g_hleGxState.vtxDesc[GX_VA_TEX0] != GX_NONE;
  const SphereLayout layout(textured);
  const f32 step = kPi / static_cast<f32>(major);
  const auto column = [&](u32 j) { return static_cast<f32>(j) / static_cast<f32>(minor); };
  const auto vertex = [&](u32 i, u32 j) {
    const f32 phi = static_cast<f32>(i) * step, theta = column(j) * 2 * kPi;
    const f32 x = std::cos(theta) * std::sin(phi), y = std::sin(theta) * std::sin(phi);
    // With radius 1 the position is also the normal.
    GXPosition3f32(x, y, std::cos(phi));
    GXNormal3f32(x, y, std::cos(phi));
    if (textured) GXTexCoord2f32(column(j), static_cast<f32>(i) / static_cast<f32>(major));
  };
  for (u32 i = 0; i < major; ++i) {
    // Each strip has two vertices per column edge: major 4 and minor 8 give 4 strips of 18.
    GXBegin(GX_TRIANGLESTRIP, GXVtxFmt{kFormat}, static_cast<u16>(2 * minor + 2));
    // The last column repeats the first one's place to close the seam, but with texture coordinate
    // 1 instead of 0.
    for (u32 j = 0; j <= minor; ++j) {
      vertex(i + 1, j);
      vertex(i, j);
    }
    GXEnd();
  }
}
