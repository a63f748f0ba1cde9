// Viewport, scissor, projection, matrices and lights.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <optional>

#include "bridge/hle_gx_state.h"
#include "diagnostics/memory_error_log.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/gx/guest_values.h"
#include "drifmoor/gx/library_state.h"

namespace {

// The highest 24-bit depth, 2^24 - 1, which an f32 still holds exactly.
constexpr f32 kMaxDepth = 16'777'215;

// As the game set it. The renderer's copy lies half a line higher for one of the two fields.
f32 g_viewport[6] = {};

// Carries out what needs guest memory. Where there is none, the game goes on without.
template <typename Body>
void WithGuestMemory(Body body) {
  // A violation leaves the body where it happens. If a matrix can't be read as an argument, the
  // renderer's call isn't made; a store of several floats may stay half done.
  try {
    body();
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("gx", "GX guest pointer", violation);
  }
}

// Nothing when the game has set no array, or one that doesn't reach so far.
std::optional<u32> ArrayElement(GXAttr attribute, u32 index) {
  const HleGxState::Array& array = g_hleGxState.arrays[attribute];
  // Worked out in 64 bits, so that a large index can't wrap round to a low address. Base
  // 0x80001000, stride 48 and index 2 give 0x80001060.
  const u64 address = array.base + u64{index} * array.stride;
  if (array.base == 0 || array.stride == 0 || address > 0xFFFFFFFF) return std::nullopt;
  return static_cast<u32>(address);
}

template <u32 Count>
void StoreFloats(u32 address, const f32 (&values)[Count]) {
  for (u32 i = 0; i < Count; ++i) Field<f32>{address + i* 4} = values[i];
}

// Packs y into bits 0 to 10 and x into bits 12 to 22, and keeps the rest of the word. Both at 342
// give 0x156156.
u32 Corner(u32 word, u32 x, u32 y) { return WithBits(WithBits(word, 0, 11, y), 12, 11, x); }

}  // namespace

void GX__SetViewport_801733b4(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ) {
  // Field 1 is the one without the half-line shift.
  GX__SetViewportJitter_80173378(left, top, width, height, nearZ, farZ, 1);
}
void GX__SetViewportJitter_80173378(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ,
                                    u32 field) {
  // Kept before the shift, so that GXGetViewportv returns the game's own top for either field.
  std::ranges::copy(std::array{left, top, width, height, nearZ, farZ}, g_viewport);
  GXSetViewportJitter(left, top, width, height, nearZ, farZ, field);
}
void GX__GetViewportv_801733e0(u32 target) {
  if (target != 0) WithGuestMemory([&] { StoreFloats(target, g_viewport); });
}

void GX__SetZScaleOffset_80173400(f32 scale, f32 offset) {
  GXSetZScaleOffset(scale, offset);
  WithGxData([&](GuestGxData gx) {
    gx.DepthOffset() = offset * kMaxDepth;
    // A scale of 1 gives exactly 16777216. The fused form rounds once, after the addition.
    gx.DepthScale() = std::fma(scale, kMaxDepth, 1.0f);
    gx.DirtyState() = gx.DirtyState() | 0x10000000;
  });
}

void GX__SetScissor_80173430(u32 left, u32 top, u32 width, u32 height) {
  GXSetScissor(left, top, width, height);
  WithGxData([&](GuestGxData gx) {
    // The registers count from 342 above and to the left of the screen, so a scissor at 0, 0 is
    // stored as 342, 342.
    gx.ScissorTopLeft() = Corner(gx.ScissorTopLeft(), left + 342, top + 342);
    // The last pixel inside, hence 341: a width of 640 from 0 ends at 981, not 982.
    gx.ScissorBottomRight() =
        Corner(gx.ScissorBottomRight(), left + width + 341, top + height + 341);
    gx.PendingWrites() = 0;
  });
}

void GX__SetScissorBoxOffset_801734e0(u32 x, u32 y) {
  PlainCall(GXSetScissorBoxOffset, x, y);
  NoteRegistersWritten();
}

void GX__SetProjection_8017301c(u32 matrix, u32 type) {
  WithGuestMemory([&] { GXSetProjection(GuestMatrix<4, 4>(matrix), GXProjectionType{type}); });
}
void GX__SetProjectionv_80173080(u32 values) {
  WithGuestMemory([&] { GXSetProjectionv(GuestMatrix<1, 7>(values).rows[0]); });
}
void GX__GetProjectionv_801730cc(u32 target) {
  // The renderer fills a host array first, so a bad target can spoil only the store.
  f32 values[7];
  GXGetProjectionv(values);
  WithGuestMemory([&] { StoreFloats(target, values); });
}

void GX__LoadPosMtxImm_8017310c(u32 matrix, u32 id) {
  WithGuestMemory([&] { GXLoadPosMtxImm(GuestMatrix<3, 4>(matrix), id); });
}
void GX__LoadNrmMtxImm_80173188(u32 matrix, u32 id) {
  WithGuestMemory([&] { GXLoadNrmMtxImm(GuestMatrix<3, 4>(matrix), id); });
}
void GX__LoadTexMtxImm_80173234(u32 matrix, u32 id, u32 type) {
  if (matrix == 0) return;
  // A matrix of any other type has two rows. Reading a third could run past the end of the game's
  // data.
  const u32 rows = type == GX_MTX3x4 ? 3 : 2;
  WithGuestMemory(
      [&] { GXLoadTexMtxImm(GuestMatrix<3, 4>(matrix, rows), id, GXTexMtxType{type}); });
}

void GX__LoadPosMtxIndx_8017315c(u32 index, u32 id) {
  // Without a usable array nothing is loaded, and the matrix under this id stays as it was.
  if (const auto matrix = ArrayElement(GX_POS_MTX_ARRAY, index))
    GX__LoadPosMtxImm_8017310c(*matrix, id);
}
void GX__LoadNrmMtxIndx3x3_801731e0(u32 index, u32 id) {
  // Indexed normal matrices are packed 3x3, nine floats in 36 bytes, unlike the 3x4 ones of the
  // immediate call.
  if (const auto matrix = ArrayElement(GX_NRM_MTX_ARRAY, index))
    WithGuestMemory([&] { GXLoadNrmMtxImm(GuestMatrix<3, 4>(*matrix, 3, 3), id); });
}

void GX__LoadLightObjImm_80170320(u32 object, u32 light) {
  // Four vectors of three floats take 48 bytes from offset 16, which ends exactly at 64.
  constexpr u32 kColor = 12, kVectors = 16, kSize = 64;
  // The reads below run outside WithGuestMemory, so the whole object is checked first.
  if (object == 0 || !Memory::Contains(object, kSize)) {
    std::fprintf(stderr, "[gx] %s: invalid GXLightObj @0x%08X\n", "GXLoadLightObjImm", object);
    return;
  }
  // The rows are angle attenuation, distance attenuation, position and direction, in that order.
  const GuestMatrix<4, 3> vectors(object + kVectors);
  GXLightObj host{.color = FromGuest<GXColor>::Convert(object + kColor)};
  for (u32 i = 0; i < 3; ++i) {
    host.angleAttn[i] = vectors.rows[0][i];
    host.distAttn[i] = vectors.rows[1][i];
    host.pos[i] = vectors.rows[2][i];
    host.dir[i] = vectors.rows[3][i];
  }
  GXLoadLightObjImm(&host, light);
}
