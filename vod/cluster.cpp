#include "vod/cluster.h"

#include <algorithm>
#include <cstring>

namespace vod {
namespace {

constexpr u32 kBlocks = 31;
constexpr u32 kBlockSize = 0x400;
constexpr u32 kH0Size = kBlocks * 20;
constexpr u32 kH1 = 0x280, kH2 = 0x340;  // places in the hash area
constexpr u32 kNeighbours = 8;
constexpr u32 kH1Size = kNeighbours * 20, kH2Size = kH1Size;

bool Holds(const u8* table, u32 index, const Sha1Digest& digest) {
  return std::memcmp(table + index * digest.size(), digest.data(), digest.size()) == 0;
}

void Put(u8* table, u32 index, const Sha1Digest& digest) {
  std::memcpy(table + index * digest.size(), digest.data(), digest.size());
}

}  // namespace

bool ClusterIsIntact(Sha1& sha1, std::span<const u8, kHashAreaSize> hashes,
                     std::span<const u8, kClusterData> data, u32 index,
                     const Sha1Digest& groupHash) {
  for (u32 block = 0; block < kBlocks; ++block) {
    if (!Holds(hashes.data(), block, sha1.Of(data.subspan(block * kBlockSize, kBlockSize))))
      return false;
  }
  return Holds(&hashes[kH1], index % kNeighbours, sha1.Of(hashes.first(kH0Size))) &&
         Holds(&hashes[kH2], index / kNeighbours, sha1.Of(hashes.subspan(kH1, kH1Size))) &&
         GroupHash(sha1, hashes) == groupHash;
}

void BuildHashAreas(Sha1& sha1, std::span<const u8, kGroupData> data,
                    std::span<u8, kGroupClusters * kHashAreaSize> areas) {
  std::ranges::fill(areas, u8{0});
  std::array<u8, kH2Size> h2{};
  for (u32 first = 0; first < kGroupClusters; first += kNeighbours) {
    std::array<u8, kH1Size> h1{};
    for (u32 i = 0; i < kNeighbours; ++i) {
      u8* const area = &areas[(first + i) * kHashAreaSize];
      for (u32 block = 0; block < kBlocks; ++block) {
        const u64 place = u64{first + i} * kClusterData + block * kBlockSize;
        Put(area, block, sha1.Of(data.subspan(place, kBlockSize)));
      }
      Put(h1.data(), i, sha1.Of({area, kH0Size}));
    }
    for (u32 i = 0; i < kNeighbours; ++i) {
      std::ranges::copy(h1, &areas[(first + i) * kHashAreaSize + kH1]);
    }
    Put(h2.data(), first / kNeighbours, sha1.Of(h1));
  }
  for (u32 i = 0; i < kGroupClusters; ++i) std::ranges::copy(h2, &areas[i * kHashAreaSize + kH2]);
}

Sha1Digest GroupHash(Sha1& sha1, std::span<const u8, kHashAreaSize> hashes) {
  return sha1.Of(hashes.subspan(kH2, kH2Size));
}

}  // namespace vod
