// Turns a plain disc into each form in which players keep discs.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

#include "platform/types.h"

namespace disc_images {

using Bytes = std::vector<u8>;

inline constexpr std::array<u8, 16> kCommonKey = {1, 2,  3,  4,  5,  6,  7,  8,
                                                  9, 10, 11, 12, 13, 14, 15, 16};
inline constexpr std::array<u8, 16> kTitleKey = {0xA0, 1, 2,  3,  4,  5,  6,  7,
                                                 8,    9, 10, 11, 12, 13, 14, 0xAF};

inline constexpr u64 kPartition = 0x50000, kData = kPartition + 0x20000;

// The partition's data in clusters with hashes, as pressed discs have it. `tamper` may change the
// hash areas (0x400 bytes a cluster) before they are encrypted.
Bytes Pressed(const Bytes& plainDisc, bool encrypted,
              const std::function<void(Bytes&)>& tamper = {});

Bytes Wbfs(const Bytes& disc);
Bytes Ciso(const Bytes& disc);

struct WiaOptions {
  bool rvz = false;
  u32 chunkSize = 0x200000;
  bool packed = false;  // RVZ: runs of Padding() are stored as their seed
  // Stored with the first hash group: an offset into the group's hash areas and 20 bytes.
  std::vector<std::pair<u16, std::array<u8, 20>>> exceptions;
};
// From a plain disc; `pressed` is the same disc as pressed, or null to keep all of it as it is.
Bytes Wia(const Bytes& plainDisc, const Bytes* pressed, const WiaOptions& options);

// The padding that a disc holds at this place of its partition's data; every run has one seed.
Bytes Padding(u64 place, u64 size);
inline constexpr u64 kPaddingPlace = 0x230000, kPaddingSize = 0x1234;

}  // namespace disc_images
