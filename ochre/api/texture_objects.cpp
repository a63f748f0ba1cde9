// Texture objects: plain records of the caller, and their way into the texture maps.
#include <algorithm>
#include <bit>

#include "gx/gx_texture.h"
#include "ochre/api/register_shadow.h"
#include "ochre/core/log.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/stream_writer.h"
#include "ochre/texture/texture_object.h"

using namespace ochre;
using namespace ochre::gx;

namespace {

constexpr Module Log{"ochre::gx"};

// Ids start at 1, since 0 marks a destroyed object. A counter that has wrapped round to 0 makes
// InitObject report a fatal error.
u32 s_nextObjectId = 1;

u32 HardwareMinFilter(GXTexFilter filter) {
  // Indexed by GXTexFilter. In the codes, 4 means linear within a level, and the low two bits
  // choose no mipmaps, the nearest level or a blend of levels. The modulo keeps an out-of-range
  // filter inside the table.
  constexpr u32 kCodes[] = {0, 4, 1, 5, 2, 6};
  return kCodes[filter % std::size(kCodes)];
}

void SetFilter(GXTexObj* object, GXTexFilter minFilter, GXTexFilter magFilter) {
  set_bits(object->mode0, 4, 1, magFilter == GX_LINEAR);
  set_bits(object->mode0, 5, 3, HardwareMinFilter(minFilter));
}

// Levels of detail are stored in sixteenths: 2.5 becomes 40, and the upper limit of 10 becomes
// 160, which fits the eight-bit field.
u32 EncodeLod(f32 lod) { return u32(std::clamp(lod, 0.0f, 10.0f) * 16.0f); }

// Common start of both initialisers. The whole record is replaced, so the palette name, user data
// and earlier filter settings are lost, and the object gets a new id. Width and height go into
// image0 less one and cut to ten bits, while the separate fields keep them in full; the top byte
// is replaced when the object is loaded into a map.
void InitObject(GXTexObj* object, const void* data, u16 width, u16 height, GXTexFmt format,
                GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap) {
  if (s_nextObjectId == 0) Log.fatal("texObj ID overflow");
  *object = {
      .mode0 = u32{wrapS} | u32{wrapT} << 2,
      .image0 = ((width - 1u) & 0x3FF) | ((height - 1u) & 0x3FF) << 10 | (format & 0xF) << 20 |
                0xFF000000,
      .data = reinterpret_cast<u64>(data),
      .width = width,
      .height = height,
      .format = format,
      .id = s_nextObjectId++,
      .dataGeneration = 1,
      .flags = mipmap ? kTexObjMipmapped : u8{0},
  };
  SetFilter(object, mipmap ? GX_LIN_MIP_LIN : GX_LINEAR, GX_LINEAR);
  if (mipmap) {
    // The largest level is the number of halvings down to one texel: 64x16 gives 7 - 1 = 6, stored
    // as 96 sixteenths. The 1 in the maximum keeps a zero size from making the subtraction wrap.
    const u32 halvings = std::bit_width(std::max<u32>({width, height, 1})) - 1;
    set_bits(object->mode1, 8, 8, halvings * 16);
  }
}

u32 MapRegister(fifo::TexMapRegister group, u32 map) {
  return fifo::tex_map_register(group, map) << 24;
}

// Puts the register number for this map into the top byte and keeps the low 24 bits. The word is
// updated in place, so the same object can later be loaded into another map.
void WriteMapRegister(u32& word, fifo::TexMapRegister group, u32 map) {
  word = (word & 0xFFFFFF) | MapRegister(group, map);
  fifo::write_bp(word);
}

}  // namespace

void GXInitTexObj(GXTexObj* object, const void* data, u16 width, u16 height, GXTexFmt format,
                  GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap) {
  InitObject(object, data, width, height, format, wrapS, wrapT, mipmap);
  // This flag makes GXLoadTexObj skip the palette register; GXInitTexObjCI leaves it clear.
  object->flags |= kTexObjNotIndexed;
}

void GXInitTexObjCI(GXTexObj* object, const void* data, u16 width, u16 height, GXTexFmt format,
                    GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap, u32 tlutName) {
  InitObject(object, data, width, height, format, wrapS, wrapT, mipmap);
  object->tlutName = tlutName;
}

void GXInitTexObjLOD(GXTexObj* object, GXTexFilter minFilter, GXTexFilter magFilter, f32 minLod,
                     f32 maxLod, f32 lodBias, bool biasClamp, bool edgeLod, GXAnisotropy maxAniso) {
  SetFilter(object, minFilter, magFilter);
  GXInitTexObjMinLOD(object, minLod);
  GXInitTexObjMaxLOD(object, maxLod);
  GXInitTexObjLODBias(object, lodBias);
  GXInitTexObjBiasClamp(object, biasClamp);
  GXInitTexObjEdgeLOD(object, edgeLod);
  GXInitTexObjMaxAniso(object, maxAniso);
}

void GXInitTexObjData(GXTexObj* object, const void* data) {
  object->data = reinterpret_cast<u64>(data);
  // The id stays the same, so the raised generation is what shows that the data was set anew, even
  // at the same address.
  ++object->dataGeneration;
}

void GXInitTexObjWrapMode(GXTexObj* object, GXTexWrapMode wrapS, GXTexWrapMode wrapT) {
  set_bits(object->mode0, 0, 2, wrapS);
  set_bits(object->mode0, 2, 2, wrapT);
}
void GXInitTexObjTlut(GXTexObj* object, u32 tlutName) { object->tlutName = tlutName; }
void GXInitTexObjFilter(GXTexObj* object, GXTexFilter minFilter, GXTexFilter magFilter) {
  SetFilter(object, minFilter, magFilter);
}
void GXInitTexObjMaxLOD(GXTexObj* object, f32 maxLod) {
  set_bits(object->mode1, 8, 8, EncodeLod(maxLod));
}
void GXInitTexObjMinLOD(GXTexObj* object, f32 minLod) {
  set_bits(object->mode1, 0, 8, EncodeLod(minLod));
}
void GXInitTexObjLODBias(GXTexObj* object, f32 lodBias) {
  // The bias is a signed eight-bit number in steps of 1/32: -0.5 becomes -16. The upper limit is
  // 3.99 because 4 would give 128, one more than the field can hold; 3.99 gives 127.
  set_bits(object->mode0, 9, 8, u32(s32(std::clamp(lodBias, -4.0f, 3.99f) * 32.0f)));
}
void GXInitTexObjBiasClamp(GXTexObj* object, bool biasClamp) {
  set_bits(object->mode0, 21, 1, biasClamp);
}
void GXInitTexObjEdgeLOD(GXTexObj* object, bool edgeLod) {
  // The register bit has the opposite sense of the argument, hence the negation.
  set_bits(object->mode0, 8, 1, !edgeLod);
}
void GXInitTexObjMaxAniso(GXTexObj* object, GXAnisotropy maxAniso) {
  set_bits(object->mode0, 19, 2, maxAniso);
}
void GXInitTexObjUserData(GXTexObj* object, void* userData) {
  object->userData = reinterpret_cast<u64>(userData);
}
void GXDestroyTexObj(GXTexObj* object) { object->id = 0; }

void* GXGetTexObjUserData(const GXTexObj* object) {
  return reinterpret_cast<void*>(object->userData);
}
void* GXGetTexObjData(const GXTexObj* object) { return reinterpret_cast<void*>(object->data); }
u16 GXGetTexObjWidth(const GXTexObj* object) { return u16(gfx::width_of(*object)); }
u16 GXGetTexObjHeight(const GXTexObj* object) { return u16(gfx::height_of(*object)); }
GXTexFmt GXGetTexObjFmt(const GXTexObj* object) { return GXTexFmt{gfx::format_of(*object)}; }
GXTexWrapMode GXGetTexObjWrapS(const GXTexObj* object) {
  return GXTexWrapMode{get_bits(object->mode0, 0, 2)};
}
GXTexWrapMode GXGetTexObjWrapT(const GXTexObj* object) {
  return GXTexWrapMode{get_bits(object->mode0, 2, 2)};
}
bool GXGetTexObjMipMap(const GXTexObj* object) { return object->flags & kTexObjMipmapped; }
u32 GXGetTexObjTlut(const GXTexObj* object) { return object->tlutName; }

// Loads the object twice over: first as registers, then as a subcommand with what the registers
// cannot carry, such as the 64-bit data address, the id and the data generation. The object's
// register words are changed on the way, which is why it is not const.
void GXLoadTexObj(GXTexObj* object, GXTexMapID map) {
  using enum fifo::TexMapRegister;
  WriteMapRegister(object->mode0, Mode0, map);
  WriteMapRegister(object->mode1, Mode1, map);
  WriteMapRegister(object->image0, Image0, map);
  fifo::write_bp(MapRegister(Image1, map));  // no texture memory to place the texels in
  fifo::write_bp(MapRegister(Image2, map));
  WriteMapRegister(object->image3, Image3, map);
  if (!(object->flags & kTexObjNotIndexed)) {
    fifo::write_bp(MapRegister(Palette, map) | (object->tlutName & 0xFFFFFF));
  }
  // Copied after WriteMapRegister, so the shadow words already carry this map's register number.
  // The texture's size may differ from the last one, so the coordinate scales become dirty too.
  g_shadow.texImage0[map & 7] = object->image0;
  g_shadow.texMode0[map & 7] = object->mode0;
  g_shadow.dirtyFlags |= kDirtyTexCoordScale;

  // The reader takes these fields by position, so their order and widths are part of the stream
  // format.
  fifo::write_subcommand(fifo::kSubBindTexture);
  fifo::write_u8(u8(map));
  fifo::write_u64(object->data);
  fifo::write_u32(gfx::width_of(*object));
  fifo::write_u32(gfx::height_of(*object));
  fifo::write_u32(gfx::format_of(*object));
  fifo::write_u32(object->tlutName);
  fifo::write_u8(object->flags & kTexObjMipmapped);
  fifo::write_u32(object->id);
  fifo::write_u32(object->dataGeneration);
}
