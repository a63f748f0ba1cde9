// Reads the pictures of a texture pack and uploads them beside the game: a large one takes most of
// a second.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <vector>

#include "ochre/core/job_threads.h"
#include "ochre/replacement/texture_name.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx::texture_replacement {

struct LoadedPicture {
  RuntimeTextureKey key;
  TexturePtr texture;  // null: the file can't be used
  u64 bytes = 0;
};

class PackLoader {
 public:
  PackLoader();

  void Add(const RuntimeTextureKey& key, const std::filesystem::path& path);
  // What has become ready since the last call. Costs nothing while nothing has.
  std::vector<LoadedPicture> Take();
  // Until all is ready, or the time has come.
  void WaitUntil(std::chrono::steady_clock::time_point deadline);

 private:
  std::atomic<bool> anyReady_{false};
  std::mutex mutex_;
  std::condition_variable idle_;
  // Under mutex_:
  std::vector<LoadedPicture> ready_;
  size_t unfinished_ = 0;

  JobThreads threads_;  // last: they use all of the above
};

}  // namespace ochre::gfx::texture_replacement
