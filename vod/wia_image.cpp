#include "vod/wia_image.h"

#include <algorithm>
#include <array>
#include <utility>

#include "platform/big_endian.h"
#include "vod/cluster.h"
#include "vod/disc_error.h"
#include "vod/rvz_padding.h"

namespace vod {
namespace {

constexpr u64 kFileHeaderSize = 0x48;
constexpr u64 kImageRecordSize = 0xDC;
constexpr u64 kDiscHeaderSize = 0x80;  // kept in the image's record
constexpr u64 kPartitionRecordSize = 0x30;
constexpr u64 kAreaRecordSize = 0x18;
constexpr u64 kGroupSize = u64{kGroupClusters} * kClusterSize;
constexpr u64 kMaxChunkSize = 32 << 20;
constexpr u32 kMaxAreas = 1024;  // a disc has a handful; a damaged count must not cost minutes
constexpr u32 kSupportedVersion = 0x01000000;

[[noreturn]] void FailDamaged() {
  throw DiscError(Failure::Damaged, "The WIA or RVZ image is damaged or incomplete");
}

void Check(bool sound) {
  if (!sound) FailDamaged();
}

u32 Word(const std::vector<u8>& bytes, u64 at) { return LoadBigEndian<u32>(&bytes[at]); }
u64 Long(const std::vector<u8>& bytes, u64 at) { return LoadBigEndian<u64>(&bytes[at]); }

// Chunks divide hash groups, or hash groups divide chunks.
bool IsChunkSize(u64 size) {
  if (size == 0 || size > kMaxChunkSize || size % kClusterSize != 0) return false;
  return size % kGroupSize == 0 || kGroupSize % size == 0;
}

}  // namespace

WiaImage::WiaImage(std::unique_ptr<ByteSource> file) : file_(std::move(file)) {
  const std::vector<u8> head = ReadBytes(*file_, 0, kFileHeaderSize);
  rvz_ = head[0] == 'R';
  if (Word(head, 8) > kSupportedVersion) {
    throw DiscError(Failure::Unsupported,
                    "The image was made by a newer tool. Convert it to an ISO image");
  }
  Check(Word(head, 12) >= kImageRecordSize);
  discSize_ = Long(head, 0x24);

  const std::vector<u8> record = ReadBytes(*file_, kFileHeaderSize, kImageRecordSize);
  if (Word(record, 4) != 0) {
    throw DiscError(
        Failure::Unsupported,
        std::string("This ") + (rvz_ ? "RVZ" : "WIA") +
            " image is compressed, which the game can't read. Convert it to an ISO image, or "
            "save it again without compression, and choose the new file");
  }
  chunkSize_ = Word(record, 12);
  Check(IsChunkSize(chunkSize_));
  discHeader_.assign(&record[16], &record[16] + kDiscHeaderSize);

  const u32 partitionCount = Word(record, 0x90), partitionRecord = Word(record, 0x94);
  const u32 areaCount = Word(record, 0xB4), chunkCount = Word(record, 0xC4);
  Check(partitionCount <= kMaxAreas && areaCount <= kMaxAreas);
  Check(partitionCount == 0 ||
        (partitionRecord >= kPartitionRecordSize && partitionRecord <= 0x1000));

  const std::vector<u8> partitions =
      ReadBytes(*file_, Long(record, 0x98), u64{partitionCount} * partitionRecord);
  for (u64 at = 0; at < partitions.size(); at += partitionRecord) {
    const u64 first = Word(partitions, at + 16);
    Partition partition{first * kClusterSize, 0, {}};
    // System files, then others.
    for (u64 part = at + 16; part < at + kPartitionRecordSize; part += 16) {
      const u64 start = Word(partitions, part), size = Word(partitions, part + 4);
      if (size == 0) continue;
      Check(start >= first && (start - first) % kGroupClusters == 0 &&
            start - first >= partition.clusters);
      partition.areas.push_back(
          {start - first, size, Word(partitions, part + 8), Word(partitions, part + 12)});
      partition.clusters = start - first + size;
    }
    partitions_.push_back(std::move(partition));
  }

  const std::vector<u8> areas = ReadBytes(*file_, Long(record, 0xB8), areaCount * kAreaRecordSize);
  for (u64 at = 0; at < areas.size(); at += kAreaRecordSize) {
    // An area that starts amid a cluster is stored from the cluster's start on.
    const u64 start = Long(areas, at), lead = start % kClusterSize, size = Long(areas, at + 8);
    Check(Fits(start, size, discSize_));
    plainAreas_.push_back({start - lead, size + lead, Word(areas, at + 16), Word(areas, at + 20)});
  }
  chunkTable_ = ReadBytes(*file_, Long(record, 0xC8), u64{chunkCount} * (rvz_ ? 12 : 8));
}

WiaImage::Chunk WiaImage::ChunkOf(const Area& area, u64 index) const {
  const u64 recordSize = rvz_ ? 12 : 8;
  const u64 at = (area.firstChunk + index) * recordSize;
  Check(index < area.chunkCount && Fits(at, recordSize, chunkTable_.size()));
  const u64 size = Word(chunkTable_, at + 4);
  return {u64{Word(chunkTable_, at)} * 4,
          rvz_ ? size & 0x7FFFFFFF : size,  // the top bit: compressed, if the image were
          rvz_ && Word(chunkTable_, at + 8) != 0};
}

void WiaImage::Read(u64 offset, std::span<u8> out) const {
  while (!out.empty()) {
    if (offset < discHeader_.size()) {
      const u64 count = std::min<u64>(out.size(), discHeader_.size() - offset);
      std::copy_n(&discHeader_[offset], count, out.begin());
      out = out.subspan(count);
      offset += count;
      continue;
    }
    const auto area = std::ranges::find_if(plainAreas_, [offset](const Area& a) {
      return offset >= a.start && offset - a.start < a.size;
    });
    Check(area != plainAreas_.end());
    const u64 inArea = offset - area->start, inChunk = inArea % chunkSize_;
    const auto piece =
        out.first(std::min({u64{out.size()}, chunkSize_ - inChunk, area->size - inArea}));
    const Chunk chunk = ChunkOf(*area, inArea / chunkSize_);
    if (chunk.size == 0) {
      std::ranges::fill(piece, u8{0});
    } else if (chunk.packed) {
      ReadPacked(chunk.place, chunk.size, inArea - inChunk, inChunk, piece);
    } else {
      Check(Fits(inChunk, piece.size(), chunk.size));
      file_->Read(chunk.place + inChunk, piece);
    }
    out = out.subspan(piece.size());
    offset += piece.size();
  }
}

// Runs of stored bytes and of padding, each with its length in front. `position` is where they
// begin in their area: padding was generated anew from each cluster's start.
void WiaImage::ReadPacked(u64 place, u64 size, u64 position, u64 skip, std::span<u8> out) const {
  Check(size <= 2 * kMaxChunkSize);
  const std::vector<u8> packed = ReadBytes(*file_, place, size);
  u64 at = 0;
  while (!out.empty()) {
    Check(Fits(at, 4, packed.size()));
    const u32 head = Word(packed, at);
    at += 4;
    const bool padding = head >> 31;
    const u64 length = head & 0x7FFFFFFF, stored = padding ? PaddingGenerator::kSeedSize : length;
    Check(length != 0 && Fits(at, stored, packed.size()));
    if (skip < length) {
      const auto piece = out.first(std::min<u64>(out.size(), length - skip));
      if (padding) {
        PaddingGenerator generator(std::span<const u8, PaddingGenerator::kSeedSize>(
            &packed[at], PaddingGenerator::kSeedSize));
        generator.Skip(position % kClusterSize + skip);
        generator.Fill(piece);
      } else {
        std::copy_n(&packed[at + skip], piece.size(), piece.begin());
      }
      out = out.subspan(piece.size());
      skip = 0;
    } else {
      skip -= length;
    }
    position += length;
    at += stored;
  }
}

u64 WiaImage::DecryptedClusters(u64 discOffset) const {
  for (const Partition& partition : partitions_) {
    if (partition.discOffset == discOffset) return partition.clusters;
  }
  return 0;
}

void WiaImage::ReadHashGroup(u64 discOffset, u64 group, std::span<u8> data,
                             std::vector<HashException>& exceptions) const {
  std::ranges::fill(data, u8{0});
  exceptions.clear();
  const u64 first = group * kGroupClusters, end = first + kGroupClusters;
  for (const Partition& partition : partitions_) {
    if (partition.discOffset != discOffset) continue;
    for (const Area& area : partition.areas) {
      const u64 from = std::max(first, area.start), to = std::min(end, area.start + area.size);
      if (from >= to) continue;
      ReadClusters(area, from - area.start, from - first,
                   data.subspan((from - first) * kClusterData, (to - from) * kClusterData),
                   exceptions);
    }
    return;
  }
}

void WiaImage::ReadClusters(const Area& area, u64 firstInArea, u64 firstInGroup, std::span<u8> data,
                            std::vector<HashException>& exceptions) const {
  const u64 chunkClusters = chunkSize_ / kClusterSize;
  while (!data.empty()) {
    const u64 index = firstInArea / chunkClusters, inChunk = firstInArea % chunkClusters;
    const u64 clusters = std::min<u64>(data.size() / kClusterData, chunkClusters - inChunk);
    const auto piece = data.first(clusters * kClusterData);
    const Chunk chunk = ChunkOf(area, index);
    if (chunk.size != 0) {  // else zeros, as `data` is already
      const u64 lists = ReadExceptions(chunk, inChunk / kGroupClusters, firstInGroup, exceptions);
      const u64 stored = chunk.size - lists, skip = inChunk * kClusterData;
      if (chunk.packed) {
        ReadPacked(chunk.place + lists, stored, index * chunkClusters * kClusterData, skip, piece);
      } else {
        Check(Fits(skip, piece.size(), stored));
        file_->Read(chunk.place + lists + skip, piece);
      }
    }
    data = data.subspan(piece.size());
    firstInArea += clusters;
    firstInGroup += clusters;
  }
}

// A chunk begins with a list of exceptions for each hash group in it. Adds those of one list and
// returns the length of all.
u64 WiaImage::ReadExceptions(const Chunk& chunk, u64 wantedList, u64 firstInGroup,
                             std::vector<HashException>& exceptions) const {
  constexpr u64 kExceptionSize = 2 + sizeof(Sha1Digest);
  const u64 lists = std::max<u64>(1, chunkSize_ / kGroupSize);
  u64 at = 0;
  for (u64 list = 0; list < lists; ++list) {
    Check(Fits(at, 2, chunk.size));
    std::array<u8, 2> count;
    file_->Read(chunk.place + at, count);
    const u64 size = LoadBigEndian<u16>(count.data()) * kExceptionSize;
    at += 2;
    Check(Fits(at, size, chunk.size));
    if (list == wantedList && size != 0) {
      const std::vector<u8> entries = ReadBytes(*file_, chunk.place + at, size);
      for (u64 entry = 0; entry < size; entry += kExceptionSize) {
        const u32 place = LoadBigEndian<u16>(&entries[entry]);
        HashException exception{
            static_cast<u32>(firstInGroup) + place / kHashAreaSize, place % kHashAreaSize, {}};
        Check(exception.cluster < kGroupClusters &&
              Fits(exception.offset, exception.hash.size(), kHashAreaSize));
        std::copy_n(&entries[entry + 2], exception.hash.size(), exception.hash.begin());
        exceptions.push_back(exception);
      }
    }
    at += size;
  }
  const u64 aligned = (at + 3) / 4 * 4;
  Check(aligned <= chunk.size);
  return aligned;
}

}  // namespace vod
