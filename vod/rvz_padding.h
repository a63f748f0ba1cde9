// The pseudo-random bytes between a disc's files. RVZ images keep only their seed.
#pragma once

#include <array>
#include <span>

#include "platform/types.h"

namespace vod {

class PaddingGenerator {
 public:
  static constexpr u64 kSeedSize = 68;

  explicit PaddingGenerator(std::span<const u8, kSeedSize> seed);

  void Skip(u64 bytes);
  void Fill(std::span<u8> out);

 private:
  static constexpr u32 kWords = 521;

  void Advance();  // to the next `kWords` words

  std::array<u32, kWords> words_;
  u64 position_ = 0;  // of the next byte, in `words_`
};

}  // namespace vod
