// What the graphics library stored comes back byte for byte, or not at all.
#include "ochre/device/blob_cache.h"

#include <gtest/gtest.h>

#include <ctime>
#include <functional>
#include <random>
#include <thread>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/database/sqlite.h"
#include "tests/support/temporary_folder.h"

namespace ochre::webgpu {
namespace {

// Each test has a folder of its own. The order of the members matters: both paths are built from
// home_, and the configuration only points at the characters of folder_. The destructor closes the
// cache while the folder still exists, since members are destroyed after its body.
class BlobCache : public testing::Test {
 protected:
  BlobCache() : folder_(home_ / ""), file_(home_ / "dawn_cache.db") {
    g_config.logLevel = OCHRE_LOG_FATAL;
    g_config.cachePath = folder_.c_str();
  }
  ~BlobCache() override { cache_shutdown(); }

  static void Store(const std::string& key, const std::string& blob) {
    store_to_cache(key.data(), key.size(), blob.data(), blob.size(), nullptr);
  }
  static size_t SizeOf(const std::string& key) {
    // Without a buffer the call only reports the size, 0 if there is no such blob.
    return load_from_cache(key.data(), key.size(), nullptr, 0, nullptr);
  }
  // Empty: there is none.
  static std::string Load(const std::string& key) {
    std::string blob(SizeOf(key), '\0');
    if (blob.empty() ||
        load_from_cache(key.data(), key.size(), blob.data(), blob.size(), nullptr) == 0)
      return {};
    return blob;
  }
  // Closes the cache, as the end of a run does, and changes the file behind its back.
  void Sql(const std::string& text) {
    // The next store or load opens the cache again, so a test can go on right after the change.
    cache_shutdown();
    sqlite::Connection db;
    ASSERT_EQ(sqlite::open(file_, db), SQLITE_OK);
    EXPECT_EQ(sqlite::exec(db, text), SQLITE_OK) << sqlite3_errmsg(db.get());
  }

  TemporaryFolder home_;
  const std::string folder_, file_;
};

std::string Noise(size_t size) {
  // Seeded with the size, so the same size gives the same bytes and a test can build the expected
  // blob anew.
  std::mt19937 random(static_cast<u32>(size));
  std::string text(size, '\0');
  for (char& letter : text) letter = static_cast<char>(random());
  return text;
}

TEST_F(BlobCache, KeepsBlobsBetweenRuns) {
  const std::string even(100'000, 'x');
  // The counters run on from test to test, so only differences are compared.
  const BlobCacheStats before = blob_cache_stats();
  Store("even", even);
  Store("noise", Noise(5000));
  Store("replaced", "old");
  Store("replaced", "new");
  cache_shutdown();
  EXPECT_EQ(Load("even"), even);
  EXPECT_EQ(Load("noise"), Noise(5000));
  EXPECT_EQ(Load("replaced"), "new");
  EXPECT_EQ(SizeOf("unknown"), 0u);
  // The even blob alone has 100,000 bytes, so the file stays this small only if blobs are
  // compressed.
  EXPECT_LT(std::filesystem::file_size(file_), 60'000u);
  std::string tooSmall(10, '-');
  // A buffer that is too small gets nothing written, but the full size is still returned.
  EXPECT_EQ(load_from_cache("even", 4, tooSmall.data(), 10, nullptr), even.size());
  EXPECT_EQ(tooSmall, std::string(10, '-'));
  const BlobCacheStats after = blob_cache_stats();
  // Load calls twice, once for the size and once for the bytes, yet counts as one lookup: the
  // eight calls above make four.
  EXPECT_EQ(after.lookups - before.lookups, 4u);
  EXPECT_EQ(after.hits - before.hits, 3u);
  EXPECT_EQ(after.stores - before.stores, 4u);
}

// A driver may crash on what it didn't write itself.
TEST_F(BlobCache, GivesOutNoDamagedBlob) {
  for (const char* damage : {
           "UPDATE cache SET size = size + 1",
           "UPDATE cache SET compressed = 2",
           "UPDATE cache SET value = x''",
           "UPDATE cache SET value = CAST(substr(value, 1, 2000) || x'00' || substr(value, 2002) "
           "AS "
           "BLOB)",
           "UPDATE cache SET value = substr(value, 1, length(value) - 9)",
       }) {
    // Storing under the same key replaces what the previous round damaged.
    Store("key", Noise(5000));
    EXPECT_EQ(Load("key"), Noise(5000));
    Sql(damage);
    EXPECT_EQ(Load("key"), "") << damage;
  }
}

TEST_F(BlobCache, ForgetsWhatNobodyUses) {
  for (const char* key : {"a", "b", "c"}) Store(key, "blob");
  const s64 today = std::time(nullptr) / 86'400;
  Sql(fmt::format("UPDATE cache SET last_used = {} - 29 - rowid", today));  // 30, 31 and 32 days
  // Asking for the size counts as use and moves the date to today. Without that, the 30 days taken
  // off below would make it 60 and the blob would be gone.
  EXPECT_EQ(SizeOf("a"), 4u);
  EXPECT_EQ(SizeOf("b") + SizeOf("c"), 0u);
  Sql("UPDATE cache SET last_used = last_used - 30");  // it was used today
  EXPECT_EQ(SizeOf("a"), 4u);
}

TEST_F(BlobCache, StartsAnewWithABrokenFile) {
  // With 0 the whole file is overwritten. With 3000 its beginning survives and the damage shows
  // only further on.
  for (const size_t kept : {0, 3000}) {
    for (u32 i = 0; i < 50; ++i) Store(std::to_string(i), Noise(2000 + i));
    cache_shutdown();
    std::string bytes = ReadFile(file_);
    std::fill(bytes.begin() + static_cast<long>(kept), bytes.end(), 'Z');
    WriteFile(file_, bytes);
    EXPECT_EQ(SizeOf("1"), 0u);
    Store("1", "again");
    EXPECT_EQ(Load("1"), "again") << kept;
  }
}

TEST_F(BlobCache, ServesManyThreads) {
  std::vector<std::thread> threads;
  for (u32 number = 0; number < 4; ++number) {
    threads.emplace_back([number] {
      for (u32 i = 0; i < 50; ++i) {
        // The keys of two threads never meet, so each thread must read back just what it wrote.
        const std::string key = std::to_string(number * 1000 + i);
        Store(key, Noise(i + 1));
        EXPECT_EQ(Load(key), Noise(i + 1));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace ochre::webgpu
