/*
 * Turns a queued job into a texture: decodes the game's data to RGBA8, doubles the largest level
 * until the factor is reached, puts the game's own levels behind it and uploads the whole. Results
 * wait in a queue under a mutex, with an atomic count beside it for a cheap look from the drawing
 * side. A job that fails or is no longer wanted still yields a result, an empty one.
 */
#include "ochre/upscale/upscale_worker.h"

#include <algorithm>
#include <utility>

#include "ochre/core/log.h"
#include "ochre/texture/texture_decode.h"
#include "ochre/texture/texture_factory.h"
#include "ochre/upscale/upscale_trace.h"
#include "platform/precise_sleep.h"

namespace ochre::gfx::texture_upscale {
namespace {

constexpr Module Log{"ochre::gfx::texture_upscale"};

u64 RgbaBytes(u32 width, u32 height, u32 levels) {
  u64 size = 0;
  for (u32 level = 0; level < levels; ++level)
    size += u64{mip_size(width, level)} * mip_size(height, level) * 4;
  return size;
}

// One enlarged level.
std::vector<u8> Double(const Job& job, const std::vector<u8>& source, u32 width, u32 height) {
  std::vector<u8> result(source.size() * 4);
  super_xbr_2x(source.data(), width, height, job.edges, result.data());
  return result;
}

// The enlarged levels, largest first. What is enlarged further is not sharpened yet.
std::vector<std::vector<u8>> Enlarge(const Job& job, ArrayRef<u8> source) {
  // The source starts at the back and each doubling goes to the front. For 64x64 and factor 4 the
  // list becomes 256, 128, 64; then the 64 is dropped, as run_job appends the original itself. The
  // factor must be at least 2, or nothing is left.
  std::vector<std::vector<u8>> levels{{source.begin(), source.end()}};
  u32 width = job.shape.width, height = job.shape.height;
  for (; width < job.shape.width * job.factor; width *= 2, height *= 2)
    levels.insert(levels.begin(), Double(job, levels.front(), width, height));
  levels.pop_back();
  for (std::vector<u8>& level : levels) {
    if (job.sharpen > 0) unsharp_rgba(level.data(), width, height, job.edges, job.sharpen);
    width /= 2;
    height /= 2;
  }
  return levels;
}

}  // namespace

Image run_job(const Job& job) {
  const auto& [width, height, format, levels] = job.shape;
  const bool converted = format == GX_TF_RGBA8_PC;
  const ConvertedTexture decoded =
      converted ? ConvertedTexture{} : convert_texture(format, width, height, levels, job.data);
  // Levels that are images of their own would have to be sampled in a way of their own.
  if (decoded.hasArbitraryMips) return {};
  // Only a view: the bytes stay in job.data or in decoded, which has to live until the last use
  // below.
  const ArrayRef<u8> source = converted ? ArrayRef<u8>(job.data) : decoded.data;
  const u64 size = RgbaBytes(width, height, levels);
  if (source.size() < size) {
    Log.report(OCHRE_LOG_WARNING, "texture_upscale: {}x{} mips={} needs {} RGBA bytes, decoded {}",
               width, height, levels, size, source.size());
    return {};
  }

  const s64 start = platform::SteadyNanos();
  std::vector<std::vector<u8>> enlarged = Enlarge(job, source.first(RgbaBytes(width, height, 1)));
  Image image{.pixels = std::move(enlarged.front())};
  // A mip chain must have no gap, so the sizes in between go in too: 64x64 with 3 levels, times 4,
  // gives 256, 128, 64, 32, 16. Without mips the largest image is enough.
  if (levels > 1) {
    for (size_t i = 1; i < enlarged.size(); ++i)
      image.pixels.insert(image.pixels.end(), enlarged[i].begin(), enlarged[i].end());
    image.pixels.insert(image.pixels.end(), source.begin(),
                        source.begin() + static_cast<s64>(size));
    image.levels = levels + static_cast<u32>(enlarged.size());
  }
  image.cpuMicroseconds = static_cast<u64>(platform::SteadyNanos() - start) / 1000;
  trace_magenta(job, source, image.pixels);
  return image;
}

namespace {

Result MakeLarger(const Job& job) {
  if (job.texture.expired()) return {};
  const Image image = run_job(job);
  if (image.pixels.empty()) return {};
  const TexturePtr texture = new_dynamic_texture_2d(
      job.shape.width * job.factor, job.shape.height * job.factor, image.levels, GX_TF_RGBA8_PC,
      fmt::format("GX Static Texture (Super-xBR {}x)", job.factor));
  // Levels that the game's texture didn't have: 5 - 3 = 2 in the example of run_job, 0 for a
  // texture without mips.
  texture->extraLevels = image.levels - job.shape.mipCount;
  write_texture(*texture, image.pixels);
  return {texture, image.pixels.size(), image.cpuMicroseconds};
}

}  // namespace

void UpscaleWorker::Add(Job job) {
  thread_.Add([this, job = std::move(job)] {
    // Done before the lock is taken, so TakeOldest never waits for an enlargement.
    Result result = MakeLarger(job);
    const std::lock_guard lock(mutex_);
    results_.push_back(std::move(result));
    ++ready_;
  });
}

std::optional<Result> UpscaleWorker::TakeOldest() {
  // Looks without the lock. The count rises after the push, so above 0 there is a front to take,
  // as long as a single thread takes results.
  if (ready_ == 0) return {};
  const std::lock_guard lock(mutex_);
  Result result = std::move(results_.front());
  results_.pop_front();
  --ready_;
  return result;
}

}  // namespace ochre::gfx::texture_upscale
