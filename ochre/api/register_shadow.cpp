/*
 * Keeps the producer's record of the console's registers and turns postponed changes into
 * commands. Setters change g_shadow and either write the word themselves or set a bit in
 * dirtyFlags; write_dirty_state later runs the step for each bit and clears them. Texture
 * coordinate scales and the indirect mask are not set by one call but derived from the texture,
 * stage and order words in the record. Those words must therefore be up to date in g_shadow,
 * though not necessarily written, when the steps run.
 */
#include "ochre/api/register_shadow.h"

#include <algorithm>

#include "ochre/stream/stream_writer.h"

namespace ochre::gx {
namespace {

using fifo::write_bp;
using fifo::write_cp;

// Registers `first`, `first` + `step`, ...
template <size_t Count>
void Number(std::array<u32, Count>& words, u32 first, u32 step = 1) {
  // With first 0x30 and step 2 the words get registers 0x30, 0x32, 0x34 and so on, which leaves
  // the odd numbers to the T scales.
  for (u32 i = 0; i < Count; ++i) words[i] = (first + i * step) << 24;
}

// Each indirect stage takes six bits of the order word, three for the map and three for the
// coordinate. Stage 1 has its map at bit 6 and its coordinate at bit 9.
u32 IndirectMap(u32 stage) { return get_bits(g_shadow.indirectOrder, 6 * stage, 3); }
// The field can express up to 7, but four stages of six bits already fill the 24 bits below the
// register number.
u32 IndirectStageCount() { return std::min(get_bits(g_shadow.generalMode, 16, 3), 4u); }

// Texture coordinates count texels, so their scale is the size of the texture they are used with.
void WriteTexCoordScale(u32 map, u32 coord) {
  if (g_shadow.manualScaleMask >> coord & 1) return;
  const u32 image = g_shadow.texImage0[map & 7];
  const u32 mode = g_shadow.texMode0[map & 7];
  u32& scaleS = g_shadow.texCoordScaleS[coord];
  u32& scaleT = g_shadow.texCoordScaleT[coord];
  // The image word holds width and height less one, the same form that the scale register takes,
  // so a 256 texel width is copied as 255.
  set_bits(scaleS, 0, 16, get_bits(image, 0, 10));
  set_bits(scaleT, 0, 16, get_bits(image, 10, 10));
  set_bits(scaleS, 16, 1, get_bits(mode, 0, 2) == GX_REPEAT);
  set_bits(scaleT, 16, 1, get_bits(mode, 2, 2) == GX_REPEAT);
  write_bp(scaleS);
  write_bp(scaleT);
}

void WriteTexCoordScales() {
  if (g_shadow.manualScaleMask == 0xFF) return;
  // Indirect stages go first. A coordinate that an ordinary stage also uses is written again
  // below, so the ordinary stage's texture decides its scale.
  for (u32 stage = 0; stage < IndirectStageCount(); ++stage) {
    WriteTexCoordScale(IndirectMap(stage), get_bits(g_shadow.indirectOrder, 6 * stage + 3, 3));
  }
  // The field holds the number of stages less one, so at least one stage is visited.
  const u32 stages = get_bits(g_shadow.generalMode, 10, 4) + 1;
  for (u32 stage = 0; stage < stages; ++stage) {
    // Only the flag is stripped: a stage that has a map but does not sample it still sets the
    // scale of its coordinate.
    const u32 map = g_shadow.stageTexMap[stage] & ~kTexMapDisabled;
    if (map == GX_TEXMAP_NULL || !(g_shadow.stageTexCoordMask >> stage & 1)) continue;
    // One order word serves two stages, with the coordinate of the odd one at bit 15. Stage 5 is
    // read from word 2 at bit 15.
    WriteTexCoordScale(map, get_bits(g_shadow.tevOrder[stage / 2], stage % 2 == 0 ? 3 : 15, 3));
  }
}

void WriteIndirectMask() {
  u32 mask = 0;
  for (u32 stage = 0; stage < IndirectStageCount(); ++stage) mask |= 1u << IndirectMap(stage);
  // An unchanged mask is not sent again, since flush_texture_state uses a write of this register
  // to wait.
  if (mask == get_bits(g_shadow.indirectMask, 0, 8)) return;
  set_bits(g_shadow.indirectMask, 0, 8, mask);
  write_bp(g_shadow.indirectMask);
}

void WriteVertexDescriptor() {
  write_cp(fifo::kCpVertexDescriptorLow, g_shadow.vcd[0]);
  write_cp(fifo::kCpVertexDescriptorHigh, g_shadow.vcd[1]);
  fifo::note_vcd_emitted();

  const auto present = [](u32 attr) {
    return decode_descriptor(g_shadow.vcd, attr) != GX_NONE ? 1u : 0u;
  };
  u32 texCoords = 0;
  for (u32 attr = GX_VA_TEX0; attr <= GX_VA_TEX7; ++attr) texCoords += present(attr);
  const u32 normals = g_shadow.hasBinormals ? 2 : g_shadow.hasNormals ? 1 : 0;
  // The transform unit is told how many colours, normals and coordinates arrive with a vertex. One
  // colour, a plain normal and two coordinates give 1 | 1 << 2 | 2 << 4, which is 0x25.
  fifo::write_xf(fifo::kXfVertexContents,
                 (present(GX_VA_CLR0) + present(GX_VA_CLR1)) | normals << 2 | texCoords << 4);
}

void WriteVertexFormats() {
  constexpr u8 kRegisters[] = {fifo::kCpVertexFormatA, fifo::kCpVertexFormatB,
                               fifo::kCpVertexFormatC};
  // Only formats marked in dirtyVatMask are sent, each as three words whose registers are the
  // family's base plus the format number.
  for (u32 format = 0; format < GX_MAX_VTXFMT; ++format) {
    if (!(g_shadow.dirtyVatMask >> format & 1)) continue;
    for (u32 word = 0; word < 3; ++word)
      write_cp(u8(kRegisters[word] + format), g_shadow.vat[format][word]);
    fifo::note_vat_emitted(format);
  }
  g_shadow.dirtyVatMask = 0;
}

}  // namespace

GXData g_shadow;
GXData g_savedShadow;

GXData::GXData()
    : lineAndPointSize(0x22u << 24),
      scissorTopLeft(0x20u << 24),
      scissorBottomRight(0x21u << 24),
      indirectOrder(0x27u << 24),
      indirectMask(0x0F0000FF),  // not what any state asks for: the first change is written
      blendControl(0x41u << 24),
      constAlpha(0x42u << 24),
      zMode(0x40u << 24),
      peControl(0x43u << 24),
      generalMode(0) {
  Number(texCoordScaleS, 0x30, 2);
  Number(texCoordScaleT, 0x31, 2);
  Number(tevOrder, 0x28);
  Number(indirectScale, 0x25);
  Number(tevColorEnv, 0xC0, 2);
  Number(tevAlphaEnv, 0xC1, 2);
  Number(tevKonstSel, 0xF6);
  stageTexMap.fill(GX_TEXMAP_NULL);
}

void write_dirty_state() {
  // A step may mark a later one.
  if (g_shadow.dirtyFlags & kDirtyTexCoordScale) WriteTexCoordScales();
  if (g_shadow.dirtyFlags & kDirtyIndirectMask) WriteIndirectMask();
  if (g_shadow.dirtyFlags & kDirtyGeneralMode) write_bp(g_shadow.generalMode);
  if (g_shadow.dirtyFlags & kDirtyVertexDescriptor) WriteVertexDescriptor();
  if (g_shadow.dirtyFlags & kDirtyVertexFormats) WriteVertexFormats();
  // The flags are cleared together at the end, so a step may only mark one that comes after it. A
  // mark for an earlier step would be lost here.
  g_shadow.dirtyFlags = 0;
}

// The write is made even if the mask has not changed, because it is wanted for its effect and not
// for its value.
void flush_texture_state() { write_bp(g_shadow.indirectMask); }

}  // namespace ochre::gx
