// Textures that a service keeps for the next time they are asked for, up to a number of bytes.
//
// Room is made by dropping those that no draw has sampled for longest. What is on the screen is
// never dropped: it would be made anew in the next frame, and again in every one after. Decoding
// thread with the GPU mutex.
#pragma once

#include <algorithm>
#include <map>
#include <utility>

#include "ochre/core/render_target.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx {

template <class Key>
class TextureBudget {
 public:
  explicit TextureBudget(u64 bytes) : budget_(bytes) {}

  TexturePtr Find(const Key& key) {
    const auto found = entries_.find(key);
    if (found == entries_.end()) return nullptr;
    found->second.texture->lastUse = current_frame();
    return found->second.texture;
  }

  // False: there is no room, and the texture is not kept. `key` must be new.
  bool Add(const Key& key, const TexturePtr& texture, u64 bytes) {
    if (!MakeRoom(bytes)) return false;
    texture->lastUse = current_frame();
    entries_.emplace(key, Entry{texture, bytes});
    used_ += bytes;
    return true;
  }

  u64 bytes() const { return used_; }
  size_t size() const { return entries_.size(); }

  void Clear() {
    entries_.clear();
    used_ = 0;
  }

 private:
  static constexpr u32 kIdleFrames = 60;

  struct Entry {
    TexturePtr texture;
    u64 bytes;
  };

  bool MakeRoom(u64 bytes) {
    if (bytes > budget_) return false;
    while (used_ + bytes > budget_) {
      const auto oldest = std::ranges::min_element(
          entries_, {}, [](const auto& entry) { return entry.second.texture->lastUse; });
      TextureRef& texture = *oldest->second.texture;
      if (current_frame() - texture.lastUse < kIdleFrames) return false;
      texture.dropped = true;
      ++g_droppedTextures;
      used_ -= oldest->second.bytes;
      entries_.erase(oldest);
    }
    return true;
  }

  const u64 budget_;
  u64 used_ = 0;
  std::map<Key, Entry> entries_;
};

}  // namespace ochre::gfx
