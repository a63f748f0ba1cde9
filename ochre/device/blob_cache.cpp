/*
 * Keeps blobs in an SQLite file, compressed with zstd and found by a hash of their key. The first
 * load or store that needs the file opens it through cache_init; if that fails, the cache counts
 * as broken and later calls find and store nothing. One mutex guards the connection, its
 * statements and the reused buffers. A hit on a row not yet marked as used today only notes its
 * key; save_blob_ages, which cache_shutdown also runs, writes these notes in one transaction.
 */
#include "ochre/device/blob_cache.h"

#include <xxhash.h>
#include <zstd.h>

#include <array>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/database/sqlite.h"

namespace ochre::webgpu {
namespace {

constexpr Module Log{"ochre::gpu::cache"};
// VACUUM rewrites the whole file, so it has to be worth it: 256 pruned rows don't cause one, 257
// do.
constexpr int kVacuumAfterRows = 256;

// Drops the rows of any other schema. The 4 at the end must match the one that EnsureSchema looks
// for, or the table would be recreated at every start.
constexpr const char* kSchema = R"(CREATE TABLE IF NOT EXISTS ochre_schema(value INTEGER);
DROP TABLE IF EXISTS cache;
CREATE TABLE cache (
  key BLOB PRIMARY KEY NOT NULL,
  value BLOB NOT NULL,
  size INTEGER NOT NULL,
  compressed INTEGER NOT NULL,
  last_used INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX cache_age_idx ON cache(last_used);
DELETE FROM ochre_schema;
INSERT INTO ochre_schema VALUES (4);)";

using Key = std::array<u8, 16>;

struct FreeCompressor {
  void operator()(ZSTD_CCtx* context) const { ZSTD_freeCCtx(context); }
};

struct BlobCache {
  std::mutex mutex;  // guards everything below, except the counters
  sqlite::Connection db;
  sqlite::Statement load, store, touch;
  bool broken = false;  // for the rest of the process
  // Set once the database reports SQLITE_FULL. Loads go on, since reading needs no more room.
  bool full = false;    // the same, for stores only
  std::unique_ptr<ZSTD_CCtx, FreeCompressor> compressor;
  std::vector<u8> frame;            // reused
  std::vector<Key> pendingTouches;  // used today, which the file doesn't know yet

  std::atomic<u64> lookups{0}, hits{0}, stores{0}, hitBytes{0};
};
// Never destroyed: the library's threads may ask while the process ends.
BlobCache& g_cache = *new BlobCache;

// The row holds this hash and not the key's own bytes, so two keys with the same 128 bits would
// share a row.
Key KeyOf(const void* bytes, size_t size) {
  const XXH128_hash_t hash = XXH3_128bits(bytes, size);
  Key key;
  std::memcpy(key.data(), &hash.low64, 8);
  std::memcpy(key.data() + 8, &hash.high64, 8);
  return key;
}

const char* Reason() { return sqlite3_errmsg(g_cache.db.get()); }

// Of a step that the cache can't do without. A damaged file is ready for the next start.
bool Fail(const char* what) {
  const int code = sqlite3_errcode(g_cache.db.get());
  // Logged before the repair, whose own SQL replaces the connection's error message.
  Log.report(OCHRE_LOG_ERROR, "{}: {}", what, Reason());
  sqlite::empty_if_damaged(g_cache.db, code, Log);
  return false;
}

void BindKey(const sqlite::Run& run, int index, const Key& key) {
  // SQLite makes its own copy, because the key may be a temporary, as in store_to_cache.
  sqlite3_bind_blob(run.get(), index, key.data(), key.size(), SQLITE_TRANSIENT);
}

// ---- The file (with the mutex held) ----

void FinalizeStatements() {
  for (sqlite::Statement* statement : {&g_cache.load, &g_cache.store, &g_cache.touch})
    statement->reset();
}

void Close() {
  FinalizeStatements();
  g_cache.db.reset();
}

// In one transaction: two games may start at once, and the second must find the table of the first.
bool EnsureSchema(const std::string& path) {
  // Begins with the write lock, so nobody else can change the schema between the check and the
  // creation below.
  sqlite::Transaction transaction(g_cache.db, Log);
  if (!transaction.active()) return Fail("Failed to open schema transaction");
  bool current = false;
  // Created first so that the query after it has a table to read in a new file.
  if (sqlite::exec(g_cache.db, "CREATE TABLE IF NOT EXISTS ochre_schema(value INTEGER);") !=
          SQLITE_OK ||
      sqlite::exec(g_cache.db, "SELECT * FROM ochre_schema WHERE value = 4",
                   [&current] { current = true; }) != SQLITE_OK)
    return Fail("Failed to check schema table");
  // Also the case for a new file, whose schema table is still empty.
  if (!current) {
    Log.report(OCHRE_LOG_INFO, "Dawn cache schema changed; recreating '{}'", path);
    if (sqlite::exec(g_cache.db, kSchema) != SQLITE_OK) return Fail("Failed to create schema");
  }
  return transaction.commit();
}

// Ages are whole days: on day 20000 rows from before day 19970 go, and one from 19970 stays. A
// failure is only logged, since old rows do no harm.
void Prune() {
  const std::string text = fmt::format("DELETE FROM cache WHERE last_used < {}",
                                       sqlite::today() - sqlite::kForgottenAfterDays);
  if (sqlite::exec(g_cache.db, text) != SQLITE_OK) {
    Log.report(OCHRE_LOG_ERROR, "Failed to prune stale cache rows: {}", Reason());
    return;
  }
  const int pruned = sqlite3_changes(g_cache.db.get());
  if (pruned == 0) return;
  Log.report(OCHRE_LOG_INFO, "Pruned {} stale Dawn cache blobs (unused for {}+ days)", pruned,
             sqlite::kForgottenAfterDays);
  if (pruned > kVacuumAfterRows && sqlite::exec(g_cache.db, "VACUUM;") != SQLITE_OK)
    Log.report(OCHRE_LOG_WARNING, "Failed to vacuum Dawn cache after pruning: {}", Reason());
}

bool SetUp(const std::string& path) {
  int code = sqlite::use_write_ahead_log(g_cache.db);
  // Damage may show only now, as opening a file doesn't yet read it. Once emptied it gets a second
  // try, still without any statement prepared.
  if (code != SQLITE_OK && sqlite::empty_if_damaged(g_cache.db, code, Log))
    code = sqlite::use_write_ahead_log(g_cache.db);
  if (code != SQLITE_OK) return Fail("Failed to set pragmas");
  if (!EnsureSchema(path)) return false;
  Prune();
  // After EnsureSchema, because preparing fails when the table or a column is missing.
  const bool prepared =
      sqlite::prepare(g_cache.db,
                      "SELECT value, size, compressed, last_used FROM cache WHERE key = ?",
                      g_cache.load) &&
      sqlite::prepare(g_cache.db,
                      "REPLACE INTO cache (key, value, size, compressed, last_used) VALUES (?, ?, "
                      "?, ?, ?)",
                      g_cache.store) &&
      sqlite::prepare(g_cache.db, "UPDATE cache SET last_used = ? WHERE key = ?", g_cache.touch);
  return prepared || Fail("Failed to prepare statement");
}

bool cache_init() {
  if (g_cache.broken) return false;
  // An open connection means that SetUp went well, since a failure closes it again below.
  if (g_cache.db) return true;
  Log.report(OCHRE_LOG_DEBUG, "SQLite version {}", sqlite3_libversion());
  const std::string path = std::filesystem::path(g_config.cachePath) / "dawn_cache.db";
  Log.report(OCHRE_LOG_DEBUG, "Using dawn cache at {}", path);
  const bool opened = sqlite::open(path, g_cache.db) == SQLITE_OK;
  if (!opened) Log.report(OCHRE_LOG_ERROR, "Failed to open database: {}", Reason());
  if (opened && SetUp(path)) {
    Log.report(OCHRE_LOG_DEBUG, "SQLite cache init succeeded");
    return true;
  }
  Log.report(OCHRE_LOG_ERROR, "SQLite DB init failed");
  // Keeps every later load and store from trying, and logging, the same failure again.
  g_cache.broken = true;
  Close();
  return false;
}

// After an error that every later call would meet again.
void GiveUpIfDamaged(int code) {
  // Extended codes carry the primary one in their low byte: 267 & 0xFF is 11, SQLITE_CORRUPT.
  const int kind = code & 0xFF;
  if (kind != SQLITE_CORRUPT && kind != SQLITE_NOTADB) return;
  // Emptying the file needs all statements gone, so no Run may still be alive here: its destructor
  // would reset a finalised statement.
  FinalizeStatements();
  sqlite::empty_if_damaged(g_cache.db, code, Log);
  // Holds even when the file could be emptied; the next start makes the schema anew.
  g_cache.broken = true;
  Close();
}

// ---- Rows ----

struct StoredBlob {
  // Points into SQLite's row, so it is valid only until the Run steps again or ends.
  std::span<const u8> frame;
  size_t size;
};

std::optional<StoredBlob> ReadRow(const sqlite::Run& run) {
  const std::span<const u8> frame = run.Blob(0);
  const s64 size = sqlite3_column_int64(run.get(), 1);
  const bool compressed = sqlite3_column_int64(run.get(), 2) == 1;
  // The size has to agree with the one in the frame's header. For an unknown size or a bad header
  // zstd returns huge values, which no positive s64 equals.
  if (size > 0 && !frame.empty() && compressed &&
      ZSTD_getFrameContentSize(frame.data(), frame.size()) == static_cast<u64>(size)) {
    return StoredBlob{frame, static_cast<size_t>(size)};
  }
  Log.report(OCHRE_LOG_ERROR,
             "Ignoring cache entry with inconsistent size or compression metadata");
  return std::nullopt;
}

bool Decompress(const StoredBlob& blob, void* value) {
  // `value` must have room for blob.size bytes. A frame whose checksum doesn't fit comes back as
  // an error.
  const size_t size = ZSTD_decompress(value, blob.size, blob.frame.data(), blob.frame.size());
  if (ZSTD_isError(size)) {
    Log.report(OCHRE_LOG_ERROR, "zstd decompression error: {}", ZSTD_getErrorName(size));
    return false;
  }
  if (size == blob.size) return true;
  Log.report(OCHRE_LOG_ERROR, "zstd decompression size mismatch: expected {}, got {}", blob.size,
             size);
  return false;
}

// Into `frame`. Also blobs that don't get smaller: the frame's checksum is what tells a damaged
// one, which a driver might crash on.
std::optional<std::span<const u8>> Compress(const void* value, size_t size) {
  if (!g_cache.compressor) {
    g_cache.compressor.reset(ZSTD_createCCtx());
    // The setting stays with the context, so it is made once and holds for each ZSTD_compress2.
    ZSTD_CCtx_setParameter(g_cache.compressor.get(), ZSTD_c_checksumFlag, 1);
  }
  std::vector<u8>& frame = g_cache.frame;
  // Never shrinks, and the bound leaves room for data that grows when compressed. The returned
  // span looks into this buffer and holds until the next call.
  frame.resize(std::max(frame.size(), ZSTD_compressBound(size)));
  const size_t length =
      ZSTD_compress2(g_cache.compressor.get(), frame.data(), frame.size(), value, size);
  if (!ZSTD_isError(length)) return std::span<const u8>(frame.data(), length);
  Log.report(OCHRE_LOG_ERROR, "ZSTD compression error: {}", ZSTD_getErrorName(length));
  return std::nullopt;
}

void WriteTouches() {
  if (g_cache.pendingTouches.empty() || !g_cache.db) return;
  // One transaction for all keys, which saves a commit for each.
  sqlite::Transaction transaction(g_cache.db, Log);
  // The keys stay noted for the next attempt.
  if (!transaction.active()) return;
  for (const Key& key : g_cache.pendingTouches) {
    sqlite::Run run(g_cache.touch);
    sqlite3_bind_int64(run.get(), 1, sqlite::today());
    BindKey(run, 2, key);
    if (run.Step() != SQLITE_DONE)
      Log.report(OCHRE_LOG_ERROR, "Failed to refresh cache row age: {}", Reason());
  }
  transaction.commit();
  // Even if an update or the commit failed: the row then merely looks older than it is and may be
  // pruned sooner.
  g_cache.pendingTouches.clear();
}

}  // namespace

// Asked with a null `value`, it returns the blob's size, so that the caller can come back with a
// buffer. 0 means that there is no usable entry.
size_t load_from_cache(const void* key, size_t keySize, void* value, size_t valueSize, void*) {
  const std::lock_guard lock(g_cache.mutex);
  if (!cache_init()) return 0;
  // Counts only the question for the size, so asking and then fetching is one lookup.
  if (value == nullptr) ++g_cache.lookups;
  const Key id = KeyOf(key, keySize);
  int code;
  {
    sqlite::Run run(g_cache.load);
    BindKey(run, 1, id);
    code = run.Step();
    if (code == SQLITE_DONE) return 0;
    if (code == SQLITE_ROW) {
      const std::optional<StoredBlob> blob = ReadRow(run);
      if (!blob) return 0;
      // Written only into a buffer of exactly the blob's size.
      if (value != nullptr && valueSize == blob->size && !Decompress(*blob, value)) return 0;
      if (value == nullptr) {
        ++g_cache.hits;
      } else {
        g_cache.hitBytes += blob->size;
      }
      // The row keeps its old day until the notes are written, so a key may be noted twice. The
      // second update then changes nothing.
      if (sqlite3_column_int64(run.get(), 3) != sqlite::today())
        g_cache.pendingTouches.push_back(id);
      return blob->size;
    }
    Log.report(OCHRE_LOG_ERROR, "Looking up cache key failed: {}", Reason());
  }
  // Outside the block, so that the Run has ended before the statements are finalised.
  GiveUpIfDamaged(code);
  return 0;
}

void store_to_cache(const void* key, size_t keySize, const void* value, size_t valueSize, void*) {
  const std::lock_guard lock(g_cache.mutex);
  // An empty value is not kept, because ReadRow rejects a size of 0.
  if (valueSize == 0 || !cache_init() || g_cache.full) return;
  const auto frame = Compress(value, valueSize);
  if (!frame) return;
  // Counted before the insert, so it includes stores that then fail.
  ++g_cache.stores;
  int code;
  {
    sqlite::Run run(g_cache.store);
    BindKey(run, 1, KeyOf(key, keySize));
    // Not copied: the frame stays untouched until the Run clears its bindings, as the mutex is
    // held throughout.
    sqlite3_bind_blob64(run.get(), 2, frame->data(), frame->size(), SQLITE_STATIC);
    sqlite3_bind_int64(run.get(), 3, static_cast<s64>(valueSize));
    // Marks the value as compressed, which ReadRow insists on.
    sqlite3_bind_int64(run.get(), 4, 1);
    sqlite3_bind_int64(run.get(), 5, sqlite::today());
    code = run.Step();  // a transaction by itself
    if (code != SQLITE_DONE) Log.report(OCHRE_LOG_ERROR, "Failed to insert row: {}", Reason());
    g_cache.full = code == SQLITE_FULL;
  }
  GiveUpIfDamaged(code);
}

void save_blob_ages() {
  const std::lock_guard lock(g_cache.mutex);
  WriteTouches();
}

void cache_shutdown() {
  // Takes the mutex itself and must return before the lock below, as the mutex is not recursive.
  save_blob_ages();
  const std::lock_guard lock(g_cache.mutex);
  // Drops keys that could not be written because no transaction began.
  g_cache.pendingTouches.clear();
  Close();
}

// Takes no mutex, so it doesn't wait for a load or store; the four numbers may be from slightly
// different moments.
BlobCacheStats blob_cache_stats() {
  return {g_cache.lookups, g_cache.hits, g_cache.stores, g_cache.hitBytes};
}

}  // namespace ochre::webgpu
