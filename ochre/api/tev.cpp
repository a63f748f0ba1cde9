// The colour combiner's stages and colours.
#include "gx/gx_tev.h"
#include "ochre/api/register_shadow.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

namespace {

// Packs one stage's operation into the upper part of its colour or alpha word and sends the whole
// word, inputs included. Operations above GX_TEV_SUB are comparisons: the bias field then holds
// GX_TB_COMPARE as a marker and the scale field holds op >> 1, so the caller's bias and scale are
// ignored.
void SetOp(u32& env, GXTevOp op, GXTevBias bias, GXTevScale scale, bool clamp, GXTevRegID out) {
  const bool compares = op > GX_TEV_SUB;
  set_bits(env, 18, 1, op);
  set_bits(env, 16, 2, compares ? u32{GX_TB_COMPARE} : u32{bias});
  set_bits(env, 20, 2, compares ? op >> 1 : u32{scale});
  set_bits(env, 19, 1, clamp);
  set_bits(env, 22, 2, out);
  fifo::write_bp(env);
}

// A colour spans two neighbouring registers: red and alpha in the even one, blue and green in the
// odd one, so reg 1 goes to 0xE2 and 0xE3. Components may use up to 11 bits each, with the second
// starting at bit 12. Bit 23 holds kind, which tells the constant colours from the combiner's own
// registers at the same addresses.
void WriteColor(u32 reg, u32 kind, u32 r, u32 g, u32 b, u32 a) {
  fifo::write_bp((0xE0 + 2 * reg) << 24 | kind | r | a << 12);
  fifo::write_bp((0xE1 + 2 * reg) << 24 | kind | b | g << 12);
}

u32 RasterizedSelect(GXChannelID channel) {
  switch (channel) {
    case GX_COLOR0:
    case GX_ALPHA0:
    case GX_COLOR0A0: return 0;
    case GX_COLOR1:
    case GX_ALPHA1:
    case GX_COLOR1A1: return 1;
    case GX_ALPHA_BUMP: return 5;
    case GX_ALPHA_BUMPN: return 6;
    // Channels without a code of their own, the null channel among them, end up here.
    default: return 7;
  }
}

// Two stages share a register.
void SetKonst(u32 stage, u32 first, u32 selector) {
  // Each stage's selectors take ten bits above the low four, which GXSetTevSwapModeTable owns.
  // Stage 3 with first = 4 lands in word 1 at bits 14 to 18.
  u32& word = g_shadow.tevKonstSel[stage / 2];
  set_bits(word, first + (stage % 2) * 10, 5, selector);
  fifo::write_bp(word);
}

}  // namespace

void GXSetNumTevStages(u8 count) {
  // The field holds the count less one, so 16 stages fit its four bits. Nothing is sent here; the
  // dirty flag leaves the register to be written later.
  set_bits(g_shadow.generalMode, 10, 4, count - 1u);
  g_shadow.dirtyFlags |= kDirtyGeneralMode;
}

// Sets up a stage from a preset. The combiner computes d + (1 - c) * a + c * b, so GX_MODULATE
// gives texture times colour, and GX_DECAL mixes colour and texture by the texture's alpha. Stage
// 0 has no stage before it and takes the rasterized colour where later stages take the previous
// result.
void GXSetTevOp(u32 stage, GXTevMode mode) {
  const GXTevColorArg color = stage == 0 ? GX_CC_RASC : GX_CC_CPREV;
  const GXTevAlphaArg alpha = stage == 0 ? GX_CA_RASA : GX_CA_APREV;
  switch (mode) {
    case GX_MODULATE:
      GXSetTevColorIn(stage, GX_CC_ZERO, GX_CC_TEXC, color, GX_CC_ZERO);
      GXSetTevAlphaIn(stage, GX_CA_ZERO, GX_CA_TEXA, alpha, GX_CA_ZERO);
      break;
    case GX_DECAL:
      GXSetTevColorIn(stage, color, GX_CC_TEXC, GX_CC_TEXA, GX_CC_ZERO);
      GXSetTevAlphaIn(stage, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, alpha);
      break;
    case GX_BLEND:
      GXSetTevColorIn(stage, color, GX_CC_ONE, GX_CC_TEXC, GX_CC_ZERO);
      GXSetTevAlphaIn(stage, GX_CA_ZERO, GX_CA_TEXA, alpha, GX_CA_ZERO);
      break;
    case GX_REPLACE:
      GXSetTevColorIn(stage, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC);
      GXSetTevAlphaIn(stage, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_TEXA);
      break;
    case GX_PASSCLR:
      GXSetTevColorIn(stage, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, color);
      GXSetTevAlphaIn(stage, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, alpha);
      break;
  }
  // The operation shares a word with the inputs just set, so this second write of each register
  // carries both halves.
  GXSetTevColorOp(stage, GX_TEV_ADD, GX_TB_ZERO, GX_CS_SCALE_1, true, GX_TEVPREV);
  GXSetTevAlphaOp(stage, GX_TEV_ADD, GX_TB_ZERO, GX_CS_SCALE_1, true, GX_TEVPREV);
}

void GXSetTevColorIn(u32 stage, GXTevColorArg a, GXTevColorArg b, GXTevColorArg c,
                     GXTevColorArg d) {
  u32& env = g_shadow.tevColorEnv[stage];
  // Four bits per input, with d lowest and a highest. Only the low 16 bits change, which keeps the
  // operation that SetOp put above them.
  set_bits(env, 0, 16, u32{d} | u32{c} << 4 | u32{b} << 8 | u32{a} << 12);
  fifo::write_bp(env);
}

void GXSetTevAlphaIn(u32 stage, GXTevAlphaArg a, GXTevAlphaArg b, GXTevAlphaArg c,
                     GXTevAlphaArg d) {
  u32& env = g_shadow.tevAlphaEnv[stage];
  // Alpha inputs take three bits each and start at bit 4, because the low four bits hold the swap
  // tables chosen by GXSetTevSwapMode.
  set_bits(env, 4, 12, u32{d} | u32{c} << 3 | u32{b} << 6 | u32{a} << 9);
  fifo::write_bp(env);
}

void GXSetTevColorOp(u32 stage, GXTevOp op, GXTevBias bias, GXTevScale scale, bool clamp,
                     GXTevRegID out) {
  SetOp(g_shadow.tevColorEnv[stage], op, bias, scale, clamp, out);
}
void GXSetTevAlphaOp(u32 stage, GXTevOp op, GXTevBias bias, GXTevScale scale, bool clamp,
                     GXTevRegID out) {
  SetOp(g_shadow.tevAlphaEnv[stage], op, bias, scale, clamp, out);
}

void GXSetTevOrder(u32 stage, u32 coord, u32 map, GXChannelID channel) {
  // The map is kept with its kTexMapDisabled bit, which the register below cannot hold in its
  // three-bit map field.
  g_shadow.stageTexMap[stage] = map;
  const bool hasCoord = coord < GX_MAX_TEXCOORD;
  set_bits(g_shadow.stageTexCoordMask, stage, 1, hasCoord);

  const u32 index = map & ~kTexMapDisabled;
  u32& order = g_shadow.tevOrder[stage / 2];
  // Two stages share an order word, twelve bits apart: stage 3 uses word 1 from bit 12.
  const u32 base = (stage % 2) * 12;
  set_bits(order, base, 3, index < GX_MAX_TEXMAP ? index : 0);
  set_bits(order, base + 3, 3, hasCoord ? coord : 0);
  // A disabled map keeps its number in the word but has this enable bit off. A null map is written
  // as number 0, also with the bit off.
  set_bits(order, base + 6, 1, map != GX_TEXMAP_NULL && !(map & kTexMapDisabled));
  set_bits(order, base + 7, 3, RasterizedSelect(channel));
  fifo::write_bp(order);
  // The pairing of coordinate and map may have changed, so the coordinate scales have to be worked
  // out again.
  g_shadow.dirtyFlags |= kDirtyTexCoordScale;
}

void GXSetTevSwapMode(u32 stage, u32 rasTable, u32 texTable) {
  u32& env = g_shadow.tevAlphaEnv[stage];
  set_bits(env, 0, 2, rasTable);
  set_bits(env, 2, 2, texTable);
  fifo::write_bp(env);
}

void GXSetTevSwapModeTable(u32 table, GXTevColorChan red, GXTevColorChan green, GXTevColorChan blue,
                           GXTevColorChan alpha) {
  // A swap table is split over two konst selector words: table 1 has red and green in word 2, blue
  // and alpha in word 3. Only the low four bits are replaced, so the konst selectors of the stages
  // stay.
  u32& first = g_shadow.tevKonstSel[2 * table];
  set_bits(first, 0, 4, u32{red} | u32{green} << 2);
  fifo::write_bp(first);
  u32& second = g_shadow.tevKonstSel[2 * table + 1];
  set_bits(second, 0, 4, u32{blue} | u32{alpha} << 2);
  fifo::write_bp(second);
}

void GXSetTevColor(GXTevRegID reg, GXColor c) { WriteColor(reg, 0, c.r, c.g, c.b, c.a); }
void GXSetTevColorS10(GXTevRegID reg, GXColorS10 c) {
  // The mask cuts signed values to 11 bits: -1 becomes 0x7FF. Without it the sign bits would spill
  // into the neighbouring component and the register number.
  WriteColor(reg, 0, c.r & 0x7FF, c.g & 0x7FF, c.b & 0x7FF, c.a & 0x7FF);
}
void GXSetTevKColor(GXTevKColorID reg, GXColor c) { WriteColor(reg, 1u << 23, c.r, c.g, c.b, c.a); }
void GXSetTevKColorSel(u32 stage, u32 selector) { SetKonst(stage, 4, selector); }
void GXSetTevKAlphaSel(u32 stage, u32 selector) { SetKonst(stage, 9, selector); }
