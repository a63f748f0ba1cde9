#include "ochre/pipeline/pipeline_database.h"

#include <absl/container/flat_hash_set.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "ochre/device/device.h"
#include "ochre/pipeline/pipeline_cache_file.h"
#include "platform/system_information.h"
#include "platform/thread.h"

namespace ochre::gfx {
namespace {

constexpr std::chrono::milliseconds kQuietTime{2000};
constexpr std::chrono::milliseconds kCompileTime{100};  // until most are

// New pipelines on their way to the file.
struct WriteQueue {
  std::mutex mutex;
  std::condition_variable changed;
  std::vector<PipelineCacheWrite> rows;  // under mutex, as the next two
  absl::flat_hash_set<u64> ids;          // of `rows`
  bool stop = false;
  std::atomic<bool> open{false};  // somebody will write them
  std::thread thread;             // start and stop only
};
// Never destroyed: workers may still compile when the process leaves main early.
WriteQueue& g_queue = *new WriteQueue;

void enqueue_pipeline_cache_write(PipelineCacheWrite write) {
  if (!g_queue.open) return;
  {
    const std::lock_guard lock(g_queue.mutex);
    if (!g_queue.ids.insert(write.hash).second) return;
    g_queue.rows.push_back(std::move(write));
  }
  g_queue.changed.notify_one();
}

// What the game has asked for since the last call, after waiting for it so long at most.
std::vector<PipelineCacheWrite> TakeRows(std::chrono::milliseconds patience, bool& stop) {
  std::unique_lock lock(g_queue.mutex);
  g_queue.changed.wait_for(lock, patience, [] { return g_queue.stop || !g_queue.rows.empty(); });
  stop = g_queue.stop;
  g_queue.ids.clear();
  return std::exchange(g_queue.rows, {});
}

bool IsCompiling(const PipelineCacheWrite& row) {
  wgpu::RenderPipeline pipeline;
  return !try_pipeline(row.hash, pipeline);
}

// A pipeline is remembered once it is compiled. One that ends the program would otherwise end it at
// every start from then on.
void WriteUntilStopped(PipelineCacheFile& file) {
  std::vector<PipelineCacheWrite> rows;
  bool unsaved = false;  // the driver has compiled something that is not on the disc yet
  for (bool stop = false; !stop;) {
    for (PipelineCacheWrite& row : TakeRows(rows.empty() ? kQuietTime : kCompileTime, stop))
      rows.push_back(std::move(row));
    const bool allCompiled = queued_pipeline_count() == 0;
    const auto compiled = std::partition(rows.begin(), rows.end(), IsCompiling);
    if (compiled != rows.end()) {
      if (!file.Write({compiled, rows.end()})) return;
      unsaved |= std::any_of(compiled, rows.end(),
                             [](const PipelineCacheWrite& row) { return !row.config.empty(); });
      rows.erase(compiled, rows.end());
    } else if (unsaved && rows.empty() && !stop) {
      // Most players close the window, and then nothing is saved at the end.
      webgpu::serialize_pipeline_caches();
      unsaved = false;
    }
    if (allCompiled) rows.clear();  // what is left gave way to others in the queue
  }
}

// How many pipelines are worth their memory before anybody asks for them. The others are made when
// the game needs them, with what the disc keeps of their compiling.
u32 MostPrepared() {
  constexpr u64 kBytesEach = 2 << 20;  // measured without a graphics card; with one it is less
  constexpr u64 kMostInSoftware = 400;
  const u64 fitting = platform::AvailableMemoryBytes() / 4 / kBytesEach;
  return static_cast<u32>(webgpu::draws_in_software() ? std::min(fitting, kMostInSoftware)
                                                      : fitting);
}

void DatabaseMain() {
  platform::NameCurrentThread("Ochre cache");
  PipelineCacheFile file;
  if (file.Open() && file.QueueStored(MostPrepared())) {
    start_pipeline_prewarm();
    WriteUntilStopped(file);
  }
  g_queue.open = false;
}

}  // namespace

void start_pipeline_database() {
  g_queue.stop = false;
  g_queue.open = true;
  g_pipelineCacheSink = enqueue_pipeline_cache_write;
  g_queue.thread = std::thread(DatabaseMain);
}

void stop_pipeline_database() {
  if (!g_queue.thread.joinable()) return;
  {
    const std::lock_guard lock(g_queue.mutex);
    g_queue.stop = true;
  }
  g_queue.changed.notify_one();
  g_queue.thread.join();
  g_pipelineCacheSink = nullptr;
  const std::lock_guard lock(g_queue.mutex);
  g_queue.rows.clear();
  g_queue.ids.clear();
}

}  // namespace ochre::gfx
