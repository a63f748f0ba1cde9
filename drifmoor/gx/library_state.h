// What the graphics library keeps in guest memory. The game's code reads and writes it too, so the
// host functions leave it as the console's own would.
#pragma once

#include "drifmoor/guest_field.h"

// The library's record of the registers. Most of it nobody reads.
struct GuestGxData {
  static constexpr u32 kSize = 0x600;
  u32 address;

  Field<u16> PendingWrites() const { return {address + 0x002}; }  // 0: none
  Field<u32> Status() const { return {address + 0x008}; }         // PixelEngine is its lower half
  Field<u16> PixelEngine() const { return {address + 0x00A}; }
  Field<u32> TexCoordScaleS(u32 coord) const { return {address + 0x108 + coord * 4}; }
  Field<u32> TexCoordScaleT(u32 coord) const { return {address + 0x128 + coord * 4}; }
  Field<u32> ScissorTopLeft() const { return {address + 0x148}; }
  Field<u32> ScissorBottomRight() const { return {address + 0x14C}; }
  Field<u32> DisplayCopyControl() const { return {address + 0x23C}; }
  Field<u32> TextureCopyControl() const { return {address + 0x24C}; }
  Field<f32> DepthOffset() const { return {address + 0x55C}; }
  Field<f32> DepthScale() const { return {address + 0x560}; }
  Field<u32> ManualTexCoordScales() const { return {address + 0x5E4}; }  // bit n: coordinate n
  Field<u8> InDisplayList() const { return {address + 0x5F8}; }
  Field<u8> SaveOnDisplayList() const { return {address + 0x5F9}; }
  Field<u32> DirtyState() const { return {address + 0x5FC}; }
};

inline constexpr Field<u32> kGxDataAddress{0x803886C8};  // 0 until the library has started

// Calls `change` with the record, when there is one.
template <typename Change>
void WithGxData(Change change) {
  if (const u32 address = kGxDataAddress; address != 0) change(GuestGxData{address});
}

// After everything that stands for register writes.
inline void NoteRegistersWritten() {
  WithGxData([](GuestGxData gx) { gx.PendingWrites() = 0; });
}

// Changes bits of a word: `count` of them from `first` on.
constexpr u32 WithBits(u32 word, u32 first, u32 count, u32 value) {
  const u32 mask = ((1u << count) - 1) << first;
  return (word & ~mask) | (value << first & mask);
}
