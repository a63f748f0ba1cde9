// How the vertices of the engine's debug shapes are laid out. The arrays are its own.
#include <vector>

#include "drifmoor/engine/functions.h"
#include "drifmoor/gx/functions.h"
#include "gx/gx_enums.h"

namespace {

// One part of a vertex. An array address other than 0 means that vertices carry an index into that
// array.
struct ShapeAttribute {
  u32 attribute;
  u32 count, type, fraction;
  u32 array = 0, stride = 0;  // 0: the values themselves
};

constexpr ShapeAttribute kPosition{GX_VA_POS, GX_POS_XYZ, GX_F32, 0};
constexpr ShapeAttribute kNormal{GX_VA_NRM, GX_NRM_XYZ, GX_F32, 0};
constexpr ShapeAttribute kColor{GX_VA_CLR0, GX_CLR_RGBA, GX_RGBA8, 0};
constexpr ShapeAttribute kTexture{GX_VA_TEX0, GX_TEX_ST, GX_F32, 0};

// With 14 fraction bits 0x4000 is 1.0, and values reach from -2 to just below 2. The stride is 4
// for two coordinates and 6 for three.
constexpr ShapeAttribute PositionsOf(u32 count, u32 array, u32 stride) {
  return {GX_VA_POS, count, GX_S16, 14, array, stride};
}
constexpr ShapeAttribute NormalsOf(u32 array) {
  return {GX_VA_NRM, GX_NRM_XYZ, GX_S16, 14, array, 6};
}
// Pairs of whole numbers from 0 to 255, hence the stride of 2.
constexpr ShapeAttribute SmallOf(u32 attribute, u32 count, u32 array) {
  return {attribute, count, GX_U8, 0, array, 2};
}

constexpr u32 kSmallArray = 0x80388BC0, kOtherSmallArray = 0x80388BE0;
constexpr ShapeAttribute kFlat = PositionsOf(GX_POS_XY, 0x80257520, 4);
constexpr ShapeAttribute kFlatNormal = NormalsOf(0x80388B80);

// The game's state number is the index, so entries must keep their places, even those that are
// alike.
const std::vector<ShapeAttribute> kShapes[] = {
    {PositionsOf(GX_POS_XYZ, 0x802574A0, 6), NormalsOf(0x802574E0)},
    {kPosition},
    {kPosition, kNormal},
    {kPosition, kNormal},
    {kPosition, kNormal},
    {kPosition, kNormal},
    {kPosition, kNormal, kColor},
    {kFlat, kFlatNormal, kTexture},
    {kFlat, kFlatNormal},
    {PositionsOf(GX_POS_XYZ, 0x80257540, 6), NormalsOf(0x80388BA0), kTexture},
    {SmallOf(GX_VA_POS, GX_POS_XY, kSmallArray), SmallOf(GX_VA_TEX0, GX_TEX_ST, kOtherSmallArray)},
    {SmallOf(GX_VA_POS, GX_POS_XY, kOtherSmallArray),
     SmallOf(GX_VA_TEX0, GX_TEX_ST, kOtherSmallArray)},
    {SmallOf(GX_VA_POS, GX_POS_XY, kSmallArray)},
    {SmallOf(GX_VA_POS, GX_POS_XY, kOtherSmallArray)},
};

}  // namespace

void EGG__DrawGX__SetVtxState_HLE(u32 state) {
  // Must come first, or parts of the shape before would stay switched on. An unknown state ends
  // with none at all.
  GX__ClearVtxDesc_8016dc34();
  if (state >= std::size(kShapes)) return;
  for (const auto& [attribute, count, type, fraction, array, stride] : kShapes[state]) {
    // An indexed part takes one byte in each vertex, whatever the size of its values.
    GX__SetVtxDesc_8016d3a4(attribute, array != 0 ? GX_INDEX8 : GX_DIRECT);
    GX__SetVtxAttrFmt_8016dc68(GX_VTXFMT0, attribute, count, type, fraction);
    if (array != 0) GX__SetArray_8016e1c4(attribute, array, stride);
  }
}
