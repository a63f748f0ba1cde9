// When a texture made from guest memory may be used again. Textures here have no GPU side.
#include "ochre/sampling/snapshot_cache.h"

#include <gtest/gtest.h>

namespace ochre::gfx {
namespace {

// The tests compare the pointers themselves, so a separate call is needed wherever two textures
// must be told apart.
TexturePtr MakeTexture() {
  return std::make_shared<TextureRef>(nullptr, nullptr, nullptr, 8, 8,
                                      wgpu::TextureFormat::RGBA8Unorm, 1, GX_TF_I8);
}

// The key holds the address and the shape but not the contents, so rewriting a vector in place
// leaves its key the same.
SnapshotKey KeyOf(const std::vector<u8>& memory, u32 width = 8) {
  return {memory.data(), {width, 8, GX_TF_I8, 1}};
}

TEST(SnapshotCache, UnchangedGenerationProvesTheTextureWithoutItsBytes) {
  RawTextureSnapshotCache cache({.sourceBytes = 1000, .entries = 8, .keepVariants = false});
  std::vector<u8> memory(64, 1);
  const TexturePtr texture = MakeTexture();
  cache.Store(KeyOf(memory), memory, 5, texture);
  EXPECT_EQ(cache.Lookup(KeyOf(memory), memory, 5), texture);
  EXPECT_EQ(cache.statistics().generationHits, 1u);
  // Another page neighbour was written: the bytes decide, and their generation counts from now on.
  EXPECT_EQ(cache.Lookup(KeyOf(memory), memory, 6), texture);
  // Generation 6 was taken over by the lookup before, so this one is a generation hit. The lookup
  // that compared bytes does not count, which leaves the total at 2.
  EXPECT_EQ(cache.Lookup(KeyOf(memory), memory, 6), texture);
  EXPECT_EQ(cache.statistics().generationHits, 2u);
  // Same address, bytes and generation, but another width makes another key.
  EXPECT_EQ(cache.Lookup(KeyOf(memory, 16), memory, 6), nullptr);
  // Changes the last byte only, so a comparison that stops early would miss it. The unknown
  // generation proves nothing either, and the bytes decide again.
  memory[63] = 2;
  EXPECT_EQ(cache.Lookup(KeyOf(memory), memory, 7), nullptr);
  EXPECT_EQ(cache.Lookup(KeyOf(memory), memory, kUnknownGeneration), nullptr);
}

TEST(SnapshotCache, KeepsVariantsOnlyWhenAsked) {
  for (const bool keepVariants : {false, true}) {
    RawTextureSnapshotCache cache(
        {.sourceBytes = 1000, .entries = 8, .keepVariants = keepVariants});
    std::vector<u8> memory(64, 1);
    const TexturePtr first = MakeTexture(), second = MakeTexture();
    cache.Store(KeyOf(memory), memory, kUnknownGeneration, first);
    // Assigning the same size reuses the storage, so both stores have the same key and differ only
    // in contents.
    memory.assign(64, 2);
    cache.Store(KeyOf(memory), memory, kUnknownGeneration, second);
    EXPECT_EQ(cache.Lookup(KeyOf(memory), memory, kUnknownGeneration), second);
    memory.assign(64, 1);
    EXPECT_EQ(cache.Lookup(KeyOf(memory), memory, kUnknownGeneration),
              keepVariants ? first : nullptr);
  }
}

TEST(SnapshotCache, DropsTheLeastRecentlyUsedFirst) {
  // Three buffers of 100 bytes reach both limits at once, so the next store must drop something.
  RawTextureSnapshotCache cache({.sourceBytes = 300, .entries = 3, .keepVariants = false});
  const std::vector<std::vector<u8>> memory(5, std::vector<u8>(100));
  // Asking is itself a lookup and makes a found entry the most recently used. The order of the
  // calls below is therefore part of the test.
  const auto has = [&](u32 i) { return cache.Lookup(KeyOf(memory[i]), memory[i], 1) != nullptr; };
  for (u32 i = 0; i < 3; ++i) cache.Store(KeyOf(memory[i]), memory[i], 1, MakeTexture());
  // Refreshes entry 0, which leaves entry 1 as the oldest when the fourth store comes.
  EXPECT_TRUE(has(0));
  cache.Store(KeyOf(memory[3]), memory[3], 1, MakeTexture());  // too many entries
  EXPECT_FALSE(has(1));
  // Evaluated from left to right, so afterwards 2 is the oldest, then 0, then 3.
  EXPECT_TRUE(has(2) && has(0) && has(3));
  const std::vector<u8> large(200);
  // 200 more bytes fit only after two entries have gone; entry 3 stays and the total is 300 again.
  cache.Store(KeyOf(large), large, 1, MakeTexture());  // too many bytes
  EXPECT_FALSE(has(2) || has(0));
  EXPECT_TRUE(has(3));
  EXPECT_EQ(cache.source_size(), 300u);
  cache.Store(KeyOf(memory[4]), std::vector<u8>(301), 1, MakeTexture());
  EXPECT_TRUE(has(3)) << "what can never fit must not empty the cache";
}

}  // namespace
}  // namespace ochre::gfx
