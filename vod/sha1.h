// SHA-1 of many small blocks: an object keeps the library's state between them. One thread at a
// time.
#pragma once

#include <array>
#include <memory>
#include <span>

#include "platform/types.h"

namespace vod {

using Sha1Digest = std::array<u8, 20>;

class Sha1 {
 public:
  Sha1();
  Sha1Digest Of(std::span<const u8> bytes);

 private:
  std::unique_ptr<void, void (*)(void*)> context_;
};

}  // namespace vod
