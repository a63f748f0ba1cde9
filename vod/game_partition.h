// The partition of a disc that holds the game, as the plain bytes that the game reads.
#pragma once

#include <memory>
#include <optional>

#include "vod/aes_cbc.h"
#include "vod/byte_source.h"

namespace vod {

class WiaImage;

struct DiscImage {
  std::unique_ptr<ByteSource> bytes;
  const WiaImage* wia = nullptr;  // the same object, when it keeps partitions decrypted
};

// Decrypts and checks hashes where the disc's header says that there are any. Every read checks
// what it returns. Throws DiscError; the key is missed only when the disc needs one.
std::unique_ptr<ByteSource> OpenGamePartition(DiscImage image,
                                              const std::optional<AesKey>& commonKey);

}  // namespace vod
