#include "ochre/pipeline/pipeline_database.h"

#include <absl/container/flat_hash_map.h>
#include <absl/container/flat_hash_set.h>
#include <xxhash.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/database/sqlite.h"
#include "ochre/device/device.h"
#include "ochre/pipeline/efb_clear.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/pipeline/pipeline_cache_write.h"
#include "ochre/pipeline/pipeline_migration.h"
#include "platform/thread.h"

namespace ochre::gfx {
namespace {

constexpr Module Log{"ochre::gfx::pipeline_cache"};
constexpr u32 kPipelineCacheSchema = 1;
constexpr std::chrono::milliseconds kQuietTime{2000};
constexpr std::chrono::milliseconds kCompileTime{100};  // until most are

constexpr const char* kSchema = R"(DROP TABLE IF EXISTS pipeline_cache;
CREATE TABLE pipeline_cache (
  type INTEGER NOT NULL,
  hash INTEGER NOT NULL,
  config_version INTEGER NOT NULL,
  config_size INTEGER NOT NULL,
  config BLOB NOT NULL,
  first_frame_used INTEGER NOT NULL,
  PRIMARY KEY (type, hash)
);
CREATE INDEX pipeline_cache_load_order_idx
  ON pipeline_cache(type, config_version, first_frame_used);
DELETE FROM ochre_schema;
INSERT INTO ochre_schema VALUES ({});)";

constexpr const char* kLoad =
    "SELECT hash, config, first_frame_used FROM pipeline_cache WHERE type = ? AND config_version = "
    "? ORDER BY first_frame_used ASC, rowid ASC";
// A row only ever moves to an earlier first frame.
constexpr const char* kUpsert =
    "INSERT INTO pipeline_cache (type, hash, config_version, config_size, config, "
    "first_frame_used) VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT(type, hash) DO UPDATE SET "
    "config_version = excluded.config_version, config_size = excluded.config_size, config = "
    "excluded.config, first_frame_used = MIN(pipeline_cache.first_frame_used, "
    "excluded.first_frame_used)";

// ---- New pipelines on their way to the file ----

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

// ---- What a row holds ----

std::span<const u8> BlobColumn(const sqlite::Run& run, int column) {
  const auto* const bytes = static_cast<const u8*>(sqlite3_column_blob(run.get(), column));
  const auto size = static_cast<size_t>(sqlite3_column_bytes(run.get(), column));
  return {bytes, bytes == nullptr ? 0 : size};
}

template <class Config>
u64 IdOf(ShaderType type, const Config& config) {
  return XXH3_64bits_withSeed(&config, sizeof(config), static_cast<u64>(type));
}

PipelineCacheWrite WriteOf(const gx::PipelineConfig& config, u32 firstFrame) {
  PipelineCacheWrite write{ShaderType::GX, IdOf(ShaderType::GX, config), config.version,
                           ByteBuffer(sizeof(config)), firstFrame};
  std::memcpy(write.config.data(), &config, sizeof(config));
  return write;
}

// Each family of pipelines: how its keys are checked and built.
struct GxFamily {
  using Config = gx::PipelineConfig;
  static constexpr ShaderType kType = ShaderType::GX;
  static constexpr u32 kVersion = gx::kPipelineConfigVersion;
  static bool Valid(const Config& config) { return gx::valid_pipeline_config(config); }
  static wgpu::RenderPipeline Create(const Config& config) { return gx::create_pipeline(config); }
};
struct ClearFamily {
  using Config = clear::PipelineConfig;
  static constexpr ShaderType kType = ShaderType::Clear;
  static constexpr u32 kVersion = clear::kConfigVersion;
  static bool Valid(const Config& config) {
    u8 flags[4];
    std::memcpy(flags, &config.colorUpdate, sizeof(flags));
    return std::has_single_bit(config.msaaSamples) && config.msaaSamples <= 8 &&
           (flags[0] | flags[1] | flags[2]) <= 1 && flags[3] == 0;
  }
  static wgpu::RenderPipeline Create(const Config& config) {
    return clear::create_pipeline(config);
  }
};

template <class Family>
void Prewarm(const typename Family::Config& config, u32 firstFrame) {
  prewarm_pipeline(
      Family::kType, config, [config] { return Family::Create(config); }, firstFrame);
}

// The player has switched to light for each pixel since the key was stored.
void PrewarmPixelLighting(gx::PipelineConfig config, u32 firstFrame) {
  gx::ShaderConfig& shader = config.shaderConfig;
  bool lit = false;
  for (const gx::ColorChannelConfig& channel : shader.colorChannels) lit |= channel.lightingEnabled;
  if (!gx::g_perPixelLighting || !lit || (shader.flags & gx::kShaderPixelLighting) != 0) return;
  shader.flags |= gx::kShaderPixelLighting;
  Prewarm<GxFamily>(config, firstFrame);
}

// ---- The file ----

// On the database's thread only. Every function but the last few ends the cache's work with a
// message when the file fails: see Fail.
class PipelineDatabase {
 public:
  // False: there is no cache in this run.
  bool Open() {
    const std::string path =
        std::filesystem::path(g_config.pipelineCachePath) / "pipeline_cache.db";
    int code = sqlite::open(path, db_);
    if (code != SQLITE_OK) return Fail("Failed to open pipeline cache database");
    code = sqlite::use_write_ahead_log(db_);
    if (code != SQLITE_OK && sqlite::empty_if_damaged(db_, code, Log))
      code = sqlite::use_write_ahead_log(db_);
    if (code != SQLITE_OK) return Fail("Failed to set pipeline cache pragmas");
    if (!EnsureSchema()) return false;
    if (!sqlite::prepare(db_, kLoad, load_))
      return Fail("Failed to prepare pipeline cache load statement");
    if (!sqlite::prepare(db_, kUpsert, upsert_))
      return Fail("Failed to prepare pipeline cache upsert statement");
    return MergeSeed();
  }

  // Older keys become today's, and go.
  bool Migrate() {
    for (const u32 version : gx::kMigratedVersions) {
      if (!MigrateVersion(version)) return false;
    }
    return Prune<ClearFamily>("Failed to prune clear pipeline cache rows") &&
           Prune<GxFamily>("Failed to prune GX pipeline cache rows");
  }

  // Queues all stored pipelines of a family for compilation.
  template <class Family>
  bool Load() {
    std::vector<s64> invalid;
    int code;
    {
      sqlite::Run run(load_);
      sqlite3_bind_int(run.get(), 1, static_cast<int>(Family::kType));
      sqlite3_bind_int(run.get(), 2, static_cast<int>(Family::kVersion));
      while ((code = run.Step()) == SQLITE_ROW) {
        const s64 hash = sqlite3_column_int64(run.get(), 0);
        if (!LoadRow<Family>(static_cast<u64>(hash), BlobColumn(run, 1),
                             static_cast<u32>(sqlite3_column_int64(run.get(), 2))))
          invalid.push_back(hash);
      }
    }
    if (code != SQLITE_DONE) return Fail("Failed to read pipeline cache rows");
    for (const s64 hash : invalid) {
      if (Delete(fmt::format("type = {} AND hash = {}", static_cast<u32>(Family::kType), hash)) !=
          SQLITE_OK) {
        Log.report(OCHRE_LOG_WARNING, "Failed to remove invalid cached pipeline configuration: {}",
                   sqlite3_errmsg(db_.get()));
      }
    }
    return true;
  }

  // All or none. A failed commit loses the rows, and the cache goes on.
  bool Write(std::span<const PipelineCacheWrite> rows) {
    int code = SQLITE_DONE;
    {
      sqlite::Transaction transaction(db_, Log);
      if (!transaction.active()) return Fail("Failed to begin pipeline cache write transaction");
      for (const PipelineCacheWrite& row : rows) {
        if ((code = WriteRow(row)) != SQLITE_DONE) break;
      }
      if (code == SQLITE_DONE) {
        transaction.commit();
        return true;
      }
      Log.report(OCHRE_LOG_ERROR, "Failed to upsert pipeline cache row: {}", Reason());
    }
    return GiveUp(code);
  }

 private:
  const char* Reason() const { return sqlite3_errmsg(db_.get()); }

  bool Fail(const char* what) {
    const int code = sqlite3_errcode(db_.get());
    Log.report(OCHRE_LOG_ERROR, "{}: {}", what, Reason());
    return GiveUp(code);
  }
  bool GiveUp(int code) {
    load_.reset();
    upsert_.reset();
    sqlite::empty_if_damaged(db_, code, Log);
    return false;
  }

  // In one transaction: of two games that start at once, the second must find the first one's
  // table.
  bool EnsureSchema() {
    sqlite::Transaction transaction(db_, Log);
    if (!transaction.active()) return Fail("Failed to begin pipeline cache schema transaction");
    if (sqlite::exec(db_, "CREATE TABLE IF NOT EXISTS ochre_schema(value INTEGER);") != SQLITE_OK)
      return Fail("Failed to create pipeline cache schema table");
    bool current = false;
    if (HasSchema(db_, current) != SQLITE_OK)
      return Fail("Failed to read pipeline cache schema version");
    if (!current &&
        sqlite::exec(db_, fmt::format(fmt::runtime(kSchema), kPipelineCacheSchema)) != SQLITE_OK)
      return Fail("Failed to initialize pipeline cache schema");
    transaction.commit();
    return true;
  }

  static int HasSchema(const sqlite::Connection& db, bool& found) {
    return sqlite::exec(
        db, fmt::format("SELECT 1 FROM ochre_schema WHERE value = {}", kPipelineCacheSchema),
        [&found] { found = true; });
  }

  int Delete(const std::string& condition) {
    return sqlite::exec(db_, "DELETE FROM pipeline_cache WHERE " + condition);
  }

  template <class Family>
  bool Prune(const char* failure) {
    const int code = Delete(fmt::format("type = {} AND config_version < {}",
                                        static_cast<u32>(Family::kType), Family::kVersion));
    return code == SQLITE_OK || Fail(failure);
  }

  int WriteRow(const PipelineCacheWrite& row) {
    sqlite::Run run(upsert_);
    sqlite3_stmt* const statement = run.get();
    sqlite3_bind_int(statement, 1, static_cast<int>(row.type));
    sqlite3_bind_int64(statement, 2, static_cast<s64>(row.hash));
    sqlite3_bind_int64(statement, 3, row.configVersion);
    sqlite3_bind_int64(statement, 4, static_cast<s64>(row.config.size()));
    sqlite3_bind_blob64(statement, 5, row.config.data(), row.config.size(), SQLITE_STATIC);
    sqlite3_bind_int64(statement, 6, row.firstFrameUsed);
    return run.Step();
  }

  // False: the row is to be removed.
  template <class Family>
  bool LoadRow(u64 hash, std::span<const u8> bytes, u32 firstFrame) {
    typename Family::Config config;
    if (bytes.size() != sizeof(config)) return true;
    std::memcpy(static_cast<void*>(&config), bytes.data(), sizeof(config));
    if (IdOf(Family::kType, config) != hash) {
      Log.report(OCHRE_LOG_WARNING,
                 "Skipping cached pipeline configuration with mismatched content hash");
      return true;
    }
    if (config.version != Family::kVersion) return true;
    if (!Family::Valid(config)) {
      Log.report(OCHRE_LOG_WARNING,
                 "Removing invalid cached GX pipeline configuration (hash {:016X})", hash);
      return false;
    }
    // Made with another setting of the player's, which may come back.
    if (config.msaaSamples != 1 && config.msaaSamples != webgpu::g_graphicsConfig.msaaSamples)
      return true;
    Prewarm<Family>(config, firstFrame);
    if constexpr (std::is_same_v<Family, GxFamily>) PrewarmPixelLighting(config, firstFrame);
    return true;
  }

  bool MigrateVersion(u32 version) {
    sqlite::Statement select;
    if (!sqlite::prepare(db_,
                         fmt::format("SELECT config, first_frame_used FROM pipeline_cache WHERE "
                                     "type = 1 AND config_version = {}",
                                     version),
                         select)) {
      Log.report(OCHRE_LOG_WARNING, "Failed to read GX pipeline cache rows to migrate: {}",
                 Reason());
      return true;
    }
    // Old keys that differ only in what the uniform block holds today become one.
    absl::flat_hash_map<u64, size_t> places;
    std::vector<PipelineCacheWrite> writes;
    u32 rows = 0;
    {
      sqlite::Run run(select);
      while (run.Step() == SQLITE_ROW) {
        ++rows;
        const auto config = gx::migrate_pipeline_config(version, BlobColumn(run, 0));
        if (!config) continue;
        const u32 firstFrame = static_cast<u32>(sqlite3_column_int64(run.get(), 1));
        PipelineCacheWrite write = WriteOf(*config, firstFrame);
        const auto [place, added] = places.try_emplace(write.hash, writes.size());
        if (added) {
          writes.push_back(std::move(write));
        } else {
          u32& frame = writes[place->second].firstFrameUsed;
          frame = std::min(frame, firstFrame);
        }
      }
    }
    if (writes.empty()) return true;
    if (!Write(writes)) return false;
    Log.report(OCHRE_LOG_INFO,
               "Migrated {} GX pipeline cache rows from version {} into {} pipelines", rows,
               version, writes.size());
    return true;
  }

  // ---- The rows that came with the program ----

  // Nobody writes that file, so it needs no locks, which a read-only folder could not hold.
  static std::string ReadOnlyAddress(const std::string& path) {
    std::string address = "file:";
    for (const char letter : path) {
      const bool special = letter == '%' || letter == '?' || letter == '#';
      address +=
          special ? fmt::format("%{:02X}", static_cast<u32>(letter)) : std::string(1, letter);
    }
    return address + "?immutable=1";
  }

  bool MergeSeed() {
    const std::filesystem::path folder = g_config.basePath != nullptr ? g_config.basePath : "";
    const std::string path = folder / "initial_pipeline_cache.db";
    sqlite3* opened = nullptr;
    const int code = sqlite3_open_v2(ReadOnlyAddress(path).c_str(), &opened,
                                     SQLITE_OPEN_READONLY | SQLITE_OPEN_URI, nullptr);
    const sqlite::Connection seed(opened);
    if (code != SQLITE_OK) {
      Log.report(OCHRE_LOG_INFO, "No bundled initial pipeline cache found at '{}'", path);
      return true;
    }
    bool current = false;
    if (HasSchema(seed, current) != SQLITE_OK) {
      Log.report(OCHRE_LOG_WARNING, "Failed to read bundled pipeline cache schema from '{}': {}",
                 path, sqlite3_errmsg(seed.get()));
    } else if (!current) {
      Log.report(OCHRE_LOG_WARNING, "Bundled pipeline cache '{}' does not use schema version {}",
                 path, kPipelineCacheSchema);
    } else {
      return MergeRows(seed, path);
    }
    return true;
  }

  bool MergeRows(const sqlite::Connection& seed, const std::string& path) {
    std::vector<PipelineCacheWrite> rows;
    u32 skipped = 0;
    sqlite::Statement select;
    int code = SQLITE_ERROR;
    if (sqlite::prepare(seed,
                        "SELECT type, hash, config_version, config_size, config, first_frame_used "
                        "FROM pipeline_cache",
                        select)) {
      sqlite::Run run(select);
      while ((code = run.Step()) == SQLITE_ROW) {
        const auto number = [&run](int column) { return sqlite3_column_int64(run.get(), column); };
        const std::span<const u8> config = BlobColumn(run, 4);
        if (!std::in_range<u8>(number(0)) || !std::in_range<u32>(number(2)) ||
            !std::cmp_equal(number(3), config.size()) || !std::in_range<u32>(number(5))) {
          ++skipped;
          continue;
        }
        PipelineCacheWrite& row = rows.emplace_back(PipelineCacheWrite{
            static_cast<ShaderType>(number(0)), static_cast<u64>(number(1)),
            static_cast<u32>(number(2)), ByteBuffer(config.size()), static_cast<u32>(number(5))});
        if (!config.empty()) std::memcpy(row.config.data(), config.data(), config.size());
      }
    }
    if (code != SQLITE_DONE) {
      Log.report(OCHRE_LOG_WARNING, "Failed to read bundled pipeline cache rows from '{}': {}",
                 path, sqlite3_errmsg(seed.get()));
      return true;
    }
    if (!Write(rows)) return false;
    Log.report(OCHRE_LOG_INFO, "Seeded pipeline cache from '{}' ({} rows merged, {} rows skipped)",
               path, rows.size(), skipped);
    return true;
  }

  sqlite::Connection db_;
  sqlite::Statement load_, upsert_;
};

// ---- The thread ----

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
void WriteUntilStopped(PipelineDatabase& database) {
  std::vector<PipelineCacheWrite> rows;
  bool unsaved = false;  // the driver has compiled something that is not on the disc yet
  for (bool stop = false; !stop;) {
    for (PipelineCacheWrite& row : TakeRows(rows.empty() ? kQuietTime : kCompileTime, stop))
      rows.push_back(std::move(row));
    const auto compiled = std::partition(rows.begin(), rows.end(), IsCompiling);
    if (compiled != rows.end()) {
      if (!database.Write({compiled, rows.end()})) return;
      rows.erase(compiled, rows.end());
      unsaved = true;
    } else if (unsaved && rows.empty() && !stop) {
      // Most players close the window, and then nothing is saved at the end.
      webgpu::serialize_pipeline_caches();
      unsaved = false;
    }
  }
}

void DatabaseMain() {
  platform::NameCurrentThread("Ochre cache");
  PipelineDatabase database;
  if (database.Open() && database.Migrate() && database.Load<ClearFamily>() &&
      database.Load<GxFamily>()) {
    start_pipeline_prewarm();
    WriteUntilStopped(database);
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
