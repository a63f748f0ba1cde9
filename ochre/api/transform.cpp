// Matrices, projection, viewport, scissor and culling.
#include <algorithm>
#include <array>

#include "gx/gx_transform.h"
#include "ochre/api/matrix_index.h"
#include "ochre/api/register_shadow.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

namespace {

// Added to viewport and scissor positions on their way to the registers; GXGetScissor takes it off
// again.
constexpr u32 kBias = fifo::kCoordinateBias;
// The largest 24-bit depth, 2^24 - 1; the API's depths run from 0 to 1.
constexpr f32 kMaxDepth = 16777215;

void WriteMatrix(u32 address, const f32 matrix[3][4], u32 rows, u32 columns) {
  // The header announces how many values follow, so the loops must write exactly rows * columns of
  // them. With three columns, as for normals, the translation is left out.
  fifo::write_xf_header(u16(address), rows * columns);
  for (u32 row = 0; row < rows; ++row) {
    for (u32 column = 0; column < columns; ++column) fifo::write_f32(matrix[row][column]);
  }
}

void WriteProjection() {
  // Six floats and then the type as an integer make up the seven announced words.
  fifo::write_xf_header(fifo::kXfProjection, 7);
  for (const f32 value : g_shadow.projection) fifo::write_f32(value);
  fifo::write_u32(g_shadow.projectionType);
}

// The hardware has the two one-sided modes the other way round.
u32 SwapSides(u32 mode) { return mode == 1 ? 2 : mode == 2 ? 1 : mode; }

}  // namespace

// The id counts rows of four floats, so id 3 starts at address 12.
void GXLoadPosMtxImm(const f32 matrix[3][4], u32 id) { WriteMatrix(4 * id, matrix, 3, 4); }
// Normal matrices have rows of three floats from 0x400 on, so the same id 3 starts at 0x409.
void GXLoadNrmMtxImm(const f32 matrix[3][4], u32 id) { WriteMatrix(0x400 + 3 * id, matrix, 3, 3); }
void GXLoadTexMtxImm(const f32 matrix[3][4], u32 id, GXTexMtxType type) {
  // Post-transform matrices lie in a second area: id 64 starts at 0x400 + 256 = 0x500, while an
  // ordinary id 30 starts at 120.
  WriteMatrix((id < GX_PTTEXMTX0 ? 0 : 0x400) + 4 * id, matrix, type == GX_MTX2x4 ? 2 : 3, 4);
}

void GXSetCurrentMtx(u32 id) {
  set_bits(g_shadow.matrixIndexA, 0, 6, id);
  write_matrix_index(0);
}

void GXSetProjection(const f32 m[4][4], GXProjectionType type) {
  // Besides the diagonal, an orthographic matrix uses the translation column and a perspective one
  // the z column, so six numbers are enough for either.
  const u32 column = type == GX_ORTHOGRAPHIC ? 3 : 2;
  g_shadow.projectionType = type;
  g_shadow.projection = {m[0][0], m[0][column], m[1][1], m[1][column], m[2][2], m[2][3]};
  WriteProjection();
}

// Takes seven floats in the layout that GXGetProjectionv writes: first the type, zero for
// perspective, then the six matrix entries.
void GXSetProjectionv(const f32* values) {
  g_shadow.projectionType = values[0] != 0 ? GX_ORTHOGRAPHIC : GX_PERSPECTIVE;
  std::copy_n(values + 1, 6, g_shadow.projection.begin());
  WriteProjection();
}

void GXGetProjectionv(f32* values) {
  values[0] = g_shadow.projectionType != GX_PERSPECTIVE ? 1.0f : 0.0f;
  std::copy_n(g_shadow.projection.begin(), 6, values + 1);
}

// Computes on the CPU where a point lands on the screen, from the caller's matrices and not from
// the shadow. p has the seven-float layout of GXGetProjectionv, and viewport the six floats of
// GXGetViewportv.
void GXProject(f32 x, f32 y, f32 z, const f32 m[3][4], const f32* p, const f32* viewport,
               f32* screenX, f32* screenY, f32* screenZ) {
  std::array<f32, 3> eye;
  for (u32 row = 0; row < 3; ++row)
    eye[row] = m[row][0] * x + m[row][1] * y + m[row][2] * z + m[row][3];
  const bool perspective = p[0] == 0;
  // The second entry of each row belongs to z in perspective and to the constant 1 otherwise,
  // matching the column that GXSetProjection picks.
  const f32 depth = perspective ? eye[2] : 1;
  const f32 w = perspective ? -1 / eye[2] : 1;
  const f32 clipX = p[1] * eye[0] + p[2] * depth;
  const f32 clipY = p[3] * eye[1] + p[4] * depth;
  const f32 clipZ = p[5] * eye[2] + p[6];
  // After the division, x from -1 to 1 spans the width, y is flipped because screen lines run
  // downwards, and z from -1 to 0 spans nearZ to farZ. In a 640x480 viewport at the origin, x = 0
  // and y = 1 give 320 and 0.
  const auto& [left, top, width, height, nearZ, farZ] =
      reinterpret_cast<const f32(&)[6]>(*viewport);
  *screenX = (w * width * clipX + width) * 0.5f + left;
  *screenY = (height - height * w * clipY) * 0.5f + top;
  *screenZ = (farZ - nearZ) * w * clipZ + farZ;
}

void GXSetViewport(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ) {
  GXSetViewportJitter(left, top, width, height, nearZ, farZ, 1);
}

void GXSetViewportJitter(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ, u32 field) {
  if (field == 0) top -= 0.5f;  // the other field lies half a line higher
  // The shadow keeps the top after the half-line shift, so GXGetViewportv returns the shifted
  // value.
  g_shadow.viewport = {left, top, width, height, nearZ, farZ};
  fifo::write_xf_header(fifo::kXfViewport, 6);
  // Three scales come first, then three offsets to the centre and the far depth. For 640x480 at
  // the origin the scales are 320 and -240, and the offsets are the bias plus 320 and plus 240.
  for (const f32 value :
       {width * 0.5f, -height * 0.5f, farZ * kMaxDepth - nearZ * kMaxDepth,
        left + f32(kBias) + width * 0.5f, height * 0.5f + (f32(kBias) + top), farZ * kMaxDepth}) {
    fifo::write_f32(value);
  }
}

void GXGetViewportv(f32* values) { std::copy_n(g_shadow.viewport.begin(), 6, values); }

void GXSetZScaleOffset(f32 scale, f32 offset) {
  fifo::write_xf_header(fifo::kXfViewport + 2, 1);
  fifo::write_f32(offset * kMaxDepth);
  fifo::write_xf_header(fifo::kXfViewport + 5, 1);
  fifo::write_f32(scale * kMaxDepth + 1);
}

void GXSetScissor(u32 left, u32 top, u32 width, u32 height) {
  // Top is in the low half and left from bit 12. The lower right corner is inclusive, hence the -
  // 1: a width of 640 from 0 ends at 639 plus the bias. The top byte of each word stays as it is.
  set_bits(g_shadow.scissorTopLeft, 0, 24, (top + kBias) | (left + kBias) << 12);
  set_bits(g_shadow.scissorBottomRight, 0, 24,
           (top + height + kBias - 1) | (left + width + kBias - 1) << 12);
  fifo::write_bp(g_shadow.scissorTopLeft);
  fifo::write_bp(g_shadow.scissorBottomRight);
}

void GXGetScissor(u32* left, u32* top, u32* width, u32* height) {
  // Both x and the right edge still contain the bias, so it cancels out of the width; the + 1
  // undoes the inclusive edge.
  const u32 x = get_bits(g_shadow.scissorTopLeft, 12, 11);
  const u32 y = get_bits(g_shadow.scissorTopLeft, 0, 11);
  *left = x - kBias;
  *top = y - kBias;
  *width = get_bits(g_shadow.scissorBottomRight, 12, 11) - x + 1;
  *height = get_bits(g_shadow.scissorBottomRight, 0, 11) - y + 1;
}

void GXSetScissorBoxOffset(s32 x, s32 y) {
  // The offset is set directly in the decoder's state, so commands already queued must be decoded
  // first, or they would see the new value.
  fifo::drain();
  g_gxState.scissorOffsetX = x;
  g_gxState.scissorOffsetY = y;
  // The register counts in steps of two pixels, while the state above keeps the exact offset.
  const auto field = [](s32 value) { return (u32(value) + kBias) >> 1 & 0x3FF; };
  fifo::write_bp(0x59000000 | field(x) | field(y) << 10);
}

void GXSetCullMode(GXCullMode mode) {
  set_bits(g_shadow.generalMode, 14, 2, SwapSides(mode));
  g_shadow.dirtyFlags |= kDirtyGeneralMode;
}
// Swapping the sides twice gives the original mode, so the same function serves both ways.
void GXGetCullMode(GXCullMode* mode) {
  *mode = GXCullMode{SwapSides(get_bits(g_shadow.generalMode, 14, 2))};
}

void GXSetClipMode(u32 mode) { fifo::write_xf(0x1005, mode); }

void GXSetCoPlanar(bool enable) {
  set_bits(g_shadow.generalMode, 19, 1, enable);
  fifo::write_bp(0xFE080000);  // of the next register only this bit
  // The mask lets only bit 19 through, so other pending changes in generalMode still depend on
  // their dirty flag.
  fifo::write_bp(g_shadow.generalMode);
}
