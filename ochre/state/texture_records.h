// What the GX state knows of textures: bound objects, palettes and framebuffer copies.
#pragma once

#include <functional>

#include "gx/gx_objects.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx {

// A texture as a draw samples it.
struct TextureBind {
  TexturePtr texture;  // null: this map has none
  GXTexObj_ texObj{};  // where it came from; its mode words decide how it is sampled

  // The sampler that the game's modes, the texture's mip levels and the player's anisotropy ask
  // for.
  wgpu::SamplerDescriptor get_descriptor() const;
};

}  // namespace ochre::gfx

namespace ochre::gx {

struct TlutSlot {
  u32 loadWord = 0;       // the load-source register at the last load
  u16 loadedEntries = 0;  // of that load
  const void* data = nullptr;
  u32 format = 0;  // GXTlutFmt
  u16 count = 0;
  u32 id = 0;
  u64 version = 0;  // of raw bindings: a write generation, which needs all 64 bits
  u8 flags = 0;     // kTexObjRawBinding
};

// One framebuffer copy. `destination` is always the pointer that Memory::GetPointer gives for the
// guest address: other views of the same memory would split the records.
struct CopyTextureKey {
  const void* destination = nullptr;
  u32 width = 0;  // in game pixels
  u32 height = 0;
  u32 format = 0;  // GXTexFmt of the copy

  bool operator==(const CopyTextureKey&) const = default;
};

struct CopyTextureKeyHash {
  size_t operator()(const CopyTextureKey& key) const {
    const u64 shape = (u64{key.width} << 40) ^ (u64{key.height} << 16) ^ key.format;
    return std::hash<const void*>{}(key.destination) * 31 + std::hash<u64>{}(shape);
  }
};

struct CopyTextureRef {
  gfx::TexturePtr texture;
  u32 copyCount = 0;  // copies made into this record
  u32 lastCopyFrame = 0;
  u32 sampledFrame = 0;
  u32 width = 0;
  u32 height = 0;
  u32 format = 0;
  bool sampled = false;  // by a draw, since `texture` was made
};

// The framebuffer copy that is shown.
struct DisplayCopySource {
  gfx::TexturePtr texture;
  wgpu::BindGroup copyBindGroup;  // for the copy pipeline; made when the texture is first shown
  u32 width = 0;
  u32 height = 0;
  u64 trackedCopy = 0;  // tag of the record of tracked display copies
};

}  // namespace ochre::gx
