// How a hashed partition is laid out: clusters of a hash area and data, 64 of them to a hash group.
//
// A cluster's area holds a hash of each of its 31 data blocks (H0), the hashes of the H0 tables of
// its eight neighbours (H1) and those of the group's eight H1 tables (H2). The partition's header
// holds a hash of each group's H2 table (H3).
#pragma once

#include <array>
#include <span>

#include "platform/types.h"
#include "vod/sha1.h"

namespace vod {

inline constexpr u32 kClusterSize = 0x8000;
inline constexpr u32 kHashAreaSize = 0x400;
inline constexpr u32 kClusterData = kClusterSize - kHashAreaSize;
inline constexpr u32 kGroupClusters = 64;
inline constexpr u64 kGroupData = u64{kGroupClusters} * kClusterData;

// Whether data and hash area agree, up to the group's hash. `index`: the place in the group.
bool ClusterIsIntact(Sha1& sha1, std::span<const u8, kHashAreaSize> hashes,
                     std::span<const u8, kClusterData> data, u32 index,
                     const Sha1Digest& groupHash);

// Makes the hash areas of a whole group, one after the other, from its data.
void BuildHashAreas(Sha1& sha1, std::span<const u8, kGroupData> data,
                    std::span<u8, kGroupClusters * kHashAreaSize> areas);

// What the partition's header must hold for the group of this hash area.
Sha1Digest GroupHash(Sha1& sha1, std::span<const u8, kHashAreaSize> hashes);

}  // namespace vod
