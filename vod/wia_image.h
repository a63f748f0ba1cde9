// WIA and RVZ images without compression. They keep encrypted partitions decrypted and leave out
// the hashes, which can be made again; everything else lies in them as on the disc.
#pragma once

#include <memory>
#include <vector>

#include "vod/byte_source.h"
#include "vod/sha1.h"

namespace vod {

// A hash that the disc holds although the data gives another one.
struct HashException {
  u32 cluster;  // in its hash group
  u32 offset;   // in the cluster's hash area
  Sha1Digest hash;
};

class WiaImage : public ByteSource {
 public:
  // Throws DiscError, for compressed images with what the player can do about it.
  explicit WiaImage(std::unique_ptr<ByteSource> file);

  u64 Size() const override { return discSize_; }
  // Not inside the data of a decrypted partition.
  void Read(u64 offset, std::span<u8> out) const override;

  // How many clusters the decrypted partition has whose data begins at this place of the disc; 0:
  // there is none.
  u64 DecryptedClusters(u64 discOffset) const;
  // One hash group of it. What lies behind its end reads as zeros.
  void ReadHashGroup(u64 discOffset, u64 group, std::span<u8> data,
                     std::vector<HashException>& exceptions) const;

 private:
  // A stretch of the disc, cut into chunks that are stored one by one.
  struct Area {
    u64 start;  // in the disc for plain areas; in clusters from the partition's start for others
    u64 size;   // likewise
    u64 firstChunk;
    u64 chunkCount;
  };
  struct Partition {
    u64 discOffset;
    u64 clusters;
    std::vector<Area> areas;
  };
  struct Chunk {
    u64 place;
    u64 size;  // 0: all zeros
    bool packed;
  };

  Chunk ChunkOf(const Area& area, u64 index) const;
  void ReadPacked(u64 place, u64 size, u64 position, u64 skip, std::span<u8> out) const;
  void ReadClusters(const Area& area, u64 firstInArea, u64 firstInGroup, std::span<u8> data,
                    std::vector<HashException>& exceptions) const;
  u64 ReadExceptions(const Chunk& chunk, u64 wantedList, u64 firstInGroup,
                     std::vector<HashException>& exceptions) const;

  const std::unique_ptr<ByteSource> file_;
  bool rvz_ = false;
  u64 discSize_ = 0;
  u64 chunkSize_ = 0;
  std::vector<u8> discHeader_;
  std::vector<Area> plainAreas_;
  std::vector<Partition> partitions_;
  std::vector<u8> chunkTable_;
};

}  // namespace vod
