// Where the vertex registers keep the type and the format of each attribute.
//
// Two words describe which attributes a vertex has, three more each vertex format.
#pragma once

#include <array>

#include "ochre/state/vertex_records.h"

namespace ochre::gx {

using DescriptorWords = std::array<u32, 2>;
using FormatWords = std::array<u32, 3>;

inline constexpr u32 kNormalHasThreeIndices = 1u << 31;  // in the first format word

struct DescriptorField {
  u8 word;
  u8 bit;
  u8 mask;
};

// `attr` up to GX_VA_TEX7.
constexpr DescriptorField descriptor_field(u32 attr) {
  if (attr <= GX_VA_TEX7MTXIDX) return {0, u8(attr), 1};
  if (attr < GX_VA_TEX0) return {0, u8(9 + 2 * (attr - GX_VA_POS)), 3};
  return {1, u8(2 * (attr - GX_VA_TEX0)), 3};
}

constexpr GXAttrType decode_descriptor(const DescriptorWords& words, u32 attr) {
  const DescriptorField field = descriptor_field(attr);
  return GXAttrType{words[field.word] >> field.bit & field.mask};
}

constexpr void encode_descriptor(DescriptorWords& words, u32 attr, GXAttrType type) {
  const DescriptorField field = descriptor_field(attr);
  words[field.word] &= ~(u32{field.mask} << field.bit);
  words[field.word] |= (type & field.mask) << field.bit;
}

// Count (one bit) and type (three) stand together; the fraction (five) may be in the next word.
struct FormatField {
  u8 word;
  u8 bit;
  u8 fracWord;
  u8 fracBit;
};
inline constexpr u8 kNoFraction = 0xFF;  // the type decides

inline constexpr std::array<FormatField, 12> kFormatFields{{
    {0, 0, 0, 4},             // position
    {0, 9, kNoFraction, 0},   // normal
    {0, 13, kNoFraction, 0},  // colours
    {0, 17, kNoFraction, 0},
    {0, 21, 0, 25},  // texture coordinates
    {1, 0, 1, 4},
    {1, 9, 1, 13},
    {1, 18, 1, 22},
    {1, 27, 2, 0},
    {2, 5, 2, 9},
    {2, 14, 2, 18},
    {2, 23, 2, 27},
}};

// `attr` from GX_VA_POS to GX_VA_TEX7.
constexpr VtxAttrFmt decode_format(const FormatWords& words, u32 attr) {
  constexpr u8 kNormalFractions[8] = {7, 6, 15, 14};
  const FormatField& field = kFormatFields[attr - GX_VA_POS];
  const u32 bits = words[field.word] >> field.bit;
  VtxAttrFmt format{GXCompCnt{bits & 1}, GXCompType{bits >> 1 & 7}, 0};
  if (field.fracWord != kNoFraction) format.frac = words[field.fracWord] >> field.fracBit & 31;
  // The field has room for two more colours. Both take four bytes, as this one.
  if ((attr == GX_VA_CLR0 || attr == GX_VA_CLR1) && format.type > GX_RGBA8) format.type = GX_RGBA8;
  if (attr == GX_VA_NRM) {
    format.frac = kNormalFractions[format.type];
    if (words[0] & kNormalHasThreeIndices) format.cnt = GX_NRM_NBT3;
  }
  return format;
}

constexpr void encode_format(FormatWords& words, u32 attr, const VtxAttrFmt& format) {
  const auto put = [&](u32 word, u32 bit, u32 mask, u32 value) {
    words[word] = (words[word] & ~(mask << bit)) | (value & mask) << bit;
  };
  const FormatField& field = kFormatFields[attr - GX_VA_POS];
  const bool threeIndices = attr == GX_VA_NRM && format.cnt == GX_NRM_NBT3;
  put(field.word, field.bit, 1, threeIndices ? 1 : u32{format.cnt});
  put(field.word, field.bit + 1, 7, format.type);
  if (field.fracWord != kNoFraction) put(field.fracWord, field.fracBit, 31, format.frac);
  if (attr == GX_VA_NRM) put(0, 31, 1, threeIndices);
}

}  // namespace ochre::gx
