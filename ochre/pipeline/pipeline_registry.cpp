/*
 * Hands out ids for pipeline configurations and compiles the pipelines behind them, on workers
 * where the backend allows it, otherwise during the frame or at its end. find_pipeline and
 * prewarm_pipeline hash the configuration and share find_pipeline_impl, which finds it compiled,
 * finds it pending, compiles it in place or queues it. Callers then fetch the pipeline by its id
 * through try_pipeline or the wait functions. One mutex guards the queues and the map of compiled
 * pipelines. One condition variable serves both workers and waiters, so each wake-up goes to all
 * of them.
 */
#include "ochre/pipeline/pipeline_registry.h"

#include <absl/container/flat_hash_map.h>
#include <absl/container/flat_hash_set.h>
#include <xxhash.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>
#include <span>
#include <thread>
#include <utility>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/device/blob_cache.h"
#include "ochre/device/device.h"
#include "ochre/pipeline/efb_clear.h"
#include "ochre/pipeline/pipeline_cache_write.h"
#include "ochre/state/pipeline_config.h"
#include "platform/thread.h"

namespace ochre::gfx {

void (*g_pipelineCacheSink)(PipelineCacheWrite) = nullptr;

namespace {

constexpr Module Log{"ochre::gfx::pipeline_cache"};
using Clock = std::chrono::steady_clock;

// More waiting compiles than this would delay those that the picture needs.
constexpr size_t kPendingLimit = 256;
constexpr u32 kMaxBackgroundWorkers = 22;
constexpr u32 kCompilesPerFrameWithoutWorkers = 5;

struct CachedPipeline {
  wgpu::RenderPipeline pipeline;
  u32 firstFrame;
  bool useNoted = false;
};

struct PendingPipeline {
  u64 hash;
  u32 firstFrame;
  CreatePipeline create;
};

using Queue = std::deque<PendingPipeline>;

struct Registry {
  std::mutex mutex;
  // A new element, a finished compile, a promotion, the stop request. Waiters test again.
  std::condition_variable changed;

  // Under `mutex`:
  absl::flat_hash_map<u64, CachedPipeline> compiled;
  // An id stays here while its compile runs, although it has left its queue: found here but in
  // neither queue, it is being compiled. Waiters need this to tell a pipeline that is still to
  // come from one that is not.
  absl::flat_hash_set<u64> pending;  // queued or being compiled
  Queue priority;                    // what the current frame draws
  Queue background;
  u32 activeBackground = 0;
  bool stopping = false;

  std::vector<std::thread> workers;  // start and stop only
  std::atomic<bool> hasWorkers{false};
  std::atomic<bool> frameActive{false};
  std::atomic<bool> skipUnready{false};

  std::atomic<bool> prewarming{false};
  u32 prewarmCount = 0;  // both set before `prewarming`
  Clock::time_point prewarmStart;
};

// Never destroyed: a worker may still compile when the process leaves main early.
Registry& g_registry = *new Registry;

// --- Under the mutex -----------------------------------------------------------------------------

Queue::iterator FindIn(Queue& queue, u64 id) {
  return std::find_if(queue.begin(), queue.end(),
                      [id](const PendingPipeline& element) { return element.hash == id; });
}

bool RemoveFrom(Queue& queue, u64 id) {
  const auto element = FindIn(queue, id);
  if (element == queue.end()) return false;
  queue.erase(element);
  return true;
}

// What the current frame asks for overtakes the background. Null: already being compiled.
PendingPipeline* touch_pending_pipeline(u64 id, bool promote) {
  Registry& r = g_registry;
  if (const auto element = FindIn(r.priority, id); element != r.priority.end()) return &*element;
  const auto element = FindIn(r.background, id);
  if (element == r.background.end()) return nullptr;
  if (!promote) return &*element;
  r.priority.push_back(std::move(*element));
  r.background.erase(element);
  r.changed.notify_all();
  return &r.priority.back();
}

// Somebody stands and waits: next in line.
void promote_pending_pipeline_for_wait(u64 id) {
  Registry& r = g_registry;
  for (Queue* queue : {&r.priority, &r.background}) {
    const auto element = FindIn(*queue, id);
    if (element == queue->end()) continue;
    if (queue == &r.priority && element == queue->begin()) return;
    // Taken out before it is put in front, because both steps may act on the same deque, where
    // either one invalidates the iterator. An id in neither queue needs nothing: it is being
    // compiled, is done or was never queued.
    PendingPipeline moved = std::move(*element);
    queue->erase(element);
    r.priority.push_front(std::move(moved));
    r.changed.notify_all();
    return;
  }
}

// The first registration wins. Lower frames are remembered: they say what the next start needs
// first.
void Register(u64 id, wgpu::RenderPipeline pipeline, u32 firstFrame, bool lowerFrame) {
  // CompileNow leaves no mark while it compiles, so the same id can be queued and compiled
  // elsewhere in the meantime. try_emplace then drops whichever pipeline comes second.
  const auto [entry, added] =
      g_registry.compiled.try_emplace(id, CachedPipeline{std::move(pipeline), firstFrame});
  if (added) {
    ++g_stats.createdPipelines;
  } else if (lowerFrame) {
    entry->second.firstFrame = std::min(entry->second.firstFrame, firstFrame);
  }
}

bool Give(u64 id, wgpu::RenderPipeline& pipeline) {
  const auto entry = g_registry.compiled.find(id);
  if (entry == g_registry.compiled.end()) return false;
  pipeline = entry->second.pipeline;
  return true;
}

bool Settled(u64 id) {
  // An id that is not pending counts as settled even without a pipeline. It may have been dropped
  // from a full queue, and a wait for it would never end. Give then tells the two cases apart.
  return g_registry.stopping || g_registry.compiled.contains(id) ||
         !g_registry.pending.contains(id);
}

// --- Compiling -----------------------------------------------------------------------------------

void FinishPrewarm() {
  // The exchange lets a single thread through, however many finish together. The count covers
  // everything queued, so requests of the game delay the report too.
  if (g_stats.queuedPipelines != 0 || !g_registry.prewarming.exchange(false)) return;
  webgpu::serialize_pipeline_caches();
  const auto elapsed =
      std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - g_registry.prewarmStart);
  const webgpu::BlobCacheStats blobs = webgpu::blob_cache_stats();
  Log.report(OCHRE_LOG_INFO,
             "Pipeline prewarm finished: {} pipelines in {:.1f} s (Dawn blob cache: {}/{} hits, {} "
             "stores, {:.1f} MiB loaded)",
             g_registry.prewarmCount, static_cast<f64>(elapsed.count()) * 0.001, blobs.hits,
             blobs.lookups, blobs.stores, static_cast<f64>(blobs.hitBytes) / 1'048'576);
}

void compile_pending_pipeline(PendingPipeline element) {
  wgpu::RenderPipeline pipeline = element.create();
  {
    const std::lock_guard lock(g_registry.mutex);
    // Registered and taken off pending under one lock, so no waiter can see the id in neither
    // place and give up.
    Register(element.hash, std::move(pipeline), element.firstFrame, false);
    g_registry.pending.erase(element.hash);
  }
  g_registry.changed.notify_all();
  // Lowered after registering: the cache file's thread takes a count of zero to mean that a
  // pipeline still missing will not come, and forgets its row.
  --g_stats.queuedPipelines;
  FinishPrewarm();
}

PendingPipeline TakeFront(Queue& queue) {
  PendingPipeline element = std::move(queue.front());
  queue.pop_front();
  return element;
}

void pipeline_worker() {
  Registry& r = g_registry;
  platform::NameCurrentThread("Ochre pipelines");
  std::unique_lock lock(r.mutex);
  while (true) {
    r.changed.wait(lock, [&r] {
      return r.stopping || !r.priority.empty() ||
             (!r.background.empty() && r.activeBackground < kMaxBackgroundWorkers);
    });
    if (r.stopping) return;
    const bool urgent = !r.priority.empty();
    PendingPipeline element = TakeFront(urgent ? r.priority : r.background);
    if (!urgent) ++r.activeBackground;
    lock.unlock();

    platform::SetCurrentThreadPriority(urgent ? platform::ThreadPriority::AboveNormal
                                              : platform::ThreadPriority::BelowNormal);
    compile_pending_pipeline(std::move(element));

    lock.lock();
    if (!urgent) {
      --r.activeBackground;
      r.changed.notify_all();
    }
  }
}

u32 WorkerCount() {
  switch (webgpu::g_backendType) {
    // These compile on the thread that owns the context.
    case wgpu::BackendType::WebGPU:
    case wgpu::BackendType::OpenGL:
    case wgpu::BackendType::OpenGLES: return 0;
    default:
      // Two processors are left to the rest of the program, but there is at least one worker: 2
      // processors give 1, 8 give 6 and 64 give 22.
      return std::clamp<u32>(platform::CountProcessors().logical, 3, kMaxBackgroundWorkers + 2) - 2;
  }
}

// --- Requests ------------------------------------------------------------------------------------

struct Request {
  ShaderType type;
  u64 id;
  // Points at the caller's object, so it must not outlive the call; MakeWrite copies the bytes for
  // the sink.
  std::span<const u8> config;
  CreatePipeline create;
  u32 frame;     // in which the pipeline is first used
  bool prewarm;  // comes from the stored ones: queued at any length, and never stored again
};

PipelineCacheWrite MakeWrite(const Request& request) {
  PipelineCacheWrite write{request.type, request.id, 0, ByteBuffer(request.config.size()),
                           request.frame};
  std::memcpy(&write.configVersion, request.config.data(), sizeof(write.configVersion));
  std::memcpy(write.config.data(), request.config.data(), request.config.size());
  return write;
}

void Remember(const Request& request) {
  if (!request.prewarm && g_pipelineCacheSink != nullptr) g_pipelineCacheSink(MakeWrite(request));
}

// Keeps what is remembered from growing old.
void NoteUse(const Request& request) {
  // With no bytes in it, the write only renews the row's date in WriteRow; version and frame go
  // unread there.
  if (!request.prewarm && g_pipelineCacheSink != nullptr)
    g_pipelineCacheSink({request.type, request.id, 0, {}, request.frame});
}

void CompileNow(const Request& request) {
  Registry& r = g_registry;
  wgpu::RenderPipeline pipeline = request.create();
  bool wasQueued;
  {
    const std::lock_guard lock(r.mutex);
    // Another thread may have queued the id while this compile ran without the mutex. Only what is
    // still queued is taken off the books here; once its other compile has begun,
    // compile_pending_pipeline clears pending and lowers the count.
    wasQueued = RemoveFrom(r.priority, request.id) || RemoveFrom(r.background, request.id);
    if (wasQueued) r.pending.erase(request.id);
    Register(request.id, std::move(pipeline), request.frame, !request.prewarm);
  }
  Remember(request);
  r.changed.notify_all();
  if (wasQueued) --g_stats.queuedPipelines;
}

u64 find_pipeline_impl(Request request) {
  Registry& r = g_registry;
  const u64 id = request.id;
  std::unique_lock lock(r.mutex);
  const bool frameActive = r.frameActive;
  // True only for GX pipelines that the game asks for within a frame while workers exist. These go
  // to the priority queue. Clear pipelines, and all of them on backends without workers, are
  // compiled in place during a frame.
  const bool live =
      request.type == ShaderType::GX && frameActive && r.hasWorkers && !request.prewarm;
  const bool skip = live && r.skipUnready;

  if (const auto entry = r.compiled.find(id); entry != r.compiled.end()) {
    const bool earlier = !request.prewarm && request.frame < entry->second.firstFrame;
    if (earlier) entry->second.firstFrame = request.frame;
    // Once in a run is enough, and some are asked for in every frame.
    const bool firstUse = !request.prewarm && !std::exchange(entry->second.useNoted, true);
    lock.unlock();
    if (earlier) {
      Remember(request);
    } else if (firstUse) {
      NoteUse(request);
    }
    return id;
  }

  if (r.pending.contains(id)) {
    // Null while it is being compiled. Its first frame can then no longer be lowered here, and the
    // request only renews the date.
    PendingPipeline* element = touch_pending_pipeline(id, frameActive && !request.prewarm);
    const bool earlier = element != nullptr && request.frame < element->firstFrame;
    if (earlier) element->firstFrame = request.frame;
    lock.unlock();
    // With workers it is as good as done: compiled here again, it would hold up the game.
    if (frameActive && !r.hasWorkers && !request.prewarm) {
      CompileNow(request);
    } else {
      earlier ? Remember(request) : NoteUse(request);
    }
    return id;
  }

  if (frameActive && !live && !request.prewarm) {
    lock.unlock();
    CompileNow(request);
    return id;
  }
  if (live && r.pending.size() >= kPendingLimit && !r.background.empty()) {
    // What waits longest from now can be asked for again.
    r.pending.erase(r.background.back().hash);
    r.background.pop_back();
    --g_stats.queuedPipelines;
  }
  // Still full when nothing could be dropped, or when stored pipelines, which are queued at any
  // length, go far beyond the limit: of 1000 pending one is dropped, 999 remain, and the request
  // is compiled here. With skip set it is queued all the same.
  if (!request.prewarm && !skip && r.pending.size() >= kPendingLimit) {
    lock.unlock();
    CompileNow(request);
    return id;
  }
  (live ? r.priority : r.background).push_back({id, request.frame, std::move(request.create)});
  r.pending.insert(id);
  ++g_stats.queuedPipelines;
  lock.unlock();
  // Comes after the count has risen. If the row arrived first, the cache file's thread could read
  // zero, find no pipeline and forget it.
  Remember(request);
  r.changed.notify_all();
  return id;
}

template <class Config>
Request MakeRequest(ShaderType type, const Config& config, CreatePipeline create, u32 frame,
                    bool prewarm) {
  const std::span bytes(reinterpret_cast<const u8*>(&config), sizeof(config));
  const u64 id = XXH3_64bits_withSeed(bytes.data(), bytes.size(), static_cast<u64>(type));
  return {type, id, bytes, std::move(create), frame, prewarm};
}

enum class Missing { Fatal, Reported };

bool wait_pipeline_impl(u64 id, wgpu::RenderPipeline& pipeline, Missing missing, bool promote) {
  {
    std::unique_lock lock(g_registry.mutex);
    if (promote) promote_pending_pipeline_for_wait(id);
    // Has no time limit: the id settles by being compiled, by being dropped or by the stop
    // request. After a drop there is nothing to give, and the missing argument decides how that is
    // reported.
    g_registry.changed.wait(lock, [id] { return Settled(id); });
    if (Give(id, pipeline)) return true;
  }
  if (missing == Missing::Fatal)
    Log.fatal("Pipeline 0x{:x} is unavailable at its ordered draw boundary", id);
  Log.report(OCHRE_LOG_ERROR,
             "Pipeline 0x{:x} is unavailable for a persistent resolve pass; dropping its draw", id);
  return false;
}

}  // namespace

template <class Config>
u64 find_pipeline(ShaderType type, const Config& config, CreatePipeline create) {
  return find_pipeline_impl(MakeRequest(type, config, std::move(create), current_frame(), false));
}
// The template is defined in this file, so a further configuration type needs a line of its own
// here and below.
template u64 find_pipeline(ShaderType, const gx::PipelineConfig&, CreatePipeline);
template u64 find_pipeline(ShaderType, const clear::PipelineConfig&, CreatePipeline);

template <class Config>
u64 prewarm_pipeline(ShaderType type, const Config& config, CreatePipeline create, u32 firstFrame) {
  return find_pipeline_impl(MakeRequest(type, config, std::move(create), firstFrame, true));
}
template u64 prewarm_pipeline(ShaderType, const gx::PipelineConfig&, CreatePipeline, u32);
template u64 prewarm_pipeline(ShaderType, const clear::PipelineConfig&, CreatePipeline, u32);

void start_pipeline_prewarm() {
  g_registry.prewarmCount = g_stats.queuedPipelines;
  g_registry.prewarmStart = Clock::now();
  if (g_registry.prewarmCount == 0) return;
  // Count and start time must be in place first, since a worker may get through FinishPrewarm as
  // soon as this is set. Without the call that follows, nobody would report when the last compile
  // ended before the flag was raised.
  g_registry.prewarming = true;
  FinishPrewarm();  // the workers may have been faster
}

void begin_pipeline_frame() { g_registry.frameActive = true; }

void end_pipeline_frame() {
  Registry& r = g_registry;
  r.frameActive = false;
  if (r.hasWorkers) return;
  for (u32 i = 0; i < kCompilesPerFrameWithoutWorkers; ++i) {
    // Locked anew for each element, so the mutex is free during the compile. With 12 queued and
    // nothing added, three frames take 5, 5 and 2.
    std::unique_lock lock(r.mutex);
    Queue& queue = r.priority.empty() ? r.background : r.priority;
    if (queue.empty()) return;
    PendingPipeline element = TakeFront(queue);
    lock.unlock();
    compile_pending_pipeline(std::move(element));
  }
}

bool try_pipeline(u64 id, wgpu::RenderPipeline& pipeline) {
  const std::lock_guard lock(g_registry.mutex);
  return Give(id, pipeline);
}

bool wait_pipeline(u64 id, wgpu::RenderPipeline& pipeline) {
  return wait_pipeline_impl(id, pipeline, Missing::Fatal, false);
}

bool wait_pipeline_for_persistent_pass(u64 id, wgpu::RenderPipeline& pipeline) {
  return wait_pipeline_impl(id, pipeline, Missing::Reported, true);
}

bool wait_pipeline_until(u64 id, wgpu::RenderPipeline& pipeline, Clock::time_point deadline) {
  std::unique_lock lock(g_registry.mutex);
  // Moved ahead only when it is not ready. Passing the deadline cancels nothing: the pipeline
  // stays queued or goes on compiling, and a later call can fetch it.
  if (!Settled(id)) {
    promote_pending_pipeline_for_wait(id);
    g_registry.changed.wait_until(lock, deadline, [id] { return Settled(id); });
  }
  return Give(id, pipeline);
}

// Holds for requests from now on; what is queued already stays queued.
void set_skip_unready_pipelines(bool skip) { g_registry.skipUnready = skip; }
bool skip_unready_pipelines() { return g_registry.skipUnready; }
u32 queued_pipeline_count() { return g_stats.queuedPipelines; }
bool pipeline_prewarm_active() { return g_registry.prewarming; }

void initialize_pipeline_cache() {
  Registry& r = g_registry;
  r.frameActive = false;
  const u32 count = WorkerCount();
  // Without workers hasWorkers stays false, and compiling falls to CompileNow and
  // end_pipeline_frame.
  if (count == 0) return;
  r.hasWorkers = true;
  for (u32 i = 0; i < count; ++i) r.workers.emplace_back(pipeline_worker);
  Log.report(OCHRE_LOG_INFO,
             "Enabled {} priority pipeline compilation workers ({} background prewarm)", count,
             kMaxBackgroundWorkers);
}

void shutdown_pipeline_cache() {
  Registry& r = g_registry;
  {
    const std::lock_guard lock(r.mutex);
    // Set under the mutex, or a worker between its test and its sleep could miss the wake-up and
    // join would hang. A compile in progress is finished first; what is only queued is not
    // started.
    r.stopping = true;
  }
  r.changed.notify_all();
  for (std::thread& worker : r.workers) worker.join();
  r.workers.clear();
  r.hasWorkers = false;
  r.frameActive = false;
  r.prewarming = false;

  const std::lock_guard lock(r.mutex);
  // Reset once the workers are gone, so that initialize_pipeline_cache can start new ones; with it
  // still set they would end at once.
  r.stopping = false;
  r.compiled.clear();
  r.priority.clear();
  r.background.clear();
  r.pending.clear();
  g_stats.queuedPipelines = 0;
  g_stats.createdPipelines = 0;
}

}  // namespace ochre::gfx

void ochre_set_skip_unready_pipelines(bool skip) { ochre::gfx::set_skip_unready_pipelines(skip); }
bool ochre_get_skip_unready_pipelines() { return ochre::gfx::skip_unready_pipelines(); }
u32 ochre_get_queued_pipeline_count() { return ochre::gfx::queued_pipeline_count(); }
