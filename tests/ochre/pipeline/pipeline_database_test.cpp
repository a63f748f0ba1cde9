// The pipelines of one run come back in the next, whatever happened to the file in between.
#include "ochre/pipeline/pipeline_database.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xxhash.h>

#include <csignal>
#include <cstring>
#include <fstream>
#include <functional>
#include <optional>
#include <span>
#include <thread>

#include "ochre/core/config.h"
#include "ochre/database/sqlite.h"
#include "ochre/device/device.h"
#include "ochre/pipeline/efb_clear.h"
#include "ochre/pipeline/pipeline_cache_file.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/state/pipeline_config.h"
#include "tests/support/temporary_folder.h"

namespace ochre::gfx {
namespace {

// The number makes each configuration differ from the others, and so gives it a hash and a row of
// its own.
gx::PipelineConfig Config(u32 number) {
  gx::PipelineConfig config;
  config.shaderConfig.attrs[GX_VA_POS] = {GX_DIRECT, 3, GX_F32, 0, 0, 0, 0, 1};
  config.shaderConfig.zTex = number;
  return config;
}

// An empty pipeline is enough, since the tests count stored configurations and draw nothing.
wgpu::RenderPipeline Nothing() { return {}; }

class PipelineDatabase : public testing::Test {
 protected:
  PipelineDatabase() : folder_(home_ / "cache"), file_(folder_ + "/pipeline_cache.db") {
    std::filesystem::create_directory(folder_);
    webgpu::g_backendType = wgpu::BackendType::OpenGL;  // nothing is compiled behind our back
    webgpu::g_graphicsConfig.msaaSamples = 1;
    g_config.logLevel = OCHRE_LOG_WARNING;
    g_config.pipelineCachePath = folder_.c_str();
    g_config.basePath = folder_.c_str();
  }

  // One run of a game that needs these pipelines. Returns how many were stored before.
  u32 Run(u32 first = 0, u32 count = 0) {
    initialize_pipeline_cache();
    start_pipeline_database();
    stop_pipeline_database();  // has read the whole file by then
    // Counted before the loop below adds its own: Run(3, 4) after Run(0, 5) returns 5, though 7
    // are stored when it ends.
    const u32 stored = queued_pipeline_count();
    // The first start only served to load; what the loop asks for needs a running database again
    // to be stored.
    start_pipeline_database();
    begin_pipeline_frame();  // compiles at once
    for (u32 i = first; i < first + count; ++i) find_pipeline(ShaderType::GX, Config(i), Nothing);
    stop_pipeline_database();
    shutdown_pipeline_cache();
    return stored;
  }

  void Sql(const std::string& text) {
    sqlite::Connection db;
    ASSERT_EQ(sqlite::open(file_, db), SQLITE_OK);
    EXPECT_EQ(sqlite::exec(db, text), SQLITE_OK) << sqlite3_errmsg(db.get());
  }
  u32 Count(const std::string& condition) {
    sqlite::Connection db;
    sqlite::Statement statement;
    sqlite::open(file_, db);
    sqlite::prepare(db, "SELECT COUNT(*) FROM pipeline_cache WHERE " + condition, statement);
    sqlite::Run run(statement);
    // Whatever isn't a row gives ~0u, a number that no test expects, so a failed query can't pass
    // for an empty table.
    return run.Step() == SQLITE_ROW ? static_cast<u32>(sqlite3_column_int(run.get(), 0)) : ~0u;
  }
  // Stores a row behind the registry's back. The version is read from the first four bytes of the
  // configuration, so the column agrees with the bytes. The row's type, 1, is also the seed of its
  // hash, and the hash is cast because SQLite's integers are signed. Pass a hash only to store a
  // wrong one.
  void Insert(std::span<const u8> config, u32 frame = 0, std::optional<u64> hash = {}) {
    sqlite::Connection db;
    sqlite::Statement statement;
    u32 version;
    std::memcpy(&version, config.data(), sizeof(version));
    ASSERT_EQ(sqlite::open(file_, db), SQLITE_OK);
    ASSERT_TRUE(sqlite::prepare(
        db,
        fmt::format(
            "INSERT INTO pipeline_cache VALUES (1, {}, {}, {}, ?, {}, 0)",
            static_cast<s64>(hash.value_or(XXH3_64bits_withSeed(config.data(), config.size(), 1))),
            version, config.size(), frame),
        statement));
    sqlite::Run run(statement);
    // SQLITE_STATIC makes no copy: the caller's bytes have to stay until Step is through.
    sqlite3_bind_blob(run.get(), 1, config.data(), static_cast<int>(config.size()), SQLITE_STATIC);
    ASSERT_EQ(run.Step(), SQLITE_DONE);
  }
  template <class Config>
  static std::span<const u8> Bytes(const Config& config) {
    return {reinterpret_cast<const u8*>(&config), sizeof(config)};
  }

  // Runs it in a process of its own.
  static pid_t Fork(const std::function<void()>& work) {
    // Only the calling thread lives on in the child, so the work has to start its own workers, as
    // Run does. Without _exit the child would return from here and go on with the tests as a
    // second copy.
    const pid_t child = fork();
    if (child != 0) return child;
    work();
    _exit(0);
  }
  static void Wait(pid_t child) { waitpid(child, nullptr, 0); }

  // Declared in the order in which they are built: folder_ needs home_, and file_ needs folder_.
  TemporaryFolder home_;
  const std::string folder_, file_;
};

TEST_F(PipelineDatabase, BringsBackWhatTheGameNeeded) {
  EXPECT_EQ(Run(0, 5), 0u);
  // Asks for 3 to 6; 3 and 4 are there already, so the file grows from 5 to 7.
  EXPECT_EQ(Run(3, 4), 5u);
  EXPECT_EQ(Run(), 7u);
}

// Whatever it does to the program, it does it once.
TEST_F(PipelineDatabase, ForgetsWhatNeverCompiled) {
  initialize_pipeline_cache();
  start_pipeline_database();
  find_pipeline(ShaderType::GX, Config(1), Nothing);  // waits in the queue
  // Time enough for the database to write the pipeline, if it wrote those that are merely queued.
  // No frame has begun, so nothing has compiled it.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  stop_pipeline_database();
  shutdown_pipeline_cache();
  EXPECT_EQ(Run(), 0u);
}

TEST_F(PipelineDatabase, NeverUsesDamagedRows) {
  Run(0, 2);
  gx::PipelineConfig config = Config(7);
  Insert(Bytes(config), 0, 1);  // the bytes are not those that were stored
  config.shaderConfig.tevStages[0].tevSwapTex = 9;
  Insert(Bytes(config));  // foreign: whole, but no generator would survive it
  const clear::PipelineConfig samples{.msaaSamples = 3};
  // Hash and version fit the bytes, so what speaks against this row is its sample count: WebGPU
  // knows 1 and 4, not 3.
  Sql(fmt::format(
      "INSERT INTO pipeline_cache VALUES (0, {}, 3, 12, x'030000000300000000000000', 0, 0)",
      static_cast<s64>(XXH3_64bits_withSeed(&samples, sizeof(samples), 0))));
  EXPECT_EQ(Run(), 2u);
  // Of five rows, the two with a right hash and impossible contents are gone.
  EXPECT_EQ(Count("TRUE"), 3u);  // the one with the wrong hash waits for its owner
}

TEST_F(PipelineDatabase, SurvivesADamagedFile) {
  struct Case {
    const char* name;
    std::function<void(const std::string&)> damage;
  };
  const auto overwrite = [](const std::string& file, long from, long bytes) {
    // Opened for reading too, because writing alone would empty the file first.
    std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
    stream.seekp(from);
    stream << std::string(static_cast<size_t>(bytes), '\x5A');
  };
  const Case cases[] = {
      {"no database", [&](const auto& file) { std::ofstream(file) << "something else entirely"; }},
      {"broken start", [&](const auto& file) { overwrite(file, 0, 64); }},
      {"broken tables", [&](const auto& file) { overwrite(file, 4096, 12 * 4096); }},
      {"cut off", [&](const auto& file) { std::filesystem::resize_file(file, 5000); }},
  };
  for (const Case& c : cases) {
    std::filesystem::remove(file_);
    // A configuration has at least 2736 bytes, so thirty rows reach well past the overwritten
    // range, which ends at 53,248.
    Run(0, 30);
    c.damage(file_);
    Run(0, 3);  // notices at the latest when it reads the rows
    // The run that meets the damage may lose what it wanted to store, but the next one has to keep
    // its three. More than three may come back, as some old rows can outlast the damage.
    Run(0, 3);
    EXPECT_GE(Run(), 3u) << c.name;
  }
}

TEST_F(PipelineDatabase, IsWholeAfterAKill) {
  Run(0, 1);
  for (u32 i = 0; i < 5; ++i) {
    const pid_t child = Fork([this] {
      // New numbers in each round, so that there is always something to write when the kill comes.
      for (u32 run = 0;; ++run) Run(run * 100, 100);
    });
    // From 60 to 128 milliseconds, to interrupt the child at different points of its work.
    std::this_thread::sleep_for(std::chrono::milliseconds(60 + 17 * i));
    kill(child, SIGKILL);
    Wait(child);
    EXPECT_GE(Run(), 1u);
  }
  // No child gets as far as this number, so it is a new row: together with the first one it makes
  // two, and shows that the file still takes writes.
  Run(1'000'000, 1);
  EXPECT_GE(Run(), 2u);
}

TEST_F(PipelineDatabase, ServesTwoGamesAtOnce) {
  const pid_t first = Fork([this] { Run(0, 200); });
  const pid_t second = Fork([this] { Run(100, 200); });
  Wait(first);
  Wait(second);
  // Both ask for 100 to 199, which count once: 200 + 200 - 100.
  EXPECT_EQ(Run(), 300u);
}

TEST_F(PipelineDatabase, SurvivesAFullDisc) {
  for (const rlim_t bytes : {0, 3000, 60'000}) {
    std::filesystem::remove(file_);
    // In a child, because a lowered hard limit can't simply be raised again and would stay with
    // the tests that follow.
    Wait(Fork([&] {
      // By default this signal ends the process at the limit. Ignored, it lets the write fail with
      // an error instead, much as on a full disc. Even 60,000 bytes are too few for a hundred
      // rows, which need over 270,000.
      std::signal(SIGXFSZ, SIG_IGN);
      const rlimit limit{bytes, bytes};
      setrlimit(RLIMIT_FSIZE, &limit);
      Run(0, 100);
    }));
    Run(0, 2);
    EXPECT_GE(Run(), 2u) << bytes;
  }
}

TEST_F(PipelineDatabase, ReadsOlderVersions) {
  // Creates the file and its table, for Insert to write to.
  Run();
  gx::PipelineConfig old = Config(1);
  old.version = 20;
  old.dstAlpha = 17;
  for (gx::TevStage& stage : old.shaderConfig.tevStages) stage.kcSel = 3;
  Insert(Bytes(old), 50);
  old.dstAlpha = 18;  // today the same
  Insert(Bytes(old), 40);

  // Version 19 blends with the source's alpha, and has no word for the shader's.
  gx::PipelineConfig oldest = Config(2);
  oldest.version = 19;
  oldest.dstAlpha = 5;
  oldest.colorUpdate = true;
  oldest.blendMode = GX_BM_BLEND;
  oldest.blendFacSrc = GX_BL_SRCALPHA;
  std::string bytes(reinterpret_cast<const char*>(&oldest), sizeof(oldest));
  // Takes out the word that version 19 lacks, so the stored bytes are four fewer than today's.
  bytes.erase(2732, 4);
  Insert({reinterpret_cast<const u8*>(bytes.data()), bytes.size()}, 60);

  // Three rows went in, but the first two become the same configuration.
  EXPECT_EQ(Run(), 2u);
  EXPECT_EQ(Count("config_version = 22"), 2u);
  EXPECT_EQ(Count("config_version < 22"), 0u);
  gx::PipelineConfig now = Config(2);
  now.dstAlpha = 0;
  now.colorUpdate = true;
  now.blendMode = GX_BM_BLEND;
  now.blendFacSrc = GX_BL_SRCALPHA;
  for (gx::TevStage& stage : now.shaderConfig.tevStages) stage.kcSel = stage.kaSel = 8;
  // Only equal bytes give an equal hash, so this checks each field of the converted row at once,
  // the new word included.
  const s64 id = static_cast<s64>(XXH3_64bits_withSeed(&now, sizeof(now), 1));
  EXPECT_EQ(Count(fmt::format("hash = {} AND first_frame_used = 60", id)), 1u);
  // The merged row keeps the earlier of the frames 50 and 40.
  EXPECT_EQ(Count("first_frame_used = 40"), 1u);
}

TEST_F(PipelineDatabase, ForgetsWhatNobodyNeedsForAMonth) {
  Run(0, 4);
  // In the order of the rows: unused for 31 days, for 30, needed by the next run, of today.
  Sql("UPDATE pipeline_cache SET last_used = last_used - CASE rowid WHEN 1 THEN 31 WHEN 2 THEN 30 "
      "WHEN 3 THEN 30 ELSE 0 END");
  EXPECT_EQ(Run(0, 0), 3u);
  // Only the fourth row: being loaded isn't being used, so the run before has renewed none.
  const u32 today = Count("last_used = (SELECT MAX(last_used) FROM pipeline_cache)");
  EXPECT_EQ(today, 1u);
  // Needs configurations 1 and 2, which are rows 2 and 3; with row 4 that makes three of today.
  Run(1, 2);
  EXPECT_EQ(Count("last_used = (SELECT MAX(last_used) FROM pipeline_cache)"), 3u);

  // All rows age alike, and none goes: what counts is the distance to the latest use in the file,
  // not to today.
  Sql("UPDATE pipeline_cache SET last_used = last_used - 400");
  EXPECT_EQ(Run(), 3u) << "the player was away for a year";
  Sql("ALTER TABLE pipeline_cache DROP COLUMN last_used");
  EXPECT_EQ(Run(), 3u) << "as older versions left it";
  EXPECT_EQ(Count("last_used > 0"), 3u);
}

TEST_F(PipelineDatabase, PreparesNoMoreThanTheMemoryBears) {
  Run(0, 5);
  Sql("UPDATE pipeline_cache SET first_frame_used = 9 - rowid");
  initialize_pipeline_cache();
  PipelineCacheFile file;
  // Rows 1 to 5 now have the first frames 8 down to 4, so the two that are needed first are
  // configurations 4 and 3. Asking for just these below must leave the queue as long as it is.
  EXPECT_TRUE(file.Open() && file.QueueStored(2));
  EXPECT_EQ(queued_pipeline_count(), 2u);
  prewarm_pipeline(ShaderType::GX, Config(4), Nothing, 0);
  prewarm_pipeline(ShaderType::GX, Config(3), Nothing, 0);
  EXPECT_EQ(queued_pipeline_count(), 2u) << "those that are needed first";
  shutdown_pipeline_cache();
}

TEST_F(PipelineDatabase, StartsWithWhatCameWithTheProgram) {
  Run(0, 10);
  Sql("UPDATE pipeline_cache SET first_frame_used = -1 WHERE rowid = 1");
  // Brings whatever a write-ahead log still holds into the main file, since only that one is
  // renamed.
  Sql("PRAGMA journal_mode=DELETE");
  std::filesystem::rename(file_, folder_ + "/initial_pipeline_cache.db");
  // There is no file of the player's own now, so these come from the one beside it, without the
  // row marked -1. The next run adds its pipeline to them.
  EXPECT_EQ(Run(), 9u);
  EXPECT_EQ(Run(20, 1), 9u);
  EXPECT_EQ(Run(), 10u);
}

}  // namespace
}  // namespace ochre::gfx
