/*
 * Loads replacement pictures on a few worker threads. Add() queues a file, a worker reads it and
 * creates its texture, and Take() hands over what has finished since the last call. `unfinished_`
 * spans the time from Add() until the result is in `ready_`, so once it is 0 Take() can get
 * everything.
 */
#include "ochre/replacement/pack_loader.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "ochre/replacement/texture_pack.h"
#include "ochre/texture/texture_factory.h"
#include "platform/thread.h"

namespace ochre::gfx::texture_replacement {
namespace {

LoadedPicture Load(const RuntimeTextureKey& key, const std::filesystem::path& path) {
  const std::optional<ConvertedTexture> image = load_replacement(path);
  // A failure is delivered too, with a null texture, so the key still gets its answer.
  if (!image) return {key, nullptr};
  const TexturePtr texture =
      new_host_texture_2d(image->width, image->height, image->mipCount, image->format,
                          fmt::format("TextureReplacement {}", format_replacement_filename(key)));
  texture->isReplacement = true;
  write_texture(*texture, image->data);
  return {key, texture, image->data.size()};
}

}  // namespace

// Most of the machine is the game's.
PackLoader::PackLoader()
    : threads_("Ochre pack", std::clamp(platform::CountProcessors().logical / 4, 1u, 4u)) {}

void PackLoader::Add(const RuntimeTextureKey& key, const std::filesystem::path& path) {
  {
    // Counted before the task is queued: a quick worker could otherwise lower the count first.
    const std::lock_guard lock(mutex_);
    ++unfinished_;
  }
  threads_.Add([this, key, path] {
    // Outside the mutex, so that workers load side by side.
    LoadedPicture picture = Load(key, path);
    const std::lock_guard lock(mutex_);
    ready_.push_back(std::move(picture));
    anyReady_ = true;
    if (--unfinished_ == 0) idle_.notify_all();
  });
}

std::vector<LoadedPicture> PackLoader::Take() {
  if (!anyReady_) return {};
  const std::lock_guard lock(mutex_);
  // Cleared under the mutex together with the list, so a picture added meanwhile cannot lose its
  // flag.
  anyReady_ = false;
  return std::exchange(ready_, {});
}

void PackLoader::WaitUntil(std::chrono::steady_clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  idle_.wait_until(lock, deadline, [this] { return unfinished_ == 0; });
}

}  // namespace ochre::gfx::texture_replacement
