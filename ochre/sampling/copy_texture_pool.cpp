// Where textures for framebuffer copies come from.
#include <algorithm>
#include <vector>

#include "ochre/core/render_target.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/sampling/copy_texture_cache.h"
#include "ochre/texture/copy_formats.h"
#include "ochre/texture/texture_factory.h"

namespace ochre::gx {
namespace {

// A texture stays listed here while it is handed out; the reference count alone tells whether it
// can be given out again.
struct CopyTexturePoolEntry {
  CopyTextureKey key;
  gfx::TexturePtr texture;
  u32 frameAdded;

  // The pool's own reference counts as one, so any record or recorded pass that still holds the
  // texture makes this false.
  bool free() const { return texture.use_count() <= 1; }
};

// Decoding thread. Never destroyed: the GPU library may be gone when the process ends.
std::vector<CopyTexturePoolEntry>& Pool() {
  static auto& pool = *new std::vector<CopyTexturePoolEntry>;
  return pool;
}

// Limits how many textures of one key are listed, not how many may exist.
constexpr size_t kPooledPerKey = 3;

}  // namespace

gfx::TexturePtr acquire_copy_texture(const CopyTextureKey& key, gfx::Size size) {
  std::vector<CopyTexturePoolEntry>& pool = Pool();
  const auto sized = [&](const CopyTexturePoolEntry& entry) {
    return entry.texture->width == size.width && entry.texture->height == size.height;
  };
  // Spares of an earlier render size will not be needed again.
  std::erase_if(
      pool, [&](const auto& entry) { return entry.key == key && entry.free() && !sized(entry); });
  size_t inUse = 0;
  for (const CopyTexturePoolEntry& entry : pool) {
    if (entry.key != key) continue;
    // No size check is needed: free entries of this key with another size were erased above. Those
    // still in use remain and count towards the limit.
    if (entry.free()) return entry.texture;
    ++inUse;
  }

  // Formats that need no conversion pass share RGBA8, except RGB565, which keeps its own format.
  const u32 format = key.format;
  const gfx::TexturePtr texture =
      gfx::needs_conversion(format)
          ? gfx::new_conv_texture(size.width, size.height, format, "Copy Conv Texture")
          : gfx::new_render_texture(size.width, size.height,
                                    format == GX_TF_RGB565 ? GX_TF_RGB565 : GX_TF_RGBA8,
                                    "Resolved Texture");
  // With three already in use, a fourth texture is handed out but not listed, and goes away with
  // its last holder. The frame noted here is not renewed on reuse, so age runs from creation.
  if (inUse < kPooledPerKey) pool.push_back({key, texture, gfx::current_frame()});
  return texture;
}

void prune_copy_texture_pool(const void* destination) {
  std::erase_if(Pool(), [&](const auto& entry) {
    // Entries in use are dropped as well; their other holders keep the textures alive.
    return destination == nullptr || entry.key.destination == destination;
  });
}

u64 prune_copy_texture_pool_spares(u64 keep, u32 idleFrames) {
  std::vector<CopyTexturePoolEntry>& pool = Pool();
  std::vector<u32> spares;  // when each was added
  const auto isSpare = [now = gfx::current_frame(), idleFrames](const CopyTexturePoolEntry& entry) {
    return entry.free() && now - entry.frameAdded > idleFrames;
  };
  for (const CopyTexturePoolEntry& entry : pool) {
    if (isSpare(entry)) spares.push_back(entry.frameAdded);
  }
  // Also guarantees that dropped is at least 1 for the index below.
  if (spares.size() <= keep) return 0;
  const u64 dropped = spares.size() - keep;
  // Spares added in frames 10, 20, 20 and 30 with keep = 2 give dropped = 2 and newestDropped =
  // 20. One spare is older than that, so left = 1: the one from frame 10 goes, and just one of the
  // two from frame 20.
  std::ranges::sort(spares);
  // Several may have been added in the frame where the limit falls: drop no more than the number.
  const u32 newestDropped = spares[dropped - 1];
  u64 left =
      dropped - static_cast<u64>(std::ranges::lower_bound(spares, newestDropped) - spares.begin());
  std::erase_if(pool, [&](const CopyTexturePoolEntry& entry) {
    if (!isSpare(entry) || entry.frameAdded > newestDropped) return false;
    // Only entries from the limiting frame use up left; the test for zero keeps it from wrapping.
    return entry.frameAdded < newestDropped || (left != 0 && left-- != 0);
  });
  return dropped;
}

u64 copy_texture_pool_bytes(std::unordered_set<const gfx::TextureRef*>& counted) {
  u64 bytes = 0;
  for (const CopyTexturePoolEntry& entry : Pool()) {
    // Textures in use count too, unless the caller has already added them through a record.
    if (counted.insert(entry.texture.get()).second)
      bytes += u64{entry.texture->width} * entry.texture->height * 4;
  }
  return bytes;
}

}  // namespace ochre::gx
