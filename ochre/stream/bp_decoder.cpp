/*
 * Turns loads of 24-bit registers into the decoded fields of g_gxState. handle_bp merges each word
 * with the register's shadow, drops repeats, stores the result and hands it to ApplyRegister,
 * which picks a decoder by address. The shadow is written first because some decoders combine two
 * registers and read the other one from there. Decoders then call mark_pipeline_changed or
 * mark_dirty, except where they only record settings for copies or pass a scissor on.
 */
#include "ochre/stream/bp_decoder.h"

#include <array>
#include <bit>
#include <cmath>

#include "ochre/core/log.h"
#include "ochre/pass/viewport_mapping.h"
#include "ochre/sampling/texture_resolve.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/draw_traces.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

// This register holds no state of its own: it selects the bits that the next write may change.
constexpr u32 kWriteMask = 0xFE;
constexpr u32 kInvalidateTextures = 0x66;
constexpr u32 kAllBits = 0xFFFFFF;

// The fields of one register value.
class Bits {
 public:
  explicit Bits(u32 value) : value_(value) {}
  // The count must stay below 32, or the shift is undefined.
  u32 operator()(u32 first, u32 count) const { return value_ >> first & ((1u << count) - 1); }
  bool operator[](u32 bit) const { return value_ >> bit & 1; }
  // Moves the field's top bit to bit 31, then shifts back arithmetically to extend the sign: 0x7FF
  // gives -1, 0x3FF gives 1023. The field must not start above bit 21.
  s32 Signed11(u32 first) const { return s32(value_ << (21 - first)) >> 21; }
  f32 Unit(u32 first) const { return f32((*this)(first, 8)) * kByteToFloat; }
  u32 Value() const { return value_; }

 private:
  u32 value_;
};

// Entries of bpRegs keep the address in their top byte, so it is masked off here.
u32 Shadow(u32 address) { return g_gxState.bpRegs[address] & kAllBits; }

// ---- Generator counts and texture coordinates ----

void SetGeneralMode(Bits value) {
  // The register numbers back and front the other way round from the GX enum, hence a table
  // instead of a cast.
  constexpr u32 kCullModes[] = {GX_CULL_NONE, GX_CULL_BACK, GX_CULL_FRONT, GX_CULL_ALL};
  g_gxState.numTexGens = u8(value(0, 4));
  g_gxState.numChans = u8(value(4, 3));
  // Stored minus one: 0 means one stage, 15 means sixteen.
  g_gxState.numTevStages = u8(value(10, 4) + 1);
  g_gxState.cullMode = kCullModes[value(14, 2)];
  g_gxState.numIndStages = u8(value(16, 3));
  // Two XF registers hold the same counts: their next write is a change, whatever it holds.
  g_gxState.xfRegsWritten[kXfNumChans - kXfRegisters] = false;
  g_gxState.xfRegsWritten[kXfNumTexGens - kXfRegisters] = false;
  mark_pipeline_changed();
}

void SetLineAndPointSize(Bits value) {
  g_gxState.lineSize = value(0, 16);
  g_gxState.lineTexOffset = value(16, 3);
  g_gxState.pointTexOffset = value(19, 3);
  g_gxState.lineHalfAspect = value[22];
  mark_dirty();
}

void SetTexCoordScale(u32 address, Bits value) {
  // Each coordinate has two registers, S in the even and T in the odd one: 0x33 is T of coordinate
  // 1. The line and point flags come with S alone.
  TexCoordScale& scale = g_gxState.texCoordScales[(address - 0x30) / 2];
  if (address % 2 == 0) {
    scale.sizeS = u16(value(0, 16));
    scale.biasS = value[16];
    scale.lineOffset = value[18];
    scale.pointOffset = value[19];
  } else {
    scale.sizeT = u16(value(0, 16));
    scale.biasT = value[16];
  }
  mark_dirty();
}

// Runs when either corner is written and takes both from the shadow, so the corners may arrive in
// any order. They are inclusive and biased: left 342 and right 981 give x 0 and width 640. A right
// edge far enough before the left would give a negative width, which becomes 0.
void ApplyScissor() {
  const Bits topLeft(Shadow(0x20));
  const Bits bottomRight(Shadow(0x21));
  const s32 left = s32(topLeft(12, 11));
  const s32 top = s32(topLeft(0, 11));
  set_logical_scissor({
      .x = left - kCoordinateBias,
      .y = top - kCoordinateBias,
      .width = std::max(s32(bottomRight(12, 11)) - left + 1, 0),
      .height = std::max(s32(bottomRight(0, 11)) - top + 1, 0),
  });
}

void SetScissorOffset(Bits value) {
  // The offset counts in steps of two pixels and includes the bias, so a field of 171 means 0. The
  // logical scissor is then set again with its old rectangle, after both offsets are stored.
  g_gxState.scissorOffsetX = s32(value(0, 10)) * 2 - kCoordinateBias;
  g_gxState.scissorOffsetY = s32(value(10, 10)) * 2 - kCoordinateBias;
  set_logical_scissor(g_gxState.logicalScissor);
}

// ---- Indirect texturing ----

void SetIndirectMatrix(u32 address, Bits value) {
  // Three registers make a matrix, one for each column: 0x0A is column 1 of matrix 1.
  const u32 column = (address - 0x06) % 3;
  IndTexMtx& matrix = g_gxState.indTexMtxs[(address - 0x06) / 3];
  // Signed with ten fraction bits: 0x200 is 0.5 and 0x400 is -1.
  matrix.mtx[0][column] = f32(value.Signed11(0)) * 0x1p-10f;
  matrix.mtx[1][column] = f32(value.Signed11(11)) * 0x1p-10f;
  // The exponent has five bits, two in each of the first columns.
  const u32 mask = (column == 2 ? 1 : 3) << (2 * column);
  // Replaces only this column's share of the exponent and keeps the others. Columns holding 1, 0
  // and 1 give 1 + 0 + 16 = 17, which is exponent 0 after the bias. Until all three are written,
  // the exponent mixes old and new bits.
  matrix.scaleBits = u8((matrix.scaleBits & ~mask) | (value(22, 2) << (2 * column) & mask));
  matrix.scaleExp = s8(matrix.scaleBits - 17);
  mark_dirty();
}

void SetIndirectCommand(u32 stageIndex, Bits value) {
  TevStage& stage = g_gxState.tevStages[stageIndex];
  stage.indTexStage = value(0, 2);
  stage.indTexFormat = value(2, 2);
  stage.indTexBiasSel = value(4, 3);
  stage.indTexAlphaSel = value(7, 2);
  stage.indTexMtxId = value(9, 4);
  stage.indTexWrapS = value(13, 3);
  stage.indTexWrapT = value(16, 3);
  stage.indTexUseOrigLOD = value[19];
  stage.indTexAddPrev = value[20];
  mark_pipeline_changed();
}

// One register serves two stages with eight bits each, so 0x26 sets stages 2 and 3.
void SetIndirectScale(u32 firstStage, Bits value) {
  for (u32 i = 0; i < 2; ++i) {
    g_gxState.indStages[firstStage + i].scaleS = value(8 * i, 4);
    g_gxState.indStages[firstStage + i].scaleT = value(8 * i + 4, 4);
  }
  mark_pipeline_changed();
}

void SetIndirectReferences(Bits value) {
  for (u32 i = 0; i < kMaxIndStages; ++i) {
    g_gxState.indStages[i].texMapId = value(6 * i, 3);
    g_gxState.indStages[i].texCoordId = value(6 * i + 3, 3);
  }
  mark_pipeline_changed();
}

// ---- Colour combiner ----

void SetTevOrder(u32 firstStage, Bits value) {
  // Codes 2 to 4 have no channel of their own here and fall back to one of the first two.
  constexpr u32 kChannels[] = {GX_COLOR0A0, GX_COLOR1A1,   GX_COLOR0A0,    GX_COLOR1A1,
                               GX_COLOR0A0, GX_ALPHA_BUMP, GX_ALPHA_BUMPN, GX_COLOR_ZERO};
  for (u32 i = 0; i < 2; ++i) {
    TevStage& stage = g_gxState.tevStages[firstStage + i];
    const u32 base = 12 * i;
    // The enable bit decides; without it the map number in the register is ignored.
    stage.texMapId = value[base + 6] ? value(base, 3) : kNoTexMap;
    stage.texCoordId = value(base + 3, 3);
    stage.channelId = kChannels[value(base + 7, 3)];
  }
  mark_pipeline_changed();
}

// Colour and alpha registers share the layout of bits 16 to 23, so one decoder serves both. A bias
// field of GX_TB_COMPARE turns the operation into a comparison: bit 18 then picks greater or
// equal, and the scale bits pick the width. Bit 18 set with scale bits 2 gives 1 + 4 = 5 past
// GX_TEV_COMP_R8_GT, and bias and scale keep their initial values.
TevOp DecodeTevOp(Bits value) {
  TevOp op;
  op.clamp = value[19];
  op.outReg = value(22, 2);
  if (value(16, 2) == GX_TB_COMPARE) {
    op.op = GX_TEV_COMP_R8_GT + value(18, 1) + 2 * value(20, 2);
  } else {
    op.op = value(18, 1);
    op.bias = value(16, 2);
    op.scale = value(20, 2);
  }
  return op;
}

void SetTevColorEnv(TevStage& stage, Bits value) {
  stage.colorD = value(0, 4);
  stage.colorC = value(4, 4);
  stage.colorB = value(8, 4);
  stage.colorA = value(12, 4);
  stage.colorOp = DecodeTevOp(value);
  mark_pipeline_changed();
}

void SetTevAlphaEnv(TevStage& stage, Bits value) {
  // Alpha operands need three bits against four for colour, and the four bits left over select the
  // swap tables.
  stage.tevSwapRas = value(0, 2);
  stage.tevSwapTex = value(2, 2);
  stage.alphaD = value(4, 3);
  stage.alphaC = value(7, 3);
  stage.alphaB = value(10, 3);
  stage.alphaA = value(13, 3);
  stage.alphaOp = DecodeTevOp(value);
  mark_pipeline_changed();
}

void SetTevRegister(u32 address, Bits value) {
  // Constant colours and combiner registers share these addresses, and bit 23 tells them apart.
  // Constants are unsigned bytes; registers are signed with eleven bits, so they can be negative
  // or exceed the range of a byte.
  const u32 index = (address - 0xE0) / 2;
  const bool konst = value[23];
  Vec4& color = konst ? g_gxState.kcolors[index] : g_gxState.colorRegs[index];
  const auto component = [&](u32 first) {
    return konst ? value.Unit(first) : f32(value.Signed11(first)) * kByteToFloat;
  };
  // Red and alpha in the even register, blue and green in the odd one.
  color[address % 2 == 0 ? 0 : 2] = component(0);
  color[address % 2 == 0 ? 3 : 1] = component(12);
  mark_dirty();
}

void SetKonstSelection(u32 index, Bits value) {
  // Each register does two unrelated jobs: half of a swap table, and the constant selection of two
  // stages. 0xF9 is index 3: blue and alpha of table 1, and stages 6 and 7.
  TevSwap& swap = g_gxState.tevSwapTable[index / 2];
  (index % 2 == 0 ? swap.red : swap.blue) = value(0, 2);
  (index % 2 == 0 ? swap.green : swap.alpha) = value(2, 2);
  for (u32 i = 0; i < 2; ++i) {
    g_gxState.tevStages[2 * index + i].kcSel = value(4 + 10 * i, 5);
    g_gxState.tevStages[2 * index + i].kaSel = value(9 + 10 * i, 5);
  }
  mark_pipeline_changed();
}

// ---- Pixel engine ----

void SetDepthMode(Bits value) {
  g_gxState.depthCompare = value[0];
  g_gxState.depthFunc = value(1, 3);
  g_gxState.depthUpdate = value[4];
  mark_pipeline_changed();
}

void SetBlendMode(Bits value) {
  g_gxState.colorUpdate = value[3];
  g_gxState.alphaUpdate = value[4];
  g_gxState.blendFacDst = value(5, 3);
  g_gxState.blendFacSrc = value(8, 3);
  g_gxState.blendOp = value(12, 4);
  // Several bits may be set at once, so the order matters: subtraction wins over blending, and
  // blending over logic.
  g_gxState.blendMode = value[11]  ? GX_BM_SUBTRACT
                        : value[0] ? GX_BM_BLEND
                        : value[1] ? GX_BM_LOGIC
                                   : GX_BM_NONE;
  mark_pipeline_changed();
}

// The format takes bits from two registers.
u32 DecodePixelFormat(Bits control, Bits constantAlpha) {
  // Format 4 stands for a single component, which the constant alpha register names: 1 there gives
  // GX_PF_Y8 + 1. Formats 0 to 3 pass through unchanged, and unsupported ones are logged and
  // replaced rather than fatal.
  const u32 format = control(0, 3);
  switch (format) {
    case 4: {
      const u32 component = constantAlpha(9, 2);
      if (component < 3) return GX_PF_Y8 + component;
      Log.report(OCHRE_LOG_WARNING, "command_processor: unsupported cmode1 pixel subtype {}",
                 component);
      return GX_PF_Y8;
    }
    case 5: return GX_PF_YUV420;
    case 6:
    case 7:
      Log.report(OCHRE_LOG_WARNING, "command_processor: unsupported PE pixel format {}", format);
      return GX_PF_RGB8_Z24;
    default: return format;
  }
}

void SetDestinationAlpha(Bits value) {
  // -1 means that no constant alpha is written, since 0 is a valid value.
  g_gxState.dstAlpha = value[8] ? s32(value(0, 8)) : -1;
  // SetPixelControl repeats this decoding from its side, so the format comes out the same
  // whichever register is written last.
  g_gxState.pixelFormat = DecodePixelFormat(Bits(Shadow(0x43)), value);
  mark_pipeline_changed();
}

void SetPixelControl(Bits value) {
  g_gxState.pixelFormat = DecodePixelFormat(value, Bits(Shadow(0x42)));
  g_gxState.zCompLoc = value[6];
  mark_pipeline_changed();
}

void SetAlphaCompare(Bits value) {
  // Positional, in the order of the struct and not of the register: first function and reference,
  // the operation joining both tests, then the second function and reference.
  g_gxState.alphaCompare = {value(16, 3), value(0, 8), value(22, 2), value(19, 3), value(8, 8)};
  mark_pipeline_changed();
}

// ---- Fog ----

void SetFog(u32 address, Bits value) {
  FogState& fog = g_gxState.fog;
  switch (address) {
    // The low twenty bits are the upper part of an f32, and the shift pushes anything above them
    // out. For c below, 0x3F800 becomes 0x3F800000, which is 1.0.
    case 0xEE: fog.aBits = value.Value() << 12; return mark_dirty();
    case 0xEF: fog.bMagnitude = value.Value(); return mark_dirty();
    case 0xF0: fog.bShift = value(0, 5); return mark_dirty();
    case 0xF1:
      fog.c = std::bit_cast<f32>(value(0, 20) << 12);
      // Bit 20 is added to the type as 8, so type 2 becomes 10. As the type is part of it, this
      // register changes the pipeline, unlike its neighbours.
      fog.type = value(21, 3) | (value[20] ? 8 : 0);
      return mark_pipeline_changed();
    case 0xF2:
      fog.color = {value.Unit(16), value.Unit(8), value.Unit(0), 1.0f};
      return mark_dirty();
  }
}

// ---- Framebuffer copies ----

// A setting that equals the default is as good as none.
void RefreshCopyFilterFlag() {
  g_gxState.copyVerticalFilter = g_gxState.copyVFilter != kNeutralCopyFilter;
}

void SetSamplePattern(u32 index, Bits value) {
  for (u32 i = 0; i < 6; ++i) {
    // Six coordinates per register, x and y in turn: 0x02 holds coordinates 6 to 11, which are
    // points 3 to 5.
    const u32 coordinate = index * 6 + i;
    g_gxState.copySamplePattern[coordinate / 2][coordinate % 2] = u8(value(4 * i, 4));
  }
}

void SetCopyFilter(u32 first, u32 count, Bits value) {
  // The seven coefficients are split over two registers, four and three. The flag is refreshed
  // after each, so between the two writes it reflects a mix of old and new.
  for (u32 i = 0; i < count; ++i) g_gxState.copyVFilter[first + i] = u8(value(6 * i, 6));
  RefreshCopyFilterFlag();
}

void SetCopyControl(Bits value) {
  g_gxState.copyClamp = value(0, 2);
  g_gxState.texCopyFmt = value(3, 4);
  g_gxState.texCopyMipmap = value[9];
}

void SetCopyRegister(u32 address, Bits value) {
  switch (address) {
    case 0x49:
      g_gxState.dispCopySrc[0] = value(0, 10);
      g_gxState.dispCopySrc[1] = value(10, 10);
      return;
    case 0x4A:
      // Width and height are stored minus one: 639 means 640.
      g_gxState.dispCopySrc[2] = value(0, 10) + 1;
      g_gxState.dispCopySrc[3] = value(10, 10) + 1;
      return;
    // In units of 16 pixels: 40 means 640. The largest field, 1023, gives 16368 and still fits in
    // u16.
    case 0x4D: g_gxState.dispCopyWidth = u16(value(0, 10) * 16); return;
    case 0x4F:
      g_gxState.clearColor[0] = value.Unit(0);
      g_gxState.clearColor[3] = value.Unit(8);
      return mark_dirty();
    case 0x50:
      g_gxState.clearColor[1] = value.Unit(8);
      g_gxState.clearColor[2] = value.Unit(0);
      return mark_dirty();
    case 0x51: g_gxState.clearDepth = value.Value(); return mark_dirty();
    case 0x52: return SetCopyControl(value);
    case 0x53: return SetCopyFilter(0, 4, value);
    case 0x54: return SetCopyFilter(4, 3, value);
    case 0x55:
    case 0x56: {
      const u32 pair = (address - 0x55) * 2;
      g_gxState.boundingBox[pair] = u16(value(0, 10));
      g_gxState.boundingBox[pair + 1] = u16(value(10, 10));
      return;
    }
  }
}

// ---- Textures ----

void SetTexMapRegister(u32 address, u32 word) {
  using enum TexMapRegister;
  // The low two bits pick the map within its bank, the next three the group: 0xA9 is Image0 of map
  // 5.
  GXTexObj_& object = g_gxState.loadedTexObjs[(address & 3) + (address >= 0xA0 ? 4 : 0)];
  // Stores the whole word, address byte included, so readers of these fields must mask it. The
  // result tells whether the field changed.
  const auto store = [word](u32& field) {
    if (field == word) return false;
    field = word;
    mark_dirty();
    return true;
  };
  switch (TexMapRegister{(address & 0x1F) / 4}) {
    case Mode0: store(object.mode0); return;
    case Mode1: store(object.mode1); return;
    case Image0:
      if (store(object.image0)) {
        // A new image word overrides the size and format kept separately in the object, so they
        // are reset with it.
        object.width = object.height = 0;
        object.format = kFormatFromImage0;
      }
      return;
    case Image3: store(object.image3); return;
    default: return;  // texture memory is not modelled
  }
}

// ---- All registers ----

constexpr bool Within(u32 address, u32 first, u32 last) { return address - first <= last - first; }

void ApplyRegister(u32 address, u32 word) {
  const Bits value(word & kAllBits);
  // Within subtracts without sign: an address below the first wraps round to a huge value and
  // fails the single comparison.
  if (Within(address, 0x80, 0x9B) || Within(address, 0xA0, 0xBB))
    return SetTexMapRegister(address, word);
  if (Within(address, 0xC0, 0xDF)) {
    // Two registers per stage, colour in the even and alpha in the odd one: 0xC5 is alpha of stage
    // 2.
    TevStage& stage = g_gxState.tevStages[(address - 0xC0) / 2];
    return address % 2 == 0 ? SetTevColorEnv(stage, value) : SetTevAlphaEnv(stage, value);
  }
  if (Within(address, 0xE0, 0xE7)) return SetTevRegister(address, value);
  if (Within(address, 0x28, 0x2F)) return SetTevOrder(2 * (address - 0x28), value);
  if (Within(address, 0x30, 0x3F)) return SetTexCoordScale(address, value);
  if (Within(address, 0x10, 0x1F)) return SetIndirectCommand(address - 0x10, value);
  if (Within(address, 0xF6, 0xFD)) return SetKonstSelection(address - 0xF6, value);
  if (Within(address, 0x06, 0x0E)) return SetIndirectMatrix(address, value);
  if (Within(address, 0x01, 0x04)) return SetSamplePattern(address - 0x01, value);
  if (Within(address, 0x49, 0x56)) return SetCopyRegister(address, value);
  if (Within(address, 0xEE, 0xF2)) return SetFog(address, value);
  if (Within(address, 0xE8, 0xED)) {
    g_gxState.fogRange[address - 0xE8] = value.Value();
    return mark_pipeline_changed();
  }
  // A register without a case here has no effect beyond its shadow.
  switch (address) {
    case 0x00: return SetGeneralMode(value);
    case 0x20:
    case 0x21: return ApplyScissor();
    case 0x22: return SetLineAndPointSize(value);
    case 0x25:
    case 0x26: return SetIndirectScale(2 * (address - 0x25), value);
    case 0x27: return SetIndirectReferences(value);
    case 0x40: return SetDepthMode(value);
    case 0x41: return SetBlendMode(value);
    case 0x42: return SetDestinationAlpha(value);
    case 0x43: return SetPixelControl(value);
    case 0x59: return SetScissorOffset(value);
    case kInvalidateTextures:
      trace_texture_invalidation(value.Value());
      invalidate_static_texture_cache();
      return mark_dirty();
    case 0xF3: return SetAlphaCompare(value);
    case 0xF4: g_gxState.zTexBias = value.Value(); return mark_pipeline_changed();
    case 0xF5:
      g_gxState.zTexFormat = value(0, 2);
      g_gxState.zTexOp = value(2, 2);
      return mark_pipeline_changed();
  }
}

}  // namespace

void handle_bp(u32 word) {
  const u32 address = word >> 24;
  u32& mask = g_gxState.bpRegs[kWriteMask];
  if (address == kWriteMask) {
    // Stored without the address byte, and not subject to a mask itself.
    mask = word & kAllBits;
    return;
  }
  u32& shadow = g_gxState.bpRegs[address];
  // Masked bits come from the word, the rest from the shadow: with mask 0x0000FF, 0xABCDEF written
  // over 0x123456 leaves 0x1234EF. The top byte is always the address.
  const u32 merged = (word & ~kAllBits) | (word & mask) | (shadow & ~mask & kAllBits);
  mask = kAllBits;  // it holds for one write
  // Comes after the mask is reset, so a repeated write uses the mask up too. Texture invalidation
  // is an action rather than a value and must run each time.
  if (merged == shadow && address != kInvalidateTextures) return;
  shadow = merged;
  ApplyRegister(address, merged);
}

}  // namespace ochre::gx::fifo
