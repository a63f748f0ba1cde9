/*
 * Reads the rows of a SQLite file into PipelineCacheWrite records. The file is opened read-only,
 * its schema is compared with the current one, and only then are rows read. A failure at any of
 * these stages gives an empty list, whereas a single malformed row is counted and left out.
 */
#include "ochre/pipeline/bundled_pipelines.h"

#include <cstring>
#include <filesystem>
#include <span>
#include <string>
#include <utility>

#include "ochre/core/config.h"
#include "ochre/database/sqlite.h"
#include "ochre/pipeline/pipeline_cache_file.h"

namespace ochre::gfx {
namespace {

constexpr Module Log{"ochre::gfx::pipeline_cache"};

// Nobody writes that file, so it needs no locks, which a read-only folder could not hold.
std::string ReadOnlyAddress(const std::string& path) {
  std::string address = "file:";
  for (const char letter : path) {
    // In a URI, ? starts the parameters, # a fragment and % an escape, so a plain "a#b" would end
    // at "a"; it becomes "a%23b".
    const bool special = letter == '%' || letter == '?' || letter == '#';
    address += special ? fmt::format("%{:02X}", static_cast<u32>(letter)) : std::string(1, letter);
  }
  return address + "?immutable=1";
}

std::vector<PipelineCacheWrite> ReadRows(const sqlite::Connection& seed, const std::string& path) {
  std::vector<PipelineCacheWrite> rows;
  u32 skipped = 0;
  sqlite::Statement select;
  // Starts as an error so that a failed prepare, which never enters the loop, reaches the warning
  // below.
  int code = SQLITE_ERROR;
  if (sqlite::prepare(seed,
                      "SELECT type, hash, config_version, config_size, config, first_frame_used "
                      "FROM pipeline_cache",
                      select)) {
    sqlite::Run run(select);
    while ((code = run.Step()) == SQLITE_ROW) {
      const auto number = [&run](int column) { return sqlite3_column_int64(run.get(), column); };
      const std::span<const u8> config = run.Blob(4);
      // SQLite integers have 64 signed bits. Unchecked, a type of 256 would be narrowed to 0 and
      // pass for another one. The hash needs no check, since all of its 64 bits are kept and a
      // negative number is just a large u64.
      if (!std::in_range<u8>(number(0)) || !std::in_range<u32>(number(2)) ||
          !std::cmp_equal(number(3), config.size()) || !std::in_range<u32>(number(5))) {
        ++skipped;
        continue;
      }
      PipelineCacheWrite& row = rows.emplace_back(PipelineCacheWrite{
          static_cast<ShaderType>(number(0)), static_cast<u64>(number(1)),
          static_cast<u32>(number(2)), ByteBuffer(config.size()), static_cast<u32>(number(5))});
      // SQLite returns a null pointer for an empty blob, which memcpy must not be given.
      if (!config.empty()) std::memcpy(row.config.data(), config.data(), config.size());
    }
  }
  // SQLITE_DONE is the only regular end. After any other code the rows read so far are dropped
  // too.
  if (code != SQLITE_DONE) {
    Log.report(OCHRE_LOG_WARNING, "Failed to read bundled pipeline cache rows from '{}': {}", path,
               sqlite3_errmsg(seed.get()));
    return {};
  }
  Log.report(OCHRE_LOG_INFO, "Seeded pipeline cache from '{}' ({} rows merged, {} rows skipped)",
             path, rows.size(), skipped);
  return rows;
}

}  // namespace

std::vector<PipelineCacheWrite> read_bundled_pipelines() {
  // Without a base path the file is looked for in the working directory.
  const std::filesystem::path folder = g_config.basePath != nullptr ? g_config.basePath : "";
  const std::string path = folder / "initial_pipeline_cache.db";
  sqlite3* opened = nullptr;
  const int code = sqlite3_open_v2(ReadOnlyAddress(path).c_str(), &opened,
                                   SQLITE_OPEN_READONLY | SQLITE_OPEN_URI, nullptr);
  // SQLite usually hands out a handle even when opening fails, so the connection takes it before
  // the code is looked at.
  const sqlite::Connection seed(opened);
  if (code != SQLITE_OK) {
    Log.report(OCHRE_LOG_INFO, "No bundled initial pipeline cache found at '{}'", path);
    return {};
  }
  bool current = false;
  if (has_pipeline_cache_schema(seed, current) != SQLITE_OK) {
    Log.report(OCHRE_LOG_WARNING, "Failed to read bundled pipeline cache schema from '{}': {}",
               path, sqlite3_errmsg(seed.get()));
  } else if (!current) {
    Log.report(OCHRE_LOG_WARNING, "Bundled pipeline cache '{}' does not use schema version {}",
               path, kPipelineCacheSchema);
  } else {
    return ReadRows(seed, path);
  }
  return {};
}

}  // namespace ochre::gfx
