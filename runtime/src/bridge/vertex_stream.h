// Draws whose vertices hold indices, handed to the renderer attribute by attribute. The arrays are
// read here, so the renderer only ever sees direct data.
//
// A vertex may arrive over any number of writes: g_hleGxState keeps the place.
//
// Threads: the decoding one. Reads of guest arrays may throw Memory::AccessViolation.
#pragma once

#include "bridge/hle_gx_state.h"

namespace GxStream {

// Call while a draw is open: begins it when needed and takes as many vertices from the pending bytes
// as are complete. Closes the draw behind its last vertex; packets that follow stay pending.
void StreamOpenDraw();

struct OchreVtxPublishOptions {
  bool includeNbt;
  s32 firstAttr;
  s32 lastAttr;
  bool operator==(const OchreVtxPublishOptions&) const = default;
};
inline constexpr OchreVtxPublishOptions kPublishWholeVertex{false, 0, 25};

// Tells the renderer the current layout, with indexed attributes as direct ones. Does nothing when
// it knows already.
void PublishOchreVtxState(GXVtxFmt format, OchreVtxPublishOptions options);

f32 ReadArrayComp(u32 guestAddress, GXCompType type, u8 frac);
f32 ConvertCompToFloat(u32 raw, GXCompType type, u8 frac);

// The normal, the binormal and the tangent, each behind its own index.
void SubmitIndexedNormalNBT3(u32 normal, u32 binormal, u32 tangent, const VtxAttrFmt& format);

}  // namespace GxStream

// One attribute of the current vertex. `raw`: its components as they stood in the stream, or null.
void SubmitAttribute(GXAttr attribute, const f32 components[9], const VtxAttrFmt& format,
                     const u32* raw);
void SubmitIndexedAttribute(GXAttr attribute, u32 index);
