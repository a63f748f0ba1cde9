/*
 * Turns loads of the transform unit into changes of the global graphics state. Addresses below the
 * register range go to matrix or light memory, where a load is accepted or rejected as a whole;
 * the rest are handled word by word, with repeated values filtered out first. Viewport and
 * projection words are only collected in that loop and applied once after it, because their
 * results depend on several words together. Indexed loads read from a host array and go straight
 * to the memory path.
 */
#include "ochre/stream/xf_decoder.h"

#include <algorithm>

#include "ochre/core/log.h"
#include "ochre/pass/viewport_mapping.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/decode_step.h"
#include "ochre/stream/draw_traces.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

// Red is the top byte and alpha the lowest: 0x11223344 yields the bytes 0x11, 0x22, 0x33 and 0x44
// in RGBA order.
Vec4 ColorFromWord(u32 rgba) {
  return {f32(rgba >> 24) * kByteToFloat, f32(rgba >> 16 & 0xFF) * kByteToFloat,
          f32(rgba >> 8 & 0xFF) * kByteToFloat, f32(rgba & 0xFF) * kByteToFloat};
}

// ---- Matrix and light memory ----

void CopyRows(Matrix3x4& matrix, const WordSource& words, u32 count, u32 columns) {
  // With four columns word 5 lands in row 1, column 1; with three columns in row 1, column 2, and
  // the fourth column is left as it was. Eight words at four columns fill two rows.
  for (u32 i = 0; i < count; ++i) matrix[i / columns][i % columns] = words.Float(i);
  mark_dirty();
}

// Memory that holds matrices of one shape. Only whole matrices are accepted; two rows of a texture
// matrix leave its third alone.
struct MatrixBank {
  u32 first, end;  // addresses
  u32 words;       // of one matrix
  u32 shorter;     // another accepted length
  const char* name;
  Matrix3x4& (*at)(u32 index);
};

// Each range holds a whole number of matrices, for example 0x078 / 12 = 10 and 0x5A / 9 = 10. A
// load that starts on a matrix boundary and is no longer than one matrix therefore stays inside
// its bank and its index in range.
constexpr MatrixBank kMatrixBanks[] = {
    {0x000, 0x078, 12, 12, "XF: PosMtx",
     [](u32 i) -> Matrix3x4& { return g_gxState.pnMtx[i].pos; }},
    {0x078, 0x0F0, 12, 8, "XF TexMtx", [](u32 i) -> Matrix3x4& { return g_gxState.texMtxs[i]; }},
    {0x400, 0x45A, 9, 9, "XF: NrmMtx", [](u32 i) -> Matrix3x4& { return g_gxState.pnMtx[i].nrm; }},
    {0x500, 0x5F0, 12, 12, "XF: PTTexMtx",
     [](u32 i) -> Matrix3x4& { return g_gxState.ptTexMtxs[i]; }},
};

constexpr u32 kLights = 0x600;
constexpr u32 kLightsEnd = 0x680;
constexpr u32 kLightWords = 16;

// Loads part or all of a single light. Address 0x61A is word 10 of light 1; a load that would run
// into the next light is refused whole.
void LoadLight(u32 address, u32 count, const WordSource& words) {
  const u32 offset = address % kLightWords;
  if (offset + count > kLightWords) {
    Log.report(OCHRE_LOG_WARNING,
               "XF: Light copy that crosses across light boundaries unsupported: offs={}, len={}",
               offset, count);
    return;
  }
  Light& light = g_gxState.lights[(address - kLights) / kLightWords];
  Vec4* const vectors[] = {&light.cosAtt, &light.distAtt, &light.pos, &light.dir};  // from word 4
  for (u32 i = 0; i < count; ++i) {
    const u32 word = offset + i;
    if (word == 3) light.color = ColorFromWord(words[i]);
    // Words 4 to 15 are four vectors of three: word 10 gives vector (10 - 4) / 3 = 2 and component
    // 0, the x of `pos`. Words 0 to 2 are skipped.
    if (word > 3) (*vectors[(word - 4) / 3])[(word - 4) % 3] = words.Float(i);
  }
  // The epoch advances on every accepted load, even if the values are the same, because nothing
  // here compares them.
  g_gxState.lightsEpoch = next_gx_state_epoch();
  mark_dirty();
}

void LoadMemory(u32 address, u32 count, const WordSource& words) {
  if (address >= kLights && address < kLightsEnd) return LoadLight(address, count, words);
  // An address that lies in no bank falls out of the loop and is ignored without a message.
  for (const MatrixBank& bank : kMatrixBanks) {
    if (address < bank.first || address >= bank.end) continue;
    const u32 offset = (address - bank.first) % bank.words;
    // A partial or misaligned copy is reported and changes nothing, so a matrix is not left half
    // updated by it.
    if (offset == 0 && (count == bank.words || count == bank.shorter)) {
      const u32 columns = bank.words == 9 ? 3 : 4;
      CopyRows(bank.at((address - bank.first) / bank.words), words, count, columns);
    } else {
      Log.report(OCHRE_LOG_WARNING, "{} sub-copy unsupported: offs={}, len={}", bank.name, offset,
                 count);
    }
    return;
  }
}

// ---- Registers ----

void SetChannelColor(Vec4 ColorChannelState::*color, u32 pair, u32 value) {
  const Vec4 rgba = ColorFromWord(value);
  g_gxState.colorChannelState[pair].*color = rgba;
  // One register serves two channel states: pair 1 updates entries 1 and 3.
  g_gxState.colorChannelState[pair + 2].*color = rgba;
  mark_dirty();
}

void SetChannelControl(u32 channel, u32 value) {
  // Indexed by bits 9 and 10. Bit 9 switches attenuation on, and only then does bit 10 choose
  // between the specular and the spot function.
  constexpr u32 kAttenuation[] = {GX_AF_NONE, GX_AF_SPEC, GX_AF_NONE, GX_AF_SPOT};
  ColorChannelConfig& config = g_gxState.colorChannelConfig[channel];
  config.matSrc = value & 1;
  config.lightingEnabled = value >> 1 & 1;
  config.ambSrc = value >> 6 & 1;
  config.diffFn = value >> 7 & 3;
  config.attnFn = kAttenuation[value >> 9 & 3];
  // The light mask is split in the register: bits 2 to 5 are lights 0 to 3, bits 11 to 14 are
  // lights 4 to 7. A value with bits 2 and 11 set, 0x0804, gives the mask 0x11.
  g_gxState.colorChannelState[channel].lightMask = (value >> 7 & 0xF0) | (value >> 2 & 0x0F);
  mark_pipeline_changed();
}

// Bits 4 to 6 choose the kind of generator, and the meaning of the other fields depends on it.
// Kinds 4 to 7 match no case and leave type and source as they were.
void SetTexGen(u32 index, u32 value) {
  constexpr u32 kSources[] = {GX_TG_POS,  GX_TG_NRM,  GX_TG_COLOR0, GX_TG_BINRM, GX_TG_TANGENT,
                              GX_TG_TEX0, GX_TG_TEX1, GX_TG_TEX2,   GX_TG_TEX3,  GX_TG_TEX4,
                              GX_TG_TEX5, GX_TG_TEX6, GX_TG_TEX7};
  TcgConfig& tcg = g_gxState.tcgs[index];
  tcg.inputAB11 = (value & 4) == 0;
  const u32 row = value >> 7 & 0x1F;
  switch (value >> 4 & 7) {
    case 0:
      tcg.type = value & 2 ? GX_TG_MTX3x4 : GX_TG_MTX2x4;
      // The field can hold 0 to 31 but the table has 13 entries; a larger row keeps the previous
      // source.
      if (row < std::size(kSources)) tcg.src = kSources[row];
      break;
    // The other types have sources of their own and ignore the row.
    case 1:
      tcg.type = GX_TG_BUMP0 + (value >> 15 & 7);
      // The source field can hold 7, which is clamped to 6, the last of the generated coordinates.
      tcg.src = GX_TG_TEXCOORD0 + std::min(value >> 12 & 7, 6u);
      break;
    case 2:
    case 3:
      tcg.type = GX_TG_SRTG;
      // Bit 4 is the lowest bit of the kind, so kind 2 reads the first colour and kind 3 the
      // second.
      tcg.src = value & 0x10 ? GX_TG_COLOR1 : GX_TG_COLOR0;
      break;
  }
  mark_pipeline_changed();
}

void SetPostTexGen(u32 index, u32 value) {
  g_gxState.tcgs[index].postMtx = GX_PTTEXMTX0 + (value & 0x3F);
  g_gxState.tcgs[index].normalize = value >> 8 & 1;
  mark_pipeline_changed();
}

// Recovers the rectangle from scales and a biased centre. With scaleX 320, scaleY -240 and offsets
// of 320 and 240 plus the bias, the result is left 0, top 0, width 640 and height 480. The Z
// offset is the far depth, and subtracting the scale gives the near one; both are capped at
// 16777215, so that after scaling by 2^-24 they stay below 1.
void ApplyViewport() {
  constexpr f32 kDepthLimit = 16777215;
  constexpr f32 kDepthScale = 0x1p-24f;
  const auto& [scaleX, scaleY, scaleZ, offsetX, offsetY, offsetZ] = g_gxState.xfViewport;
  set_logical_viewport({
      .left = offsetX - scaleX - kCoordinateBias,
      .top = offsetY + scaleY - kCoordinateBias,
      .width = 2 * scaleX,
      .height = -2 * scaleY,
      .znear = std::min(offsetZ - scaleZ, kDepthLimit) * kDepthScale,
      .zfar = std::min(offsetZ, kDepthLimit) * kDepthScale,
  });
}

// Spreads six parameters over a 4x4 matrix. Orthographic puts p[1] and p[3] in the last column as
// translations; any other type puts them in the third and uses a last row that makes w equal to
// -z.
void BuildProjection() {
  const auto& p = g_gxState.projParams;
  if (g_gxState.projType == GX_ORTHOGRAPHIC) {
    g_gxState.proj = {{{p[0], 0, 0, p[1]}, {0, p[2], 0, p[3]}, {0, 0, p[4], p[5]}, {0, 0, 0, 1}}};
  } else {
    g_gxState.proj = {{{p[0], 0, p[1], 0}, {0, p[2], p[3], 0}, {0, 0, p[4], p[5]}, {0, 0, -1, 0}}};
  }
  mark_dirty();
}

void WriteRegister(u32 address, u32 value) {
  switch (address) {
    case kXfNumChans: g_gxState.numChans = u8(value); return;
    case kXfAmbientColor0:
    case kXfAmbientColor0 + 1:
      return SetChannelColor(&ColorChannelState::ambColor, address - kXfAmbientColor0, value);
    case kXfMaterialColor0:
    case kXfMaterialColor0 + 1:
      return SetChannelColor(&ColorChannelState::matColor, address - kXfMaterialColor0, value);
    case kXfChannelControl0:
    case kXfChannelControl0 + 1:
    case kXfChannelControl0 + 2:
    case kXfChannelControl0 + 3: return SetChannelControl(address - kXfChannelControl0, value);
    case kXfDualTex: g_gxState.dualTexReg = value; return mark_pipeline_changed();
    case kXfMatrixIndexA: return set_matrix_index_a(value);
    case kXfMatrixIndexB: return set_matrix_index_b(value);
    case kXfNumTexGens: g_gxState.numTexGens = u8(value); return mark_pipeline_changed();
  }
  // Registers outside these two ranges and the cases above have no effect on the state beyond the
  // remembered word.
  if (address >= kXfTexGen0 && address < kXfTexGen0 + kMaxTexGens)
    SetTexGen(address - kXfTexGen0, value);
  if (address >= kXfPostTexGen0 && address < kXfPostTexGen0 + kMaxTexGens) {
    SetPostTexGen(address - kXfPostTexGen0, value);
  }
}

// True: the register holds this word already. The viewport's neighbours are always applied, since
// the frame buffer they refer to may have changed.
bool RememberWord(u32 address, u32 value) {
  const u32 index = address - kXfRegisters;
  // An address past the remembered range never counts as repeated, so its writes are passed on
  // each time.
  if (index >= g_gxState.xfRegs.size()) return false;
  // The written flag separates a register that was set to zero from one never written; without it
  // a first write of zero could be skipped.
  const bool repeated = g_gxState.xfRegsWritten[index] && g_gxState.xfRegs[index] == value;
  if (repeated && (address < kXfViewport || address >= kXfNumTexGens)) return true;
  g_gxState.xfRegs[index] = value;
  g_gxState.xfRegsWritten[index] = true;
  return false;
}

}  // namespace

void set_matrix_index_a(u32 value) {
  // The index counts matrix rows, three to a matrix: 6 selects matrix 2. The texture indices below
  // keep their row numbers, six bits each, starting at bit 6 for generator 0 and ending at bits 24
  // to 29 for generator 3.
  g_gxState.currentPnMtx = (value & 0x3F) / 3;
  for (u32 i = 0; i < 4; ++i) g_gxState.tcgs[i].mtx = value >> (6 + 6 * i) & 0x3F;
  mark_pipeline_changed();
}

void set_matrix_index_b(u32 value) {
  // Generators 4 to 7 start at bit 0, since no position index precedes them here.
  for (u32 i = 0; i < 4; ++i) g_gxState.tcgs[4 + i].mtx = value >> (6 * i) & 0x3F;
  mark_pipeline_changed();
}

void load_xf(u32 address, u32 count, const WordSource& words) {
  if (address < kXfRegisters) return LoadMemory(address, count, words);
  bool viewport = false;
  bool projection = false;
  for (u32 i = 0; i < count; ++i) {
    const u32 target = address + i;
    const u32 value = words[i];
    // Skipping a repeated word also avoids its dirty or pipeline mark, so redundant setters do not
    // disturb later draws.
    if (RememberWord(target, value)) continue;
    if (target >= kXfViewport && target < kXfViewport + 6) {
      g_gxState.xfViewport[target - kXfViewport] = words.Float(i);
      viewport = true;
    } else if (target >= kXfProjection && target < kXfProjection + 6) {
      g_gxState.projParams[target - kXfProjection] = words.Float(i);
      projection = true;
    } else if (target == kXfProjection + 6) {
      g_gxState.projType = value;
      projection = true;
    } else {
      WriteRegister(target, value);
    }
  }
  // Applied after the loop, so a load of all six words produces one viewport from the complete set
  // and not six from mixed old and new values.
  if (viewport) {
    ApplyViewport();
    trace_xf_viewport((count - 1) << 16 | address);
  }
  if (projection) BuildProjection();
}

// The command packs index, count minus one and address. 0x0002B078 means element 2, 12 words,
// address 0x078: with a stride of 48 it reads bytes 96 to 143 of the array into texture matrix 0.
void load_indexed_xf(u32 arrayIndex, u32 command, bool bigEndian) {
  const u32 attr = GX_POS_MTX_ARRAY + arrayIndex;
  const ArrayState& array = g_gxState.arrays[attr];
  const u32 index = command >> 16;
  const u32 count = (command >> 12 & 15) + 1;
  const u32 address = command & 0xFFF;
  const u32 offset = index * array.stride;
  // The whole element must lie inside the array, and the sum is formed in 64 bits so that it
  // cannot wrap past the check.
  if (array.data != nullptr && array.stride != 0 && u64{offset} + count * 4 <= array.size) {
    const u8* words = static_cast<const u8*>(array.data) + offset;
    return LoadMemory(address, count, WordSource(words, bigEndian));
  }
  static ReportLimit limit(16);
  if (!limit.Allows()) return;
  Log.report(
      OCHRE_LOG_WARNING,
      "Skipping indexed XF load with invalid source array: array={} idx={} stride={} offset={} "
      "bytes={} size={} dst=0x{:04X}",
      attr, index, array.stride, offset, count * 4, array.size, address);
}

}  // namespace ochre::gx::fifo
