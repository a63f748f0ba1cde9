/*
 * Gives textures a larger image some frames after they were made, so that the caller need not wait
 * for the filters. find_or_make looks for a finished texture by a hash of its source; failing
 * that, it returns the small one from `make` and queues a job for the worker. apply_completed
 * takes the results in queue order, caches the texture and swaps its image in place, so its
 * holders get the larger one. Settings and counters are atomics, but the service is reached
 * through a plain pointer without a lock: find_or_make, apply_completed and shutdown must not
 * overlap.
 */
#include "ochre/upscale/texture_upscale.h"

#include <xxhash.h>

#include <algorithm>
#include <atomic>
#include <compare>
#include <deque>
#include <memory>
#include <set>
#include <unordered_map>
#include <utility>

#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/device/device.h"
#include "ochre/texture/texture_budget.h"
#include "ochre/upscale/upscale_worker.h"

namespace ochre::gfx::texture_upscale {
namespace {

constexpr Module Log{"ochre::gfx::texture_upscale"};

constexpr u64 kCacheBytes = u64{768} << 20;
constexpr u32 kSmallestSide = 8;
constexpr u64 kMaxOutputTexels = 4'194'304;
// Frames that still wait to be encoded use the smaller image.
constexpr u32 kFramesUntilApplied = 3;
constexpr u32 kReportsOfAKind = 8;

// 1 means off; set_config lets only 1, 2 and 4 through.
std::atomic<u32> s_factor{1};
std::atomic<u32> s_maxSourceSize{256};
std::atomic<f32> s_sharpen{0};

// Any thread reads them. Never reset.
struct Counters {
  std::atomic<u64> upscaled{0}, cacheHits{0}, skipped{0}, pending{0}, cacheBytes{0},
      cpuMicroseconds{0};
};
Counters s_counters;

// Textures share an image only if all of these agree. The wrap modes count because they decide
// what the filters see beyond the borders.
struct CacheKey {
  u64 hash = 0;
  u32 width = 0;
  u32 height = 0;
  u32 format = 0;
  u32 levels = 0;
  u32 factor = 0;
  u32 wrapModes = 0;

  auto operator<=>(const CacheKey&) const = default;
};

// Memory in which textures lie.
struct DynamicSource {
  // 0 until a picture has been seen.
  u64 hash = 0;
  u32 lastFrame = 0;
  // Changes that followed each other within 600 frames; after a longer gap the count restarts at
  // 1.
  u32 changes = 0;
  bool disabled = false;
};

struct Waiting {
  // Weak, so that waiting here does not keep a texture alive.
  std::weak_ptr<TextureRef> texture;
  CacheKey key;
  u32 frame;
};

class Service {
 public:
  TexturePtr Find(const CacheKey& key) {
    TexturePtr texture = cache_.Find(key);
    if (texture != nullptr) ++s_counters.cacheHits;
    return texture;
  }
  void Schedule(const TexturePtr& texture, const Source& source, const CacheKey& key);
  void ApplyCompleted();

 private:
  bool ChangesOften(const Source& source, u64 hash);
  bool Apply(const TexturePtr& texture, const CacheKey& key, const Result& result);

  // Apply alone adds to it, so a texture still waiting for its larger image is not found here.
  TextureBudget<CacheKey> cache_{kCacheBytes};
  // The keys of the entries in waiting_; both have to change together.
  std::set<CacheKey> pending_;
  std::deque<Waiting> waiting_;  // in the worker's order
  std::unordered_map<const void*, DynamicSource> sources_;
  UpscaleWorker worker_;
};

// Starts with the first texture. Null until then.
Service* s_service = nullptr;

// Palette formats are left out: their texels are indices, and a blend of two indices is not the
// colour in between.
bool IsColorFormat(u32 format) {
  return format <= GX_TF_RGBA8 || format == GX_TF_CMPR || format == GX_TF_RGBA8_PC;
}

bool Fits(const TextureShape& shape, u32 factor) {
  const auto [smaller, larger] = std::minmax(shape.width, shape.height);
  const u32 limit = webgpu::g_graphicsConfig.maxTextureSize;
  // A limit of 0 counts as none. The source size is tested first, which keeps larger * factor
  // within 1024 * 4.
  if (smaller < kSmallestSide || larger > s_maxSourceSize ||
      (limit != 0 && larger * factor > limit))
    return false;
  // 512x512 at 4x makes exactly 4,194,304 texels and fits; 1024x512 at 4x makes twice as many and
  // does not.
  if (u64{factor} * factor * shape.width * shape.height <= kMaxOutputTexels) return true;
  static u32 reports = 0;
  if (reports++ < kReportsOfAKind) {
    Log.report(OCHRE_LOG_INFO,
               "texture_upscale: {}x{} at {}x exceeds the {} texel limit; kept original",
               shape.width, shape.height, factor, kMaxOutputTexels);
  }
  return false;
}

// S takes the two lowest bits of wrapModes, T the next two. KeyOf drops the others, so they cannot
// split the cache.
constexpr u32 kWrapS = 3, kWrapT = 3 << 2;

CacheKey KeyOf(const Source& source, u32 factor) {
  // The same bytes mean something else once they are colours.
  const u64 seed = source.shape.format == GX_TF_RGBA8_PC ? 0x53585850 : 0x53585852;
  return {.hash = XXH64(source.data.data(), source.data.size(), seed),
          .width = source.shape.width,
          .height = source.shape.height,
          .format = source.shape.format,
          .levels = source.shape.mipCount,
          .factor = factor,
          .wrapModes = source.wrapModes & (kWrapS | kWrapT)};
}

// Whether the memory held another picture twice within a short time: a film, or a texture that the
// game paints.
bool Service::ChangesOften(const Source& source, u64 hash) {
  constexpr u32 kLongFrames = 601;
  constexpr u32 kChanges = 2;
  constexpr size_t kMaxSources = 65536;
  // This bounds the memory, but also forgets which sources were disabled; they are judged afresh.
  if (sources_.size() > kMaxSources) sources_.clear();
  DynamicSource& seen = sources_[source.address];
  const u32 now = current_frame();
  if (!seen.disabled && seen.hash != 0 && seen.hash != hash) {
    // Picture A at frame 100, B at 110 and C at 120 take the count through 0, 1 and 2, which
    // disables the memory. Were C to come at frame 800, 690 after B, the count would be 1 again.
    seen.changes = now - seen.lastFrame >= kLongFrames ? 1 : seen.changes + 1;
    seen.disabled = seen.changes >= kChanges;
    static u32 reports = 0;
    if (seen.disabled && reports++ < kReportsOfAKind) {
      Log.report(OCHRE_LOG_INFO,
                 "texture_upscale: {}x{} fmt={} at {} rewritten every few frames; left original "
                 "for this session",
                 source.shape.width, source.shape.height, source.shape.format, source.address);
    }
  }
  seen.hash = hash;
  // Set even when the picture is the same, so the gap runs from the last call for this memory, not
  // from its last change.
  seen.lastFrame = now;
  return seen.disabled;
}

void Service::Schedule(const TexturePtr& texture, const Source& source, const CacheKey& key) {
  if (texture->hasArbitraryMips || ChangesOften(source, key.hash)) {
    ++s_counters.skipped;
    return;
  }
  // A job for the same key is under way. This texture is not queued and keeps its small image; a
  // lookup after the job was applied finds the larger one.
  if (!pending_.insert(key).second) return;
  ++s_counters.pending;
  // waiting_ and the worker get their entries in the same order, and ApplyCompleted pairs them by
  // position alone. The job takes a copy of the bytes, as guest memory may change before they are
  // read.
  waiting_.push_back({texture, key, current_frame()});
  worker_.Add(
      {.texture = texture,
       .data = {source.data.begin(), source.data.end()},
       .shape = source.shape,
       .edges = {(key.wrapModes & kWrapS) == GX_REPEAT, (key.wrapModes & kWrapT) == GX_REPEAT << 2},
       .factor = key.factor,
       .sharpen = s_sharpen,
       .hash = key.hash});
}

void Service::ApplyCompleted() {
  // Entries are in frame order, so nothing behind a front that is too young can be due. One
  // scheduled in frame 50 is applied in 53 at the earliest.
  while (!waiting_.empty() && current_frame() - waiting_.front().frame >= kFramesUntilApplied) {
    const std::optional<Result> result = worker_.TakeOldest();
    // The entry stays in front until its result arrives, which keeps the pairing intact.
    if (!result) return;
    const Waiting job = std::move(waiting_.front());
    waiting_.pop_front();
    pending_.erase(job.key);
    --s_counters.pending;
    s_counters.cpuMicroseconds += result->cpuMicroseconds;
    // If the texture is gone by now, its result is dropped and counts neither as upscaled nor as
    // skipped.
    if (const TexturePtr texture = job.texture.lock(); texture && !Apply(texture, job.key, *result))
      ++s_counters.skipped;
    s_counters.cacheBytes = cache_.bytes();
  }
}

bool Service::Apply(const TexturePtr& texture, const CacheKey& key, const Result& result) {
  if (texture->hasArbitraryMips || result.texture == nullptr) return false;
  // The cache comes before the swap: a texture that it refuses keeps its small image.
  if (!cache_.Add(key, texture, result.bytes)) return false;
  texture->swap_image(*result.texture);

  const u64 count = ++s_counters.upscaled;
  // Reports the first eight, then every 64th.
  if (count < 9 || count % 64 == 0) {
    Log.report(OCHRE_LOG_INFO,
               "texture_upscale: {} textures so far (pending {}), last {}x{} mips={} -> {}x{}",
               count, s_counters.pending.load(), key.width, key.height, key.levels, texture->width,
               texture->height);
  }
  return true;
}

}  // namespace

void set_config(u32 factor, u32 maxSourceSize, f32 sharpen) {
  // Any other factor, such as 3, becomes 1.
  s_factor = factor == 2 || factor == 4 ? factor : 1;
  s_maxSourceSize = std::clamp(maxSourceSize, 16u, 1024u);
  // A NaN fails the comparison and becomes 0 too.
  s_sharpen = sharpen > 0 ? std::min(sharpen, 1.0f) : 0.0f;
}

Config config() { return {s_factor, s_maxSourceSize, s_sharpen}; }

OchreTextureUpscaleStats stats() {
  const Counters& c = s_counters;
  return {c.upscaled, c.cacheHits, c.skipped, c.pending, c.cacheBytes, c.cpuMicroseconds};
}

TexturePtr find_or_make(const Source& source, const std::function<TexturePtr()>& make) {
  // Read once, so that a set_config in between cannot give the size check and the key different
  // factors.
  const u32 factor = s_factor;
  if (factor < 2 || source.data.empty() || !IsColorFormat(source.shape.format)) return make();
  if (!Fits(source.shape, factor)) {
    ++s_counters.skipped;
    return make();
  }
  if (s_service == nullptr) s_service = new Service;
  const CacheKey key = KeyOf(source, factor);
  // A hit ends here, so pictures already upscaled do not count as changes of their memory.
  if (TexturePtr known = s_service->Find(key)) return known;
  TexturePtr texture = make();
  if (texture != nullptr) s_service->Schedule(texture, source, key);
  return texture;
}

void apply_completed() {
  if (s_service != nullptr) s_service->ApplyCompleted();
}

void shutdown() {
  if (s_service == nullptr) return;
  // The next find_or_make may start a new service with an empty cache. Only the two counters that
  // describe the service's contents return to 0; the others keep adding up.
  delete std::exchange(s_service, nullptr);
  s_counters.pending = 0;
  s_counters.cacheBytes = 0;
  Log.report(OCHRE_LOG_INFO,
             "texture_upscale summary: upscaled={} cache_hits={} skipped={} cpu_ms={}",
             s_counters.upscaled.load(), s_counters.cacheHits.load(), s_counters.skipped.load(),
             s_counters.cpuMicroseconds.load() / 1000);
}

}  // namespace ochre::gfx::texture_upscale
