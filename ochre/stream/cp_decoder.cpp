/*
 * Applies one command processor register write to g_gxState. load_cp first drops a layout or
 * matrix index write that repeats the remembered value, then hands the rest to a setter chosen by
 * address. The setters for descriptors and formats also void the cached vertex size and mark the
 * pipeline changed, so the next draw sees the new layout. After reset_cp_register_cache the next
 * write to an address is applied even when its value is the old one.
 */
#include "ochre/stream/cp_decoder.h"

#include <array>
#include <optional>

#include "ochre/core/log.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/vertex_registers.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/xf_decoder.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

// The layout registers are written before nearly every draw, mostly with what they hold.
std::array<std::optional<u32>, 256> s_lastValues;

bool IsRemembered(u8 address) {
  return address == kCpMatrixIndexA || address == kCpMatrixIndexB ||
         address == kCpVertexDescriptorLow || address == kCpVertexDescriptorHigh ||
         (address >= kCpVertexFormatA && address < kCpVertexFormatC + GX_MAX_VTXFMT);
}

void VertexLayoutChanged() {
  // No draw names this format, so current_vertex_size must work out the size again at the next
  // draw.
  g_gxState.lastVtxFmt = GX_MAX_VTXFMT;
  mark_pipeline_changed();
  // The producer looks at the decoder's layout when it decodes itself.
  if (!on_decoder_thread()) ++g_gxVtxStateEpoch;
}

void SetDescriptor(u32 word, u32 value) {
  // The value stands in both words because the loop skips attributes whose field lies in the other
  // one.
  const DescriptorWords words{value, value};
  for (u32 attr = GX_VA_PNMTXIDX; attr <= GX_VA_TEX7; ++attr) {
    if (descriptor_field(attr).word != word) continue;
    g_gxState.vtxDesc[attr] = g_gxState.sourceVtxDesc[attr] = decode_descriptor(words, attr);
  }
  VertexLayoutChanged();
}

// One of the three words: an attribute may have its fraction in another.
void SetFormat(u32 format, u32 word, u32 value) {
  // The value fills all three words, so parts of a decoded format that belong to another word are
  // meaningless. The two tests below take over just the parts that this word really holds.
  const FormatWords words{value, value, value};
  for (u32 attr = GX_VA_POS; attr <= GX_VA_TEX7; ++attr) {
    const FormatField& field = kFormatFields[attr - GX_VA_POS];
    const VtxAttrFmt decoded = decode_format(words, attr);
    VtxAttrFmt& current = g_gxState.vtxFmts[format][attr];
    if (field.word == word) {
      current.cnt = decoded.cnt;
      current.type = decoded.type;
    }
    // An attribute without a fraction field of its own takes the decoded fraction along with its
    // count and type.
    if (field.fracWord == word || (field.fracWord == kNoFraction && field.word == word)) {
      current.frac = decoded.frac;
    }
  }
  VertexLayoutChanged();
}

void SetStride(u32 attr, u8 stride) {
  ArrayState& array = g_gxState.arrays[attr];
  // Strides are not among the remembered registers, so repeated writes are stopped here.
  if (array.stride == stride) return;
  array.stride = stride;
  mark_pipeline_changed();
}

}  // namespace

void reset_cp_register_cache() { s_lastValues.fill({}); }

void load_cp(u8 address, u32 value) {
  if (IsRemembered(address)) {
    // An empty entry equals no value, so the first write passes even when it is 0.
    if (s_lastValues[address] == value) return;
    s_lastValues[address] = value;
  }
  switch (address) {
    case kCpMatrixIndexA:
      g_gxState.xfRegsWritten[kXfMatrixIndexA - kXfRegisters] = false;
      return set_matrix_index_a(value);
    case kCpMatrixIndexB:
      g_gxState.xfRegsWritten[kXfMatrixIndexB - kXfRegisters] = false;
      return set_matrix_index_b(value);
    case kCpVertexDescriptorLow: return SetDescriptor(0, value);
    case kCpVertexDescriptorHigh: return SetDescriptor(1, value);
  }
  if (address >= kCpVertexFormatA && address < kCpArrayBase) {
    // The low four bits name the format and the upper bits the word: kCpVertexFormatA + 0x12 is
    // format 2, word 1. Low bits from 8 on name no format and change nothing.
    if ((address & 0x0F) < GX_MAX_VTXFMT)
      SetFormat(address & 7, (address - kCpVertexFormatA) >> 4, value);
    return;
  }
  switch (address & 0xF0) {
    case kCpArrayBase:
      Log.report(
          OCHRE_LOG_ERROR,
          "CP_REG_ARRAYBASE_ID is not supported on Ochre. Use GX_LOAD_OCHRE_ARRAYBASE instead.");
      return;
    case kCpArrayStride: return SetStride(GX_VA_POS + (address & 0x0F), u8(value));
  }
}

}  // namespace ochre::gx::fifo
