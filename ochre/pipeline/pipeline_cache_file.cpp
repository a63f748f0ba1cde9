/*
 * Keeps pipeline keys in an SQLite table from one run to the next and feeds them back into
 * compiling. Open brings the database to the present schema, prepares the statements that the
 * other methods share, merges bundled rows, migrates older keys and only then prunes. QueueStored
 * reads rows in the order of first use, and LoadRow checks each one before it reaches
 * prewarm_pipeline. Write stores new keys and renews the date of known ones in a single
 * transaction. Fail and GiveUp release the statements, so the object must not be used after a
 * false result.
 */
#include "ochre/pipeline/pipeline_cache_file.h"

#include <absl/container/flat_hash_map.h>
#include <xxhash.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <filesystem>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/device/device.h"
#include "ochre/pipeline/bundled_pipelines.h"
#include "ochre/pipeline/efb_clear.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/pipeline/pipeline_migration.h"

namespace ochre::gfx {
namespace {

constexpr Module Log{"ochre::gfx::pipeline_cache"};

// Passed through fmt, which puts the schema number in place of the braces, so a literal brace in
// this text would have to be doubled. The DROP comes first: another number throws away all stored
// rows. The column last_used is added by EnsureSchema afterwards.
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
    "first_frame_used, last_used) VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT(type, hash) DO UPDATE "
    "SET "
    "config_version = excluded.config_version, config_size = excluded.config_size, config = "
    "excluded.config, first_frame_used = MIN(pipeline_cache.first_frame_used, "
    "excluded.first_frame_used), last_used = excluded.last_used";
constexpr const char* kTouch =
    "UPDATE pipeline_cache SET last_used = ?1 WHERE type = ?2 AND hash = ?3 AND last_used <> ?1";

// ---- What a row holds ----

template <class Config>
u64 IdOf(ShaderType type, const Config& config) {
  // MakeRequest in the registry must compute the same value: the bytes of the whole struct, seeded
  // with the type. If the two drift apart, LoadRow finds no matching hash and a renewed date
  // reaches no row.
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
    // The flags are read as raw bytes, because a stored byte other than 0 or 1 is no legal bool.
    // The OR tests three of them at once: 1|0|1 gives 1 and passes, 2|1|0 gives 3 and fails.
    u8 flags[4];
    std::memcpy(flags, &config.colorUpdate, sizeof(flags));
    // Zero has no bit set and fails; 1, 2, 4 and 8 pass, 6 and 16 do not.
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
  // Nothing to add when the setting is off, no channel is lit or the key has the flag already.
  // Otherwise the flag changes the bytes and with them the hash, so the variant is queued beside
  // the stored key and does not replace it.
  if (!gx::g_perPixelLighting || !lit || (shader.flags & gx::kShaderPixelLighting) != 0) return;
  shader.flags |= gx::kShaderPixelLighting;
  Prewarm<GxFamily>(config, firstFrame);
}

// False: the row is to be removed.
template <class Family>
bool LoadRow(u64 hash, std::span<const u8> bytes, u32 firstFrame) {
  typename Family::Config config;
  // The size is tested before the copy, and the hash before any field is believed. A row that
  // fails either test, or has another version, is passed over but kept; only one that is whole,
  // current and still invalid is removed.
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

}  // namespace

int has_pipeline_cache_schema(const sqlite::Connection& db, bool& found) {
  // The callback runs only for a matching row, so the caller has to set found to false beforehand.
  return sqlite::exec(
      db, fmt::format("SELECT 1 FROM ochre_schema WHERE value = {}", kPipelineCacheSchema),
      [&found] { found = true; });
}

bool PipelineCacheFile::Fail(const char* what) {
  const int code = sqlite3_errcode(db_.get());
  Log.report(OCHRE_LOG_ERROR, "{}: {}", what, Reason());
  return GiveUp(code);
}

bool PipelineCacheFile::GiveUp(int code) {
  load_.reset();
  upsert_.reset();
  touch_.reset();
  sqlite::empty_if_damaged(db_, code, Log);
  return false;
}

// In one transaction: of two games that start at once, the second must find the first one's
// table.
bool PipelineCacheFile::EnsureSchema() {
  sqlite::Transaction transaction(db_, Log);
  if (!transaction.active()) return Fail("Failed to begin pipeline cache schema transaction");
  if (sqlite::exec(db_, "CREATE TABLE IF NOT EXISTS ochre_schema(value INTEGER);") != SQLITE_OK)
    return Fail("Failed to create pipeline cache schema table");
  bool current = false;
  if (has_pipeline_cache_schema(db_, current) != SQLITE_OK)
    return Fail("Failed to read pipeline cache schema version");
  // A fresh file has an empty ochre_schema, so it takes the same path as a file with another
  // number: drop and create.
  if (!current &&
      sqlite::exec(db_, fmt::format(fmt::runtime(kSchema), kPipelineCacheSchema)) != SQLITE_OK)
    return Fail("Failed to initialize pipeline cache schema");
  // Files of older versions lack the column, and those versions leave it empty.
  const char* const kAges = "SELECT last_used FROM pipeline_cache LIMIT 0";
  const char* const kAddAges =
      "ALTER TABLE pipeline_cache ADD COLUMN last_used INTEGER NOT NULL DEFAULT 0";
  // With LIMIT 0 the query fetches no rows and only tests for the column; ALTER TABLE runs when it
  // fails. Rows with a zero date then get today's, or PruneUnneeded would take them for ancient
  // and delete them.
  if ((sqlite::exec(db_, kAges) != SQLITE_OK && sqlite::exec(db_, kAddAges) != SQLITE_OK) ||
      sqlite::exec(db_, fmt::format("UPDATE pipeline_cache SET last_used = {} WHERE last_used = 0",
                                    sqlite::today())) != SQLITE_OK)
    return Fail("Failed to note the age of pipeline cache rows");
  transaction.commit();
  return true;
}

int PipelineCacheFile::Delete(const std::string& condition) {
  return sqlite::exec(db_, "DELETE FROM pipeline_cache WHERE " + condition);
}

template <class Family>
bool PipelineCacheFile::Prune(const char* failure) {
  // Rows of a higher version stay, so a newer program that shares the file still finds them.
  const int code = Delete(fmt::format("type = {} AND config_version < {}",
                                      static_cast<u32>(Family::kType), Family::kVersion));
  return code == SQLITE_OK || Fail(failure);
}

// A month counts from the last day of play: who comes back after a long time finds everything warm.
bool PipelineCacheFile::PruneUnneeded() {
  // The limit is counted back from the newest date in the table, but never from a day after today:
  // with the newest row at day 100 and today at 180, it starts from 100. In an empty table MAX is
  // NULL, the comparison yields NULL and nothing is deleted.
  const int code =
      Delete(fmt::format("last_used < MIN({}, (SELECT MAX(last_used) FROM pipeline_cache)) - {}",
                         sqlite::today(), sqlite::kForgottenAfterDays));
  if (code != SQLITE_OK) return Fail("Failed to prune pipeline cache rows that nobody needed");
  if (const int pruned = sqlite3_changes(db_.get()); pruned != 0) {
    Log.report(OCHRE_LOG_INFO, "Pruned {} pipelines (unused for {}+ days)", pruned,
               sqlite::kForgottenAfterDays);
  }
  return true;
}

int PipelineCacheFile::WriteRow(const PipelineCacheWrite& row) {
  // An upsert here would replace the stored key with an empty blob, so only the date is written.
  if (row.config.empty()) {
    sqlite::Run touch(touch_);
    sqlite3_bind_int64(touch.get(), 1, sqlite::today());
    sqlite3_bind_int(touch.get(), 2, static_cast<int>(row.type));
    sqlite3_bind_int64(touch.get(), 3, static_cast<s64>(row.hash));
    return touch.Step();
  }
  sqlite::Run run(upsert_);
  sqlite3_stmt* const statement = run.get();
  sqlite3_bind_int(statement, 1, static_cast<int>(row.type));
  // SQLite integers are signed. The hash keeps its bits but reads differently: all ones are stored
  // as -1, and Queue casts them back.
  sqlite3_bind_int64(statement, 2, static_cast<s64>(row.hash));
  sqlite3_bind_int64(statement, 3, row.configVersion);
  sqlite3_bind_int64(statement, 4, static_cast<s64>(row.config.size()));
  // SQLITE_STATIC makes no copy, so the row's bytes must stay in place until the step is done.
  sqlite3_bind_blob64(statement, 5, row.config.data(), row.config.size(), SQLITE_STATIC);
  sqlite3_bind_int64(statement, 6, row.firstFrameUsed);
  sqlite3_bind_int64(statement, 7, sqlite::today());
  return run.Step();
}

bool PipelineCacheFile::Write(std::span<const PipelineCacheWrite> rows) {
  if (rows.empty()) return true;
  int code = SQLITE_DONE;
  {
    sqlite::Transaction transaction(db_, Log);
    if (!transaction.active()) return Fail("Failed to begin pipeline cache write transaction");
    for (const PipelineCacheWrite& row : rows) {
      // The first failure ends the batch without a commit. Its code leaves the block for GiveUp,
      // which runs once the transaction is over.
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

bool PipelineCacheFile::MigrateVersion(u32 version) {
  sqlite::Statement select;
  if (!sqlite::prepare(db_,
                       fmt::format("SELECT config, first_frame_used FROM pipeline_cache WHERE "
                                   "type = 1 AND config_version = {}",
                                   version),
                       select)) {
    Log.report(OCHRE_LOG_WARNING, "Failed to read GX pipeline cache rows to migrate: {}", Reason());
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
      const auto config = gx::migrate_pipeline_config(version, run.Blob(0));
      if (!config) continue;
      const u32 firstFrame = static_cast<u32>(sqlite3_column_int64(run.get(), 1));
      PipelineCacheWrite write = WriteOf(*config, firstFrame);
      // The map holds the index that the new element is about to get. A later duplicate only
      // lowers the frame there: keys first used in frames 40 and 12 become one row with 12.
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
  // The read has ended with its scope before the same table is written. The old rows stay until
  // Prune removes them by their version.
  if (!Write(writes)) return false;
  Log.report(OCHRE_LOG_INFO, "Migrated {} GX pipeline cache rows from version {} into {} pipelines",
             rows, version, writes.size());
  return true;
}

bool PipelineCacheFile::Open() {
  const std::string path = std::filesystem::path(g_config.pipelineCachePath) / "pipeline_cache.db";
  int code = sqlite::open(path, db_);
  if (code != SQLITE_OK) return Fail("Failed to open pipeline cache database");
  code = sqlite::use_write_ahead_log(db_);
  if (code != SQLITE_OK && sqlite::empty_if_damaged(db_, code, Log))
    code = sqlite::use_write_ahead_log(db_);
  if (code != SQLITE_OK) return Fail("Failed to set pipeline cache pragmas");
  if (!EnsureSchema()) return false;
  // Prepared after EnsureSchema, because the statements name a table and columns that may not
  // exist before.
  if (!sqlite::prepare(db_, kLoad, load_))
    return Fail("Failed to prepare pipeline cache load statement");
  if (!sqlite::prepare(db_, kUpsert, upsert_))
    return Fail("Failed to prepare pipeline cache upsert statement");
  if (!sqlite::prepare(db_, kTouch, touch_))
    return Fail("Failed to prepare pipeline cache touch statement");
  if (!Write(read_bundled_pipelines())) return false;
  // Runs after the bundled rows are in the table, so that older ones among them are migrated too,
  // and before Prune, which deletes the rows of older versions.
  for (const u32 version : gx::kMigratedVersions) {
    if (!MigrateVersion(version)) return false;
  }
  return Prune<ClearFamily>("Failed to prune clear pipeline cache rows") &&
         Prune<GxFamily>("Failed to prune GX pipeline cache rows") && PruneUnneeded();
}

template <class Family>
bool PipelineCacheFile::Queue(u32 most) {
  // Collected first and deleted after the load has ended, so the table does not change under the
  // running query.
  std::vector<s64> invalid;
  int code = SQLITE_DONE;
  {
    sqlite::Run run(load_);
    sqlite3_bind_int(run.get(), 1, static_cast<int>(Family::kType));
    sqlite3_bind_int(run.get(), 2, static_cast<int>(Family::kVersion));
    // The limit is tested before the step, so zero reads nothing. With a limit of 2 and five rows,
    // the loop ends after two steps with SQLITE_ROW, which is why that code is no failure below.
    // Rows that LoadRow passes over use up the limit too.
    for (; most != 0 && (code = run.Step()) == SQLITE_ROW; --most) {
      const s64 hash = sqlite3_column_int64(run.get(), 0);
      if (!LoadRow<Family>(static_cast<u64>(hash), run.Blob(1),
                           static_cast<u32>(sqlite3_column_int64(run.get(), 2))))
        invalid.push_back(hash);
    }
  }
  if (code != SQLITE_DONE && code != SQLITE_ROW) return Fail("Failed to read pipeline cache rows");
  for (const s64 hash : invalid) {
    if (Delete(fmt::format("type = {} AND hash = {}", static_cast<u32>(Family::kType), hash)) !=
        SQLITE_OK) {
      Log.report(OCHRE_LOG_WARNING, "Failed to remove invalid cached pipeline configuration: {}",
                 sqlite3_errmsg(db_.get()));
    }
  }
  return true;
}

bool PipelineCacheFile::QueueStored(u32 most) {
  // Clear pipelines are queued ahead of the GX ones, and the background queue is taken from its
  // front.
  return Queue<ClearFamily>(most) && Queue<GxFamily>(most);
}

}  // namespace ochre::gfx
