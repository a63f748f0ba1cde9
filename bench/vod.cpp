// Reading an encrypted disc from front to back, beside what can't be left out: reading the file,
// decrypting it and hashing it once, in the largest pieces that the libraries like.
#include "vod/vod.h"

#include <openssl/evp.h>

#include <cstdlib>
#include <fstream>

#include "bench/side_by_side.h"
#include "platform/random_access_file.h"
#include "sample/tool/disc_image.h"
#include "tests/support/temporary_folder.h"
#include "tests/vod/disc_images.h"

namespace {

// A multiple of both piece sizes, so that the loops below reach the end without a remainder.
constexpr u64 kGameData = u64{96} << 20;

// Builds a disc image in a temporary folder, then times vod_read over the game data against a
// plain read, decryption and hash of the same amount.
void SequentialReads(benchmark::State& state) {
  const TemporaryFolder folder;
  const std::string path = (folder / "disc.iso").string();
  {
    // This block ends before the timing starts, which frees the content and the image, each of 96
    // MiB or more.
    std::vector<u8> content(kGameData);
    // The square is shifted, not the 7: i = 100 gives 10000 >> 7 = 78. In 64 bits it can't
    // overflow, as i stays below 2^27.
    for (u64 i = 0; i < content.size(); ++i) content[i] = static_cast<u8>(i * i >> 7);
    const DiscFile files[] = {{"a", std::move(content)}};
    const disc_images::Bytes disc = disc_images::Pressed(BuildDiscImage(files), true);
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(disc.data()),
               static_cast<std::streamsize>(disc.size()));
  }
  VodDisc* disc = nullptr;
  if (vod_open(path.c_str(), disc_images::kCommonKey.data(), &disc) != VOD_OK)
    return state.SkipWithError(vod_last_error());

  // The argument is in KiB: 32 becomes 32768 bytes.
  const u64 piece = static_cast<u64>(state.range(0)) << 10;
  std::vector<u8> buffer(piece), plain(piece);
  const auto ours = [&] {
    for (u64 at = 0; at + piece <= kGameData; at += piece) {
      // A failed read would make the pass look fast, so it ends the program.
      if (vod_read(disc, at, buffer.data(), piece) != VOD_OK) std::abort();
    }
  };
  std::error_code error;
  const auto file = platform::RandomAccessFile::Open(path, error);
  EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
  EVP_MD_CTX* digest = EVP_MD_CTX_new();
  // The key doubles as the initialisation vector. That is enough here: the plain text is hashed
  // but never compared, and the work is the same for other values.
  EVP_DecryptInit_ex(cipher, EVP_aes_128_cbc(), nullptr, disc_images::kTitleKey.data(),
                     disc_images::kTitleKey.data());
  // With padding on, OpenSSL would hold back the last block of an update. Without it each piece, a
  // multiple of 16 bytes, comes out whole and fits in plain.
  EVP_CIPHER_CTX_set_padding(cipher, 0);
  const auto yardstick = [&] {
    // Each pass starts a new hash and never asks for its result, as only the work of hashing
    // counts.
    EVP_DigestInit_ex(digest, EVP_sha1(), nullptr);
    for (u64 at = 0; at + piece <= kGameData; at += piece) {
      int written = 0;
      file.Read(disc_images::kData + at, buffer, error);
      EVP_DecryptUpdate(cipher, plain.data(), &written, buffer.data(), static_cast<int>(piece));
      EVP_DigestUpdate(digest, plain.data(), piece);
    }
  };
  MeasureSideBySide(state, ours, yardstick, static_cast<int>(kGameData >> 20));  // for each MiB
  EVP_MD_CTX_free(digest);
  EVP_CIPHER_CTX_free(cipher);
  vod_close(disc);
}
BENCHMARK(SequentialReads)
    ->UseManualTime()
    ->ArgName("KiB")
    ->Arg(32)
    ->Arg(1024)
    ->Unit(benchmark::kMillisecond);

}  // namespace
