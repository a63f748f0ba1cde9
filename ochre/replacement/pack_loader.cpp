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
  if (!image) return {key, nullptr};
  const TexturePtr texture =
      new_host_texture_2d(image->width, image->height, image->mipCount, image->format,
                          fmt::format("TextureReplacement {}", format_replacement_filename(key)));
  texture->isReplacement = true;
  write_texture(*texture, image->data);
  return {key, texture, image->data.size()};
}

}  // namespace

PackLoader::PackLoader() {
  // Most of the machine is the game's.
  const u32 count = std::clamp(platform::CountProcessors().logical / 4, 1u, 4u);
  for (u32 i = 0; i < count; ++i) threads_.emplace_back([this] { Work(); });
}

PackLoader::~PackLoader() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  wake_.notify_all();
  for (std::thread& thread : threads_) thread.join();
}

void PackLoader::Add(const RuntimeTextureKey& key, const std::filesystem::path& path) {
  {
    const std::lock_guard lock(mutex_);
    jobs_.push_back({key, path});
    ++unfinished_;
  }
  wake_.notify_one();
}

std::vector<LoadedPicture> PackLoader::Take() {
  if (!anyReady_) return {};
  const std::lock_guard lock(mutex_);
  anyReady_ = false;
  return std::exchange(ready_, {});
}

void PackLoader::WaitUntil(std::chrono::steady_clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  idle_.wait_until(lock, deadline, [this] { return unfinished_ == 0; });
}

void PackLoader::Work() {
  platform::NameCurrentThread("Ochre pack");
  std::unique_lock lock(mutex_);
  for (;;) {
    wake_.wait(lock, [this] { return stop_ || !jobs_.empty(); });
    if (stop_) return;
    const Job job = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    LoadedPicture picture = Load(job.key, job.path);
    lock.lock();
    ready_.push_back(std::move(picture));
    anyReady_ = true;
    if (--unfinished_ == 0) idle_.notify_all();
  }
}

}  // namespace ochre::gfx::texture_replacement
