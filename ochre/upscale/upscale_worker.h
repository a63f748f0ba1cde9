// The thread that enlarges textures and uploads them. Whoever draws then only has to take them:
// uploading 4 MiB there took up to 13 ms of a frame.
#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "ochre/core/job_threads.h"
#include "ochre/texture/texture_object.h"
#include "ochre/texture/texture_ref.h"
#include "ochre/upscale/super_xbr.h"

namespace ochre::gfx::texture_upscale {

struct Job {
  std::weak_ptr<TextureRef> texture;  // gone: nobody needs the result any more
  std::vector<u8> data;               // as the game has it
  TextureShape shape;
  EdgeModes edges;
  u32 factor = 2;
  f32 sharpen = 0;
  u64 hash = 0;
};

struct Image {
  std::vector<u8> pixels;  // RGBA8, all levels back to back; empty: this texture can't be enlarged
  u32 levels = 1;
  u64 cpuMicroseconds = 0;
};

// Enlarges the largest level; the others follow as they are, each in the place of its size. The GPU
// then shows from afar what it showed before, and more only from near. Pure; any thread.
Image run_job(const Job& job);

struct Result {
  TexturePtr texture;  // null: this one can't be enlarged
  u64 bytes = 0;
  u64 cpuMicroseconds = 0;
};

class UpscaleWorker {
 public:
  void Add(Job job);
  // The result of the oldest job that waits for one. Nothing: it isn't ready. Costs nothing while
  // none is.
  std::optional<Result> TakeOldest();

 private:
  std::atomic<u32> ready_{0};
  std::mutex mutex_;
  std::deque<Result> results_;  // under mutex_
  // Last: it uses all of the above.
  JobThreads thread_{"Ochre upscale", 1, platform::ThreadPriority::BelowNormal};
};

}  // namespace ochre::gfx::texture_upscale
