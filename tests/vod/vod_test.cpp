// One disc in every form that players keep: each gives the same bytes, or says what is wrong with
// it.
#include "vod/vod.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "sample/tool/big_endian_bytes.h"
#include "sample/tool/disc_image.h"
#include "tests/support/temporary_folder.h"
#include "tests/vod/disc_images.h"

namespace {

using disc_images::Bytes;

Bytes PlainDisc() {
  Bytes noise(0x4C0000);  // reaches into the third hash group
  u32 state = 1;
  for (u8& byte : noise) byte = static_cast<u8>((state = state * 1664525 + 1013904223) >> 24);
  constexpr u64 kFirstFile = 0x10000;
  std::ranges::copy(disc_images::Padding(disc_images::kPaddingPlace, disc_images::kPaddingSize),
                    noise.begin() + (disc_images::kPaddingPlace - kFirstFile));
  const DiscFile files[] = {{"noise.bin", noise}, {"small.txt", {'h', 'i'}}};
  return BuildDiscImage(files);
}

class Vod : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    s_plain = PlainDisc();
    s_sealed = disc_images::Pressed(s_plain, true);
  }

  std::string Write(const std::string& name, std::span<const u8> bytes) {
    WriteFile(folder_ / name, std::string(bytes.begin(), bytes.end()));
    return (folder_ / name).string();
  }

  // Opens the image and reads all of it, in pieces that respect no border. Empty when it is right.
  static std::string Compare(const std::string& path,
                             const u8* key = disc_images::kCommonKey.data()) {
    VodDisc* disc = nullptr;
    if (vod_open(path.c_str(), key, &disc) != VOD_OK) return vod_last_error();
    const std::span<const u8> expected = std::span(s_plain).subspan(disc_images::kData);
    std::string problem;
    if (vod_size(disc) < expected.size()) problem = "too small";
    const u64 steps[] = {1, 0x7BFF, 0x100000, 0x7C00, 32, 0x123457};
    u64 at = 0;
    for (int i = 0; at < expected.size() && problem.empty(); ++i) {
      Bytes piece(std::min(steps[i % std::size(steps)], expected.size() - at));
      if (vod_read(disc, at, piece.data(), piece.size()) != VOD_OK)
        problem = vod_last_error();
      else if (std::memcmp(piece.data(), &expected[at], piece.size()) != 0)
        problem = "other bytes at " + std::to_string(at);
      at += piece.size();
    }
    vod_close(disc);
    return problem;
  }

  static Bytes s_plain, s_sealed;
  TemporaryFolder folder_;
};
Bytes Vod::s_plain, Vod::s_sealed;

TEST_F(Vod, EveryFormGivesTheSameBytes) {
  const Bytes hashed = disc_images::Pressed(s_plain, false);
  Bytes unchecked = s_sealed;  // encrypted, and the hashes don't count
  unchecked[0x60] = 1;
  const disc_images::WiaOptions smallChunks{.rvz = true, .chunkSize = 0x20000};
  const disc_images::WiaOptions packed{.rvz = true, .chunkSize = 0x80000, .packed = true};
  const disc_images::WiaOptions largeChunks{.chunkSize = 0x400000};
  // Room between two hash tables, which no hash covers.
  const disc_images::WiaOptions exceptions{.exceptions = {{0x400 * 3 + 0x3E0, {1, 2, 3}}}};
  struct Form {
    const char* name;
    Bytes bytes;
  };
  const Form forms[] = {
      {"plain.iso", s_plain},
      {"hashed.iso", hashed},
      {"sealed.iso", s_sealed},
      {"unchecked.iso", unchecked},
      {"plain.wbfs", disc_images::Wbfs(s_plain)},
      {"sealed.wbfs", disc_images::Wbfs(s_sealed)},
      {"plain.ciso", disc_images::Ciso(s_plain)},
      {"sealed.ciso", disc_images::Ciso(s_sealed)},
      {"plain.wia", disc_images::Wia(s_plain, nullptr, {})},
      {"sealed.wia", disc_images::Wia(s_plain, &s_sealed, {})},
      {"exceptions.wia", disc_images::Wia(s_plain, &s_sealed, exceptions)},
      {"large_chunks.wia", disc_images::Wia(s_plain, &s_sealed, largeChunks)},
      {"small_chunks.rvz", disc_images::Wia(s_plain, &s_sealed, smallChunks)},
      {"packed.rvz", disc_images::Wia(s_plain, &s_sealed, packed)},
  };
  for (const Form& form : forms) EXPECT_EQ(Compare(Write(form.name, form.bytes)), "") << form.name;

  const std::span<const u8> sealed(s_sealed);
  Write("cut.part1.iso", sealed.subspan(0x200000, 0x100001));
  Write("cut.part2.iso", sealed.subspan(0x300001));
  EXPECT_EQ(Compare(Write("cut.part0.iso", sealed.first(0x200000))), "");
  const Bytes wbfs = disc_images::Wbfs(s_sealed);
  Write("cut.wbf1", std::span(wbfs).subspan(0x300000));
  EXPECT_EQ(Compare(Write("cut.wbfs", std::span(wbfs).first(0x300000))), "");
}

TEST_F(Vod, AnEncryptedImageWithDecryptedContentsNeedsNoKey) {
  EXPECT_EQ(Compare(Write("a.wia", disc_images::Wia(s_plain, &s_sealed, {})), nullptr), "");
}

TEST_F(Vod, SaysWhatIsWrong) {
  const auto flipped = [](Bytes bytes, u64 at) {
    bytes[at] ^= 0x10;
    return bytes;
  };
  const auto cut = [](Bytes bytes, u64 size) {
    bytes.resize(size);
    return bytes;
  };
  Bytes compressed = disc_images::Wia(s_plain, &s_sealed, {.rvz = true});
  compressed[0x48 + 7] = 5;
  const Bytes wia = disc_images::Wia(s_plain, &s_sealed, {});
  const Bytes badException =
      disc_images::Wia(s_plain, &s_sealed, {.exceptions = {{0x400 * 3, {1}}}});
  const Bytes hashed = disc_images::Pressed(s_plain, false);
  constexpr std::array<u8, 16> kOtherKey = {1};
  const u8* const key = disc_images::kCommonKey.data();
  struct Case {
    const char* name;
    Bytes bytes;
    const u8* key;
    const char* message;
  };
  const Case cases[] = {
      {"no key", s_sealed, nullptr, "there is no key"},
      {"wrong key", s_sealed, kOtherKey.data(), "common key does not open"},
      {"compressed", compressed, key,
       "Convert it to an ISO image, or save it again without compression"},
      {"gcz", {1, 0xC0, 0x0B, 0xB1, 0, 0}, key, "Convert it to an ISO image"},
      {"another file", Bytes(0x60000, 7), key, "no image of a disc"},
      {"empty", {}, key, "empty"},
      {"data", flipped(s_sealed, disc_images::kData + 0x8000 * 70 + 0x5000), key,
       "a hash does not fit"},
      {"unencrypted data", flipped(hashed, disc_images::kData + 0x8000 * 70 + 0x5000), key,
       "a hash does not fit"},
      {"third hash level", flipped(hashed, disc_images::kData + 0x8000 * 70 + 0x350), key,
       "a hash does not fit"},
      {"hash table", flipped(s_sealed, disc_images::kPartition + 0x8000), key,
       "hash table is wrong"},
      {"wia data", flipped(wia, wia.size() / 2), key, "a hash does not fit"},
      {"wia exception", badException, key, "a hash does not fit"},
      {"cut iso", cut(s_sealed, s_sealed.size() - 0x180000), key, "ends too early"},
      {"cut header", cut(s_sealed, 0x50100), key, "ends too early"},
      {"cut wia", cut(wia, wia.size() - 10), key, "ends too early"},
  };
  for (const Case& c : cases) {
    const std::string problem = Compare(Write("image", c.bytes), c.key);
    EXPECT_NE(problem.find(c.message), std::string::npos) << c.name << ": " << problem;
  }
  EXPECT_NE(Compare((folder_ / "none.iso").string()).find("can't be opened"), std::string::npos);
}

TEST_F(Vod, DamageIsFoundOnlyWhereItIs) {
  constexpr u64 kCluster = 0x7C00;
  Bytes iso = s_sealed;
  iso[disc_images::kData + 3 * 0x8000 + 0x7000] ^= 1;
  const Bytes forms[] = {iso,
                         disc_images::Wia(s_plain, &s_sealed, {.exceptions = {{0x400 * 3, {1}}}})};
  for (const Bytes& form : forms) {
    VodDisc* disc = nullptr;
    ASSERT_EQ(vod_open(Write("a", form).c_str(), disc_images::kCommonKey.data(), &disc), VOD_OK);
    Bytes out(2 * kCluster);
    EXPECT_EQ(vod_read(disc, 1 * kCluster, out.data(), 2 * kCluster), VOD_OK);
    EXPECT_EQ(vod_read(disc, 3 * kCluster, out.data(), 1), VOD_DAMAGED);
    EXPECT_EQ(vod_read(disc, 4 * kCluster, out.data(), 2 * kCluster), VOD_OK);
    vod_close(disc);
  }
}

TEST_F(Vod, ReadsBehindTheEndFail) {
  VodDisc* disc = nullptr;
  ASSERT_EQ(vod_open(Write("a.iso", s_sealed).c_str(), disc_images::kCommonKey.data(), &disc),
            VOD_OK);
  const u64 size = vod_size(disc);
  Bytes out(64);
  EXPECT_EQ(vod_read(disc, size - 64, out.data(), 64), VOD_OK);
  EXPECT_EQ(vod_read(disc, size - 63, out.data(), 64), VOD_DAMAGED);
  EXPECT_EQ(vod_read(disc, ~u64{0} - 3, out.data(), 64), VOD_DAMAGED);
  u8 id[8];
  vod_disc_id(disc, id);
  EXPECT_EQ(std::memcmp(id, "QX7N24\0\0", 8), 0);
  vod_close(disc);
}

}  // namespace
