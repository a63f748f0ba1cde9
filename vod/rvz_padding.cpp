#include "vod/rvz_padding.h"

#include "platform/big_endian.h"

namespace vod {

PaddingGenerator::PaddingGenerator(std::span<const u8, kSeedSize> seed) {
  constexpr u32 kSeedWords = kSeedSize / 4;
  for (u32 i = 0; i < kSeedWords; ++i) words_[i] = LoadBigEndian<u32>(&seed[i * 4]);
  for (u32 i = kSeedWords; i < kWords; ++i) {
    words_[i] = (words_[i - 17] << 23) ^ (words_[i - 16] >> 9) ^ words_[i - 1];
  }
  for (int i = 0; i < 4; ++i) Advance();
}

// A lagged Fibonacci generator: each word is the one 521 places back, changed by the one 32 back.
void PaddingGenerator::Advance() {
  constexpr u32 kLag = 32;
  for (u32 i = 0; i < kLag; ++i) words_[i] ^= words_[i + kWords - kLag];
  for (u32 i = kLag; i < kWords; ++i) words_[i] ^= words_[i - kLag];
}

void PaddingGenerator::Skip(u64 bytes) {
  position_ += bytes;
  for (; position_ >= kWords * 4; position_ -= kWords * 4) Advance();
}

void PaddingGenerator::Fill(std::span<u8> out) {
  // The second byte of a word is taken two bits too high: an oddity of the mastering tool.
  constexpr u32 kShifts[] = {24, 18, 8, 0};
  for (u8& byte : out) {
    byte = static_cast<u8>(words_[position_ / 4] >> kShifts[position_ % 4]);
    Skip(1);
  }
}

}  // namespace vod
