/*
 * Builds, changes and reads texture objects in guest memory, packed like the console's texture
 * registers. The init calls write a whole object from its size and format; the setters then change
 * single bit fields, so they have to come after. Image() and Sampling() unpack the same fields,
 * both for the getters here and for loading. No copy is kept on the host, so each call works from
 * the bytes as they are.
 */
#include "drifmoor/gx/texture_objects.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <string>

#include "bridge/guest_write_generations.h"
#include "drifmoor/gx/caller.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/gx/library_state.h"

namespace {

// Bits of the mode words.
struct Bits {
  // The lowest bit of a field and its width.
  u32 first, count;
};
// Edge LOD is stored inverted: the bit is set when the game turns it off.
constexpr Bits kWrapS{0, 2}, kWrapT{2, 2}, kMagLinear{4, 1}, kMinFilter{5, 3}, kEdgeLodOff{8, 1},
    kLodBias{9, 8}, kMaxAniso{19, 2}, kBiasClamp{21, 1};
constexpr Bits kMinLod{0, 8}, kMaxLod{8, 8};

// The shift binds before the mask. For kMinFilter, 0xC0 >> 5 & 7 gives 6.
u32 Get(u32 word, Bits bits) { return word >> bits.first & ((1u << bits.count) - 1); }
// The parameter is a copy, but a Field stands for a place in guest memory, so the assignment
// writes there.
void Set(Field<u32> word, Bits bits, u32 value) {
  word = WithBits(word, bits.first, bits.count, value);
}

// LOD values count sixteenths, their bias thirty-seconds.
u32 Fixed(f32 value, f32 unit) {
  const f32 scaled = value * unit;
  // Converting a float that the integer can't hold is undefined, so values from 2^31 on give 0,
  // and so does NaN, which fails the comparison. The fraction is cut off: 1.3 in sixteenths is
  // 20.8 and becomes 20. Going through s32 keeps negative biases: -1 in thirty-seconds is -32, or
  // 0xE0 in its low eight bits.
  return std::abs(scaled) < 0x1p31f ? static_cast<u32>(static_cast<s32>(scaled)) : 0;
}

u32 HardwareFilter(u32 filter) {
  // Indexed by GXTexFilter, and undone by FilterOf: GX_LIN_MIP_LIN is 5, becomes 6 and reads back
  // as GX_LIN_MIP_LIN. An unknown filter becomes linear.
  constexpr u32 kCodes[] = {0, 4, 1, 5, 2, 6};
  return filter < std::size(kCodes) ? kCodes[filter] : 4;
}
GXTexFilter FilterOf(u32 code) {
  // Codes 3 and 7 don't come from HardwareFilter, but a game that writes the word itself can leave
  // them there. They read as GX_NEAR.
  constexpr GXTexFilter kFilters[] = {GX_NEAR,   GX_NEAR_MIP_NEAR, GX_NEAR_MIP_LIN, GX_NEAR,
                                      GX_LINEAR, GX_LIN_MIP_NEAR,  GX_LIN_MIP_LIN,  GX_NEAR};
  return kFilters[code & 7];
}

// How the console's texture unit takes a format: tiles of 2^columns x 2^rows texels.
struct TileRule {
  u8 loadFormat, columns, rows;
};
// Indexed by the low four bits of the format, so sixteen entries cover every index.
constexpr TileRule kTileRules[16] = {
    {1, 3, 3}, {2, 3, 2}, {2, 3, 2}, {2, 2, 2}, {2, 2, 2}, {2, 2, 2}, {3, 2, 2}, {2, 2, 2},
    {1, 3, 3}, {2, 3, 2}, {2, 2, 2}, {2, 2, 2}, {2, 2, 2}, {2, 2, 2}, {0, 3, 3}, {2, 2, 2},
};

// Rounds up, since a tile that is partly used counts in full: 33 texels in tiles of 8 are (33 + 7)
// >> 3 = 5.
u32 Tiles(u32 texels, u32 shift) { return (texels + (1u << shift) - 1) >> shift; }

void WriteGuestTexObj(GuestTexObj object, const TextureImage& image) {
  // Clears user data, palette name and LOD settings too, so nothing of an earlier texture
  // survives.
  for (u32 offset = 0; offset < GuestTexObj::kSize; offset += 4)
    Memory::Write32(object.address + offset, 0);
  const bool indexed = IsPaletteTexFormat(image.format);
  Set(object.Mode0(), kWrapS, image.wrapS);
  Set(object.Mode0(), kWrapT, image.wrapT);
  Set(object.Mode0(), kMagLinear, 1);
  // Indexed mipmaps take the nearest level, others blend two; without mipmaps the filter is plain
  // linear.
  const GXTexFilter mipFilter = indexed ? GX_LIN_MIP_NEAR : GX_LIN_MIP_LIN;
  Set(object.Mode0(), kMinFilter, HardwareFilter(image.mipmap ? mipFilter : GX_LINEAR));
  // In sixteenths: 64x16 has the last level 6, stored as 96. A size of 0 is left out because
  // bit_width(0) - 1 would wrap.
  if (const u32 longer = std::max(image.width, image.height); image.mipmap && longer != 0)
    Set(object.Mode1(), kMaxLod, (std::bit_width(longer) - 1) * 16);

  const u32 lastColumn = image.width - 1u, lastRow = image.height - 1u;
  const u32 format = image.format & 0xF;
  // Holds the last column and row, so that ten bits reach 1024: 640x480 is stored as 639 and 479.
  // Image() adds the 1 again.
  object.Image0() = (lastColumn & 0x3FF) | (lastRow & 0x3FF) << 10 | format << 20;
  // Counted in units of 32 bytes, so the low five address bits are lost: 0x345660 is stored as
  // 0x1A2B3.
  object.Image3() = image.address >> 5 & 0xFFFFFF;
  // Image0 has room for four bits of the format only, so Image() takes the full value from here.
  object.Format() = image.format;

  const TileRule rule = kTileRules[format];
  // The product is taken before the mask. A 20x20 texture in tiles of 8x4 needs 3 * 5 = 15.
  object.LoadCount() = Tiles(image.width, rule.columns) * Tiles(image.height, rule.rows) & 0x7FFF;
  object.LoadFormat() = rule.loadFormat;
  object.Flags() =
      (image.mipmap ? kGuestTexObjMipmapped : 0) | (indexed ? 0 : kGuestTexObjNotIndexed);
}

void Init(const char* name, u32 object, u32 texels, u32 width, u32 height, u32 format, u32 wrapS,
          u32 wrapT, u32 mipmap, const std::string& more = "") {
  // Only logged; the object is written all the same.
  if (width == 0 || height == 0) {
    const CpuContext caller = Caller();
    std::fprintf(stderr,
                 "[gx] %s zero size oa=0x%08X da=0x%08X w=%u h=%u f=%u ws=%u wt=%u m=%u%s "
                 "pc=0x%08X lr=0x%08X\n",
                 name, object, texels, width, height, format, wrapS, wrapT, mipmap, more.c_str(),
                 caller.pc, caller.lr);
  }
  WriteGuestTexObj({object}, {CanonicalizeGxMainRamAddress(texels), static_cast<u16>(width),
                              static_cast<u16>(height), format, wrapS, wrapT, mipmap != 0});
}

}  // namespace

TextureImage GuestTexObj::Image() const {
  const u32 mode = Mode0(), size = Image0();
  return {.address = Image3() << 5,
          .width = static_cast<u16>((size & 0x3FF) + 1),
          .height = static_cast<u16>((size >> 10 & 0x3FF) + 1),
          .format = Format(),
          .wrapS = Get(mode, kWrapS),
          .wrapT = Get(mode, kWrapT),
          .mipmap = (Flags() & kGuestTexObjMipmapped) != 0};
}

// The bias goes through s8 to get its sign back: 0xF0 is -16, which gives -0.5.
TextureSampling GuestTexObj::Sampling() const {
  const u32 mode = Mode0(), lod = Mode1();
  return {.minFilter = FilterOf(Get(mode, kMinFilter)),
          .magFilter = GXTexFilter{Get(mode, kMagLinear)},
          .minLod = static_cast<f32>(Get(lod, kMinLod)) / 16,
          .maxLod = static_cast<f32>(Get(lod, kMaxLod)) / 16,
          .lodBias = static_cast<f32>(static_cast<s8>(Get(mode, kLodBias))) / 32,
          .biasClamp = Get(mode, kBiasClamp) != 0,
          .edgeLod = Get(mode, kEdgeLodOff) == 0,
          .maxAniso = Get(mode, kMaxAniso)};
}

void GX__InitTexObj_801707f8(u32 object, u32 texels, u32 width, u32 height, u32 format, u32 wrapS,
                             u32 wrapT, u32 mipmap) {
  Init("GXInitTexObj", object, texels, width, height, format, wrapS, wrapT, mipmap);
}

void GX__InitTexObjCI_80170a04(u32 object, u32 texels, u32 width, u32 height, u32 format, u32 wrapS,
                               u32 wrapT, u32 mipmap, u32 tlutName) {
  Init("GXInitTexObjCI", object, texels, width, height, format, wrapS, wrapT, mipmap,
       " tl=" + std::to_string(tlutName));
  // Has to follow Init, which sets the palette name to 0.
  GX__InitTexObjTlut_80170b64(object, tlutName);
}

void GX__InitTexObjLOD_80170a4c(u32 object, u32 minFilter, u32 magFilter, f32 minLod, f32 maxLod,
                                f32 lodBias, u32 biasClamp, u32 edgeLod, u32 maxAniso) {
  const GuestTexObj texture{object};
  // Never below 0 for a number, which keeps the bounds of the clamp further down in order, as
  // std::clamp requires.
  const f32 last = std::max(maxLod, 0.0f);
  GX__InitTexObjFilter_80170b6c(object, minFilter, magFilter);
  Set(texture.Mode0(), kEdgeLodOff, edgeLod == 0);
  Set(texture.Mode0(), kLodBias, Fixed(lodBias, 32));
  Set(texture.Mode0(), kMaxAniso, maxAniso);
  Set(texture.Mode0(), kBiasClamp, biasClamp != 0);
  // A minLod of 3 with a maxLod of 2 becomes 2 and is stored as 32.
  Set(texture.Mode1(), kMinLod, Fixed(std::clamp(minLod, 0.0f, last), 16));
  Set(texture.Mode1(), kMaxLod, Fixed(last, 16));
}

void GX__InitTexObjWrapMode_80170b50(u32 object, u32 wrapS, u32 wrapT) {
  Set(GuestTexObj{object}.Mode0(), kWrapS, wrapS);
  Set(GuestTexObj{object}.Mode0(), kWrapT, wrapT);
}
void GX__InitTexObjTlut_80170b64(u32 object, u32 tlutName) {
  GuestTexObj{object}.TlutName() = tlutName;
}
void GX__InitTexObjFilter_80170b6c(u32 object, u32 minFilter, u32 magFilter) {
  // One bit is all there is, so any filter other than GX_LINEAR counts as nearest.
  Set(GuestTexObj{object}.Mode0(), kMagLinear, magFilter == GX_LINEAR);
  Set(GuestTexObj{object}.Mode0(), kMinFilter, HardwareFilter(minFilter));
}
void GX__InitTexObjLODBias_80170b94(u32 object, f32 bias) {
  // The limits fit a signed byte: -4 gives -128 and 3.99 gives 127. A bias of 4 would give 128,
  // which reads back as -4.
  Set(GuestTexObj{object}.Mode0(), kLodBias, Fixed(std::clamp(bias, -4.0f, 3.99f), 32));
}
void GX__InitTexObjUserData_80170be8(u32 object, u32 userData) {
  GuestTexObj{object}.UserData() = userData;
}

// All arguments but the first are guest addresses for the results; one that is 0 is skipped.
void GX__GetTexObjAll_80170bf8(u32 object, u32 address, u32 width, u32 height, u32 format,
                               u32 wrapS, u32 wrapT, u32 mipmap) {
  const TextureImage image = GuestTexObj{object}.Image();
  StoreUnlessNull(address, image.address);
  StoreUnlessNull(width, image.width);
  StoreUnlessNull(height, image.height);
  StoreUnlessNull(format, image.format);
  StoreUnlessNull(wrapS, image.wrapS);
  StoreUnlessNull(wrapT, image.wrapT);
  // A single byte, as GXBool is; a wider store would overwrite what lies next to it.
  StoreUnlessNull(mipmap, u8{image.mipmap});
}

void GX__GetTexObjLODAll_80170cbc(u32 object, u32 minFilter, u32 magFilter, u32 minLod, u32 maxLod,
                                  u32 lodBias, u32 biasClamp, u32 edgeLod, u32 maxAniso) {
  // The values come back as the object holds them, so a maxLod set to 1.3 returns as 1.25.
  const TextureSampling sampling = GuestTexObj{object}.Sampling();
  StoreUnlessNull(minFilter, u32{sampling.minFilter});
  StoreUnlessNull(magFilter, u32{sampling.magFilter});
  StoreUnlessNull(minLod, sampling.minLod);
  StoreUnlessNull(maxLod, sampling.maxLod);
  StoreUnlessNull(lodBias, sampling.lodBias);
  StoreUnlessNull(biasClamp, u8{sampling.biasClamp});
  StoreUnlessNull(edgeLod, u8{sampling.edgeLod});
  StoreUnlessNull(maxAniso, sampling.maxAniso);
}
