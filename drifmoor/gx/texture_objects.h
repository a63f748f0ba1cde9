// What a texture object of the game says. Its 32 bytes in guest memory are all there is to it: the
// game may copy them, or write them itself.
#pragma once

#include "drifmoor/guest_field.h"
#include "gx/gx_enums.h"

struct TextureImage {
  u32 address;  // physical
  u16 width;
  u16 height;
  u32 format;  // GXTexFmt
  u32 wrapS;
  u32 wrapT;
  bool mipmap;
  bool operator==(const TextureImage&) const = default;
};

struct TextureSampling {
  GXTexFilter minFilter;
  GXTexFilter magFilter;
  f32 minLod;
  f32 maxLod;
  f32 lodBias;
  bool biasClamp;
  bool edgeLod;
  u32 maxAniso;
  bool operator==(const TextureSampling&) const = default;
};

struct GuestTexObj {
  static constexpr u32 kSize = 32;
  u32 address;

  TextureImage Image() const;
  TextureSampling Sampling() const;

  Field<u32> Mode0() const { return {address}; }
  Field<u32> Mode1() const { return {address + 0x04}; }
  Field<u32> Image0() const { return {address + 0x08}; }
  Field<u32> Image3() const { return {address + 0x0C}; }
  Field<u32> UserData() const { return {address + 0x10}; }
  Field<u32> Format() const { return {address + 0x14}; }
  Field<u32> TlutName() const { return {address + 0x18}; }
  Field<u16> LoadCount() const { return {address + 0x1C}; }  // of tiles
  Field<u8> LoadFormat() const { return {address + 0x1E}; }
  Field<u8> Flags() const { return {address + 0x1F}; }
};

inline constexpr u8 kGuestTexObjMipmapped = 1;
inline constexpr u8 kGuestTexObjNotIndexed = 2;

constexpr bool IsPaletteTexFormat(u32 format) {
  return format >= GX_TF_C4 && format <= GX_TF_C14X2;
}
