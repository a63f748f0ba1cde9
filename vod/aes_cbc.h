// AES-128 in CBC mode, decryption only. One thread at a time.
#pragma once

#include <array>
#include <memory>
#include <span>

#include "platform/types.h"

namespace vod {

using AesKey = std::array<u8, 16>;

class AesCbcDecryptor {
 public:
  explicit AesCbcDecryptor(const AesKey& key);
  // Whole blocks of 16 bytes. `out` may be `in`.
  void Decrypt(std::span<const u8, 16> initialVector, std::span<const u8> in, u8* out);

 private:
  std::unique_ptr<void, void (*)(void*)> context_;
};

}  // namespace vod
