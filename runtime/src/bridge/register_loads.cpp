/*
 * Decodes register writes of the command stream into g_hleGxState, and finds the arrays that
 * indexed loads read. Descriptors and formats arrive as packed words and are spread over the
 * attributes; bases and strides are kept for each array. ApplyIndexedXfArrayForPacket depends on a
 * base and stride loaded earlier, which it turns into a host pointer for the renderer.
 */
#include "bridge/register_loads.h"

#include "bridge/hle_gx_state.h"
#include "guest_memory.h"
#include "gx/gx_vertex.h"
#include "memory/guest_pointer.h"
#include "ochre/state/vertex_registers.h"
#include "ochre/stream/command_format.h"

namespace {

using namespace ochre::gx;

// Remembers whether anything was really changed: then the renderer and cached lists must learn of
// it.
class LayoutChange {
 public:
  template <typename T>
  void Set(T& field, T value) {
    changed_ |= field != value;
    field = value;
  }
  // One load may change many attributes but raises the generation once, after the last of them is
  // set. Writing the same values again raises nothing.
  ~LayoutChange() {
    if (changed_) ++g_hleGxState.vtxStateGeneration;
  }

 private:
  bool changed_ = false;
};

void LoadDescriptor(u32 word, u32 value) {
  DescriptorWords words{};
  words[word] = value;
  LayoutChange change;
  for (u32 attribute = GX_VA_PNMTXIDX; attribute <= GX_VA_TEX7; ++attribute) {
    // Only one word is known here and the other is zero, so decoding its attributes would wipe
    // what an earlier load set.
    if (descriptor_field(attribute).word != word) continue;
    change.Set(g_hleGxState.vtxDesc[attribute], u32{decode_descriptor(words, attribute)});
  }
  if (word == 0) change.Set(g_hleGxState.vtxDesc[GX_VA_NBT], u32{GX_NONE});
}

// One of a format's three words. An attribute's fraction may stand in the word behind its type.
void LoadFormat(u32 format, u32 word, u32 value) {
  FormatWords words{};
  words[word] = value;
  LayoutChange change;
  for (u32 attribute = GX_VA_POS; attribute <= GX_VA_TEX7; ++attribute) {
    const FormatField& field = kFormatFields[attribute - GX_VA_POS];
    const VtxAttrFmt loaded = decode_format(words, attribute);
    VtxAttrFmt& known = g_hleGxState.vtxAttrFmt[format][attribute];
    if (field.word == word) {
      change.Set(known.cnt, loaded.cnt);
      change.Set(known.type, loaded.type);
    }
    const u32 fractionWord = field.fracWord == kNoFraction ? field.word : field.fracWord;
    // An attribute split over two words is completed by two loads, each of which leaves the
    // other's part alone.
    if (fractionWord == word) change.Set(known.frac, loaded.frac);
  }
}

// Registers hold physical addresses; the array is wherever guest memory answers.
u32 GuestArrayBase(u32 value) {
  // Drops the top three bits: 0x80001000 and 0xC0001000 both become 0x1000.
  const u32 physical = value & 0x1FFFFFFF;
  if (physical == 0) return 0;
  for (const u32 window : {0u, 0x80000000u, 0xC0000000u}) {
    if (Memory::Contains(physical | window, 1)) return physical | window;
  }
  // Even if no window answers, the base stays non-zero, since 0 would mean that there is no array.
  return physical | 0x80000000;
}

}  // namespace

void GxCpDecode::ApplyCpRegWrite(u8 address, u32 value) {
  const u32 low = address & 0xF;
  switch (address & 0xF0) {
    case fifo::kCpVertexDescriptorLow:
      if (low == 0) LoadDescriptor(0, value);
      break;
    case fifo::kCpVertexDescriptorHigh:
      if (low == 0) LoadDescriptor(1, value);
      break;
    case fifo::kCpVertexFormatA:
    case fifo::kCpVertexFormatB:
    case fifo::kCpVertexFormatC:
      // The low digit is the format. The shift drops it and leaves the word: each 16 addresses
      // above the first row add one.
      if (low < GX_MAX_VTXFMT) LoadFormat(low, (address - fifo::kCpVertexFormatA) >> 4, value);
      break;
    case fifo::kCpArrayBase:
      g_hleGxState.arrays[GX_VA_POS + low].base = GuestArrayBase(value);
      break;
    case fifo::kCpArrayStride: g_hleGxState.arrays[GX_VA_POS + low].stride = value; break;
    default: break;
  }
}

bool GxStream::ApplyIndexedXfArrayForPacket(u8 opcode, u32 word) {
  const u32 array = (opcode - fifo::kOpLoadIndexedXfA) >> 3;
  const auto [base, stride] = g_hleGxState.arrays[GX_POS_MTX_ARRAY + array];
  // The renderer takes the stride as a u8, so a larger one would be cut short.
  if (base == 0 || stride == 0 || stride > 255) return false;
  // Up to the end of the element that is about to be read.
  const u64 bytes = u64{stride} * (word >> 16) + ((word >> 12) & 0xF) * 4 + 4;
  // With stride 48, index 2 and a length field of 11, this asks for 96 + 44 + 4 = 144 bytes, so
  // that the whole element must be mapped.
  const u8* data = GuestToHostPtr(base, bytes);
  if (data == nullptr) return false;
  GXSetArray(GXAttr{GX_POS_MTX_ARRAY + array}, data, static_cast<u32>(bytes),
             static_cast<u8>(stride), false);
  return true;
}

GXPrimitive GxStream::OpcodeToGXPrimitive(u8 opcode) {
  constexpr GXPrimitive kPrimitives[] = {GX_QUADS,       GX_QUADS, GX_TRIANGLES, GX_TRIANGLESTRIP,
                                         GX_TRIANGLEFAN, GX_LINES, GX_LINESTRIP, GX_POINTS};
  if (opcode < fifo::kOpDrawFirst || opcode > fifo::kOpDrawLast) return GX_TRIANGLES;
  // A primitive spans eight opcodes, one for each vertex format. An opcode 0x13 above the first
  // gives 19 >> 3 = 2, GX_TRIANGLES.
  return kPrimitives[(opcode - fifo::kOpDrawFirst) >> 3];
}
