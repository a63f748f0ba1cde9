// The framebuffer copies that draws may sample, and the memory they hold.
//
// A copy stays on the GPU. Its record here, under the guest address it went to, makes a
// later texture bound to that address sample the copy instead of guest memory. All of it belongs to
// the decoding thread or to the thread that begins frames, with the GPU mutex.
#pragma once

#include <functional>
#include <unordered_map>
#include <unordered_set>

#include "gx/gx_objects.h"
#include "ochre/core/geometry.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gx {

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
  u64 version = 0;  // no two pictures have the same; 0: none yet
  u32 lastCopyFrame = 0;
  u32 sampledFrame = 0;
  u32 width = 0;
  u32 height = 0;
  u32 format = 0;
  bool sampled = false;  // by a draw, since `texture` was made
};

struct CopyTextures {
  std::unordered_map<const void*, CopyTextureRef> byAddress;  // the latest for each
  std::unordered_map<CopyTextureKey, CopyTextureRef, CopyTextureKeyHash> byKey;
};
extern CopyTextures& g_copyTextures;

// The copy that this texture object samples, marked as sampled; null: it reads guest memory.
const CopyTextureRef* find_copy_texture_for_texobj(const GXTexObj_& object);
bool copy_ref_matches_texobj(const CopyTextureRef& record, const GXTexObj_& object);
// Keeps a copy's texture from being drawn over while the frame that samples it is not encoded yet.
void mark_copy_texture_sampled(const void* destination, CopyTextureRef& record);

void evict_copy_texture(const void* destination);
void clear_copy_texture_cache();     // renderer end
void enforce_copy_texture_budget();  // every frame begin

// ---- Pool of textures for copies ----

// One that nothing uses, as large as asked.
gfx::TexturePtr acquire_copy_texture(const CopyTextureKey& key, gfx::Size size);
void prune_copy_texture_pool(const void* destination);  // null: all
// Drops textures that nothing uses and that are older than `idleFrames`, except the newest `keep`.
u64 prune_copy_texture_pool_spares(u64 keep, u32 idleFrames);
// Bytes of pooled textures that are not in `counted` yet; adds them to it.
u64 copy_texture_pool_bytes(std::unordered_set<const gfx::TextureRef*>& counted);

}  // namespace ochre::gx
