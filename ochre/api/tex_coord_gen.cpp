// Texture-coordinate generation, and the sizes of lines and points.
#include <array>

#include "gx/gx_transform.h"
#include "ochre/api/matrix_index.h"
#include "ochre/api/register_shadow.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

namespace {

// Which row of the vertex is the source, and whether all three of its components count.
u32 SourceBits(GXTexGenSrc source) {
  // Set for the sources that supply x, y and z; colours and texture coordinates leave it clear.
  constexpr u32 kThreeComponents = 0x4;
  const auto row = [](u32 index) { return index << 7; };
  switch (source) {
    case GX_TG_POS: return kThreeComponents | row(0);
    case GX_TG_NRM: return kThreeComponents | row(1);
    case GX_TG_BINRM: return kThreeComponents | row(3);
    case GX_TG_TANGENT: return kThreeComponents | row(4);
    case GX_TG_COLOR0:
    case GX_TG_COLOR1: return row(2);
    // Texture coordinates follow from row 5, so GX_TG_TEX2 gives row 7. Sources past GX_TG_TEX7
    // fall back to row 5; for the bump types GeneratorWord encodes the actual source coordinate
    // separately.
    default: return source <= GX_TG_TEX7 ? row(5 + source - GX_TG_TEX0) : row(5);
  }
}

u32 GeneratorWord(GXTexGenType type, GXTexGenSrc source) {
  constexpr u32 kThreeRows = 0x2;
  const u32 bits = SourceBits(source);
  switch (type) {
    case GX_TG_MTX3x4: return bits | kThreeRows;
    case GX_TG_MTX2x4: return bits;
    // The constants already contain the colour row, 2 << 7 = 0x100, so only the component bit is
    // taken from bits.
    case GX_TG_SRTG: return (bits & 0x4) | (source == GX_TG_COLOR1 ? 0x130 : 0x120);
    default: break;
  }
  if (type > GX_TG_SRTG) return 0;
  // Bump types put the light number at bit 15 and the source coordinate at bit 12: GX_TG_BUMP2
  // from GX_TG_TEXCOORD1 adds 0x10000 and 0x1000.
  return bits | 0x10 | (type - GX_TG_BUMP0) << 15 | (source - GX_TG_TEXCOORD0) << 12;
}

}  // namespace

// Sends the shadow word that holds matrix field index, so the caller must update the shadow first.
// Field 0 is the current position matrix, and 1 to 8 belong to texture coordinates 0 to 7; fields
// above 4 are in the second word. Both CP and XF keep a copy and must get the same value.
void ochre::gx::write_matrix_index(u32 index) {
  const bool second = index > 4;
  const u32 word = second ? g_shadow.matrixIndexB : g_shadow.matrixIndexA;
  fifo::write_cp(second ? fifo::kCpMatrixIndexB : fifo::kCpMatrixIndexA, word);
  fifo::write_xf(second ? fifo::kXfMatrixIndexB : fifo::kXfMatrixIndexA, word);
}

void GXSetNumTexGens(u8 count) {
  // The count goes to two places: the general mode register, deferred by the dirty flag, and XF,
  // written at once.
  set_bits(g_shadow.generalMode, 0, 4, count);
  g_shadow.dirtyFlags |= kDirtyGeneralMode;
  fifo::write_xf(fifo::kXfNumTexGens, count);
}

void GXSetTexCoordGen2(GXTexCoordID coord, GXTexGenType type, GXTexGenSrc source, u32 matrix,
                       bool normalize, u32 postMatrix) {
  fifo::write_xf(u16(fifo::kXfTexGen0 + coord), GeneratorWord(type, source));
  fifo::write_xf(u16(fifo::kXfPostTexGen0 + coord),
                 ((postMatrix - GX_PTTEXMTX0) & ~0x100u) | u32{normalize} << 8);
  if (coord < 4) {
    // The position matrix occupies the low six bits of the first word, so coordinate 0 starts at
    // bit 6. Coordinate 5 goes to bits 6 to 11 of the second word.
    set_bits(g_shadow.matrixIndexA, 6 + 6 * coord, 6, matrix);
  } else {
    set_bits(g_shadow.matrixIndexB, 6 * (coord - 4), 6, matrix);
  }
  write_matrix_index(coord + 1);
}

void GXSetLineWidth(u8 width, u32 texOffset) {
  // Line width and point size share one word with their texture offsets; each setter changes its
  // own fields and resends the whole.
  set_bits(g_shadow.lineAndPointSize, 0, 8, width);
  set_bits(g_shadow.lineAndPointSize, 16, 3, texOffset);
  fifo::write_bp(g_shadow.lineAndPointSize);
}
void GXGetLineWidth(u8* width, u32* texOffset) {
  *width = u8(get_bits(g_shadow.lineAndPointSize, 0, 8));
  *texOffset = get_bits(g_shadow.lineAndPointSize, 16, 3);
}

void GXSetPointSize(u8 size, u32 texOffset) {
  set_bits(g_shadow.lineAndPointSize, 8, 8, size);
  set_bits(g_shadow.lineAndPointSize, 19, 3, texOffset);
  fifo::write_bp(g_shadow.lineAndPointSize);
}
void GXGetPointSize(u8* size, u32* texOffset) {
  *size = u8(get_bits(g_shadow.lineAndPointSize, 8, 8));
  *texOffset = get_bits(g_shadow.lineAndPointSize, 19, 3);
}

void GXEnableTexOffsets(GXTexCoordID coord, bool line, bool point) {
  u32& scale = g_shadow.texCoordScaleS[coord];
  // Only the two offset switches change; the other bits of the coordinate's scale word are sent
  // again as they stand.
  set_bits(scale, 18, 1, line);
  set_bits(scale, 19, 1, point);
  fifo::write_bp(scale);
}
