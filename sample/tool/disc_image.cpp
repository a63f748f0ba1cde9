#include "tool/disc_image.h"

#include "tool/big_endian_bytes.h"

namespace {

constexpr u32 kDiscMagic = 0x5D1C9EA3;
constexpr size_t kPartitionTable = 0x40000;
constexpr size_t kPartition = 0x50000;
constexpr size_t kPartitionData = 0x20000;  // from the partition's start
constexpr size_t kFileTable = 0x8000;       // from the partition data's start, like all below
constexpr size_t kFiles = 0x10000;

// The same header stands at the start of the disc and of the partition's data.
void PutDiscHeader(BigEndianBytes& bytes, size_t at) {
  bytes.PutAt(at, "QX7N24");
  bytes.PutAt<u32>(at + 0x18, kDiscMagic);
  bytes.PutAt(at + 0x20, "Lantern Garden");
  bytes.PutAt<u8>(at + 0x60, 1);  // no hashes
  bytes.PutAt<u8>(at + 0x61, 1);  // no encryption
}

}  // namespace

std::vector<u8> BuildDiscImage(std::span<const DiscFile> files) {
  BigEndianBytes disc;
  PutDiscHeader(disc, 0);
  disc.PutAt<u32>(kPartitionTable, 1);
  disc.PutAt<u32>(kPartitionTable + 4, (kPartitionTable + 0x20) >> 2);
  disc.PutAt<u32>(kPartitionTable + 0x20, kPartition >> 2);
  disc.PutAt<u32>(kPartitionTable + 0x24, 0);  // a game partition

  const size_t data = kPartition + kPartitionData;
  PutDiscHeader(disc, data);

  // Root first, then a row a file; the names follow the rows.
  BigEndianBytes table;
  const u32 rows = static_cast<u32>(files.size()) + 1;
  table.Put<u32>(0x01000000);
  table.Put<u32>(0);
  table.Put<u32>(rows);
  size_t place = kFiles;
  u32 nameOffset = 0;
  for (const DiscFile& file : files) {
    table.Put<u32>(nameOffset);
    table.Put<u32>(static_cast<u32>(place >> 2));
    table.Put<u32>(static_cast<u32>(file.bytes.size()));
    nameOffset += static_cast<u32>(file.name.size()) + 1;
    disc.PutAt(data + place, file.bytes);
    disc.AlignTo(0x20);
    place = disc.Size() - data;
  }
  for (const DiscFile& file : files) {
    table.PutAt(table.Size(), file.name);
    table.Put<u8>(0);
  }
  table.AlignTo(4);

  disc.PutAt<u32>(data + 0x424, kFileTable >> 2);
  disc.PutAt<u32>(data + 0x428, static_cast<u32>(table.Size() >> 2));
  disc.PutAt<u32>(data + 0x42C, static_cast<u32>(table.Size() >> 2));
  disc.PutAt(data + kFileTable, table.Bytes());

  // The partition's own header: where its data lies and how much there is.
  disc.AlignTo(0x8000);
  disc.PutAt<u32>(kPartition + 0x2B8, kPartitionData >> 2);
  disc.PutAt<u32>(kPartition + 0x2BC, static_cast<u32>((disc.Size() - data) >> 2));
  return disc.Bytes();
}
