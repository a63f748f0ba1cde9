/*
 * Builds disc images in memory for the tests of the readers. Pressed cuts the partition's data
 * into clusters with hashes and can encrypt them; Wbfs and Ciso take a whole disc and leave out
 * blocks of zeros; Wia stores chunks with a table of where they lie. Pressed and Wia both get the
 * data from Payload, so their clusters agree. Padding and Wia share Seed, so a seed stored in a
 * file yields the same bytes that Padding returns.
 */
#include "tests/vod/disc_images.h"

#include <openssl/evp.h>
#include <openssl/sha.h>

#include <algorithm>
#include <cstring>

#include "sample/tool/big_endian_bytes.h"

namespace disc_images {
namespace {

// A cluster is 0x400 bytes of hashes and 0x7C00 of data. A group of 64 clusters thus holds
// 0x1F0000 bytes of data.
constexpr u64 kCluster = 0x8000, kHashes = 0x400, kPayload = kCluster - kHashes, kGroup = 64;

void Hash(const u8* data, u64 size, u8* out) { SHA1(data, size, out); }

// With padding off, the output is as long as the input, and the size must be a multiple of 16.
// `out` must have room for all of it.
void Encrypt(const std::array<u8, 16>& key, const u8* vector, const u8* in, u64 size, u8* out) {
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  int written = 0;
  EVP_EncryptInit_ex(context, EVP_aes_128_cbc(), nullptr, key.data(), vector);
  EVP_CIPHER_CTX_set_padding(context, 0);
  EVP_EncryptUpdate(context, out, &written, in, static_cast<int>(size));
  EVP_CIPHER_CTX_free(context);
}

// Rounds the data up to whole groups with zeros, as the hash tables need all 64 clusters: a single
// byte becomes 0x1F0000, while an exact multiple stays. The disc must reach at least to kData.
Bytes Payload(const Bytes& plainDisc) {
  Bytes data(plainDisc.begin() + kData, plainDisc.end());
  const u64 group = kGroup * kPayload;
  data.resize((data.size() + group - 1) / group * group);
  return data;
}

// Each cluster's area holds three tables: hashes of its own data at 0, of eight clusters' first
// tables at 0x280, and of eight second tables at 0x340. Every level reads other clusters' areas,
// so one must be finished for all clusters before the next begins.
Bytes HashAreas(const Bytes& data, Bytes& groupHashes) {
  const u64 clusters = data.size() / kPayload;
  Bytes areas(clusters * kHashes);
  for (u64 c = 0; c < clusters; ++c) {
    for (u64 b = 0; b < 31; ++b)
      Hash(&data[c * kPayload + b * 0x400], 0x400, &areas[c * kHashes + b * 20]);
  }
  for (u64 c = 0; c < clusters; ++c) {
    // The 620 bytes are the 31 hashes of the first table. Cluster 13 gets the hashes of clusters 8
    // to 15, the same as its seven neighbours.
    for (u64 i = 0; i < 8; ++i)
      Hash(&areas[(c / 8 * 8 + i) * kHashes], 620, &areas[c * kHashes + 0x280 + i * 20]);
  }
  for (u64 c = 0; c < clusters; ++c) {
    for (u64 i = 0; i < 8; ++i) {
      // Eight neighbours have equal second tables, so the first of each eight is enough: cluster
      // 70 takes those of 64, 72 and so on to 120.
      Hash(&areas[(c / 64 * 64 + i * 8) * kHashes + 0x280], 160,
           &areas[c * kHashes + 0x340 + i * 20]);
    }
  }
  // Room for 4915 hashes of 20 bytes; those of groups that don't exist stay zero.
  groupHashes.assign(0x18000, 0);
  for (u64 g = 0; g < clusters / kGroup; ++g)
    Hash(&areas[g * kGroup * kHashes + 0x340], 160, &groupHashes[g * 20]);
  return areas;
}

u32 RandomWord(u64 place) {  // of the padding's seed
  // The upper half of the 64-bit product. Adding one keeps place 0 from giving zero: it gives
  // 0x9E3779B9.
  return static_cast<u32>((place + 1) * 0x9E3779B97F4A7C15ull >> 32);
}

Bytes Seed(u64 place) {
  BigEndianBytes seed;
  // 17 words, each from its own number, so seeds of different places share none of those numbers.
  for (u64 i = 0; i < 17; ++i) seed.Put<u32>(RandomWord(place * 17 + i));
  return seed.Bytes();
}

}  // namespace

Bytes Pressed(const Bytes& plainDisc, bool encrypted, const std::function<void(Bytes&)>& tamper) {
  const Bytes data = Payload(plainDisc);
  Bytes groupHashes;
  Bytes areas = HashAreas(data, groupHashes);
  // The group hashes are already taken, so a change made here no longer matches them.
  if (tamper) tamper(areas);

  BigEndianBytes disc;
  // The fields below are written over this copy of the plain disc's start, so it has to come
  // first.
  disc.PutAt(0, std::span(plainDisc).first(kData));
  disc.PutAt<u8>(0x60, 0);
  disc.PutAt<u8>(0x61, encrypted ? 0 : 1);
  // The last eight bytes are zero. Only the first eight are stored on the disc, at 0x1DC, and a
  // reader fills up the rest.
  const std::array<u8, 16> titleVector = {0, 1, 0, 0, 'Q', 'X', '7', 'N'};
  std::array<u8, 16> sealedKey;
  Encrypt(kCommonKey, titleVector.data(), kTitleKey.data(), 16, sealedKey.data());
  disc.PutAt(kPartition + 0x1BF, sealedKey);
  disc.PutAt(kPartition + 0x1DC, std::span(titleVector).first(8));
  disc.PutAt<u32>(kPartition + 0x2A4, 0x208);
  // Offsets and sizes are stored divided by four: 0x2C0 becomes 0xB0. For one group of clusters,
  // the size below is 0x200000 >> 2 = 0x80000.
  disc.PutAt<u32>(kPartition + 0x2A8, 0x2C0 >> 2);
  disc.PutAt<u32>(kPartition + 0x2B4, 0x8000 >> 2);
  disc.PutAt<u32>(kPartition + 0x2BC, static_cast<u32>(areas.size() / kHashes * kCluster >> 2));
  disc.PutAt(kPartition + 0x8000, groupHashes);
  std::array<u8, 20> top;
  // Covers the whole table, unused zeros included.
  Hash(groupHashes.data(), groupHashes.size(), top.data());
  disc.PutAt(kPartition + 0x2C0 + 0x1F4, top);

  for (u64 c = 0; c < areas.size() / kHashes; ++c) {
    std::array<u8, kCluster> cluster;
    std::copy_n(&areas[c * kHashes], kHashes, cluster.begin());
    std::copy_n(&data[c * kPayload], kPayload, cluster.begin() + kHashes);
    if (encrypted) {
      std::array<u8, kCluster> sealed;
      const std::array<u8, 16> zeros{};
      Encrypt(kTitleKey, zeros.data(), cluster.data(), kHashes, sealed.data());
      // The data's vector is taken from the encrypted hash area, so that must be encrypted first.
      Encrypt(kTitleKey, &sealed[0x3D0], &cluster[kHashes], kPayload, &sealed[kHashes]);
      cluster = sealed;
    }
    disc.PutAt(kData + c * kCluster, cluster);
  }
  return disc.Bytes();
}

Bytes Wbfs(const Bytes& disc) {
  constexpr u64 kBlock = 0x200000, kSector = 512;
  BigEndianBytes file;
  file.PutAt(0, "WBFS");
  // The sizes are stored as powers of two: 1 << 9 is kSector and 1 << 21 is kBlock.
  file.PutAt<u8>(8, 9);
  file.PutAt<u8>(9, 21);
  file.PutAt<u8>(12 + 1, 1);  // the second place: the first is free
  const u64 blocks = u64{143432} * 2 * kCluster / kBlock;
  // There are 4482 blocks, two bytes for each: 0x100 + 8964 = 9220 bytes, rounded up to 19
  // sectors, 9728 bytes.
  const u64 record = (0x100 + blocks * 2 + kSector - 1) / kSector * kSector;
  // Block 0 of the file holds the headers, so a 0 in the table can stand for a block that isn't
  // stored.
  u64 next = 1;
  for (u64 i = 0; i * kBlock < disc.size(); ++i) {
    const auto block =
        std::span(disc).subspan(i * kBlock, std::min(kBlock, disc.size() - i * kBlock));
    if (std::ranges::all_of(block, [](u8 b) { return b == 0; })) continue;
    // Skips the first sector and the first disc's record, as the disc is in the second place.
    file.PutAt<u16>(kSector + record + 0x100 + i * 2, static_cast<u16>(next));
    file.PutAt(next++ * kBlock, block);
  }
  file.AlignTo(kBlock);
  return file.Bytes();
}

Bytes Ciso(const Bytes& disc) {
  constexpr u64 kBlock = 0x10000;
  BigEndianBytes file;
  file.PutAt(0, "CISO");
  // This number is little-endian, unlike what the writer puts: swapped first, it lands as 00 00 01
  // 00.
  file.PutAt<u32>(4, ByteSwap<u32>(kBlock));
  file.Grow(0x8000);
  for (u64 i = 0; i * kBlock < disc.size(); ++i) {
    const auto block =
        std::span(disc).subspan(i * kBlock, std::min(kBlock, disc.size() - i * kBlock));
    if (std::ranges::all_of(block, [](u8 b) { return b == 0; })) continue;
    // Only a mark is kept, no position. Stored blocks follow each other in the disc's order, so a
    // block is found by counting the marks before it.
    file.PutAt<u8>(8 + i, 1);
    file.PutAt(file.Size(), block);
  }
  return file.Bytes();
}

Bytes Padding(u64 place, u64 size) {
  // Straight from the definition: one endless sequence, each cluster-sized stretch starts anew.
  std::vector<u32> x;
  const Bytes seed = Seed(place);
  for (u64 i = 0; i < 17; ++i) x.push_back(LoadBigEndian<u32>(&seed[i * 4]));
  for (u64 i = 17; i < 521; ++i) x.push_back(x[i - 17] << 23 ^ x[i - 16] >> 9 ^ x[i - 1]);
  const u64 first = place % kCluster;
  // Four rounds of 521 words are skipped and a fifth is to spare, so the reads below from word
  // 2084 on stay inside.
  while (x.size() * 4 < first + size + 5 * 521 * 4)
    x.push_back(x[x.size() - 521] ^ x[x.size() - 32]);
  Bytes out;
  for (u64 i = first; i < first + size; ++i) {
    const u32 word = x[4 * 521 + i / 4];
    // The second byte starts at bit 18, not 16: the word 0x12345678 gives 12 8D 56 78.
    const u32 shifts[] = {24, 18, 8, 0};
    out.push_back(static_cast<u8>(word >> shifts[i % 4]));
  }
  return out;
}

// With `pressed`, the part before kData is stored as it is, and the partition's data without its
// hashes, which a reader has to compute again. The exceptions are the hashes that differ from the
// computed ones.
Bytes Wia(const Bytes& plainDisc, const Bytes* pressed, const WiaOptions& options) {
  const Bytes& disc = pressed ? *pressed : plainDisc;
  const Bytes data = pressed ? Payload(plainDisc) : Bytes{};
  const u32 chunk = options.chunkSize;
  BigEndianBytes file, chunks;
  // The headers get their room now and are filled in at the end, when the count of chunks and the
  // table's place are known.
  file.Grow(0x48 + 0xDC + 0x30 + 0x18);
  u32 chunkCount = 0;
  const auto store = [&](const Bytes& content, u32 packedSize) {
    // The table holds the place divided by four, so a chunk must start at a multiple of four.
    file.AlignTo(4);
    chunks.Put<u32>(static_cast<u32>(file.Size() >> 2));
    chunks.Put<u32>(static_cast<u32>(content.size()));
    if (options.rvz) chunks.Put<u32>(packedSize);
    file.PutAt(file.Size(), content);
    ++chunkCount;
  };

  const u64 plainEnd = pressed ? kData : disc.size();
  for (u64 at = 0; at < plainEnd; at += chunk) {
    const u64 size = std::min<u64>(chunk, plainEnd - at);
    store(Bytes(disc.begin() + at, disc.begin() + at + size), 0);
  }
  const u32 plainChunks = chunkCount;

  // 0x200000 bytes of disc hold 0x1F0000 of data, and 0x20000 hold 0x1F000. The chunk size must be
  // a multiple of 0x8000: a smaller one would give 0, and the loop wouldn't advance.
  const u64 chunkData = chunk / kCluster * kPayload;
  for (u64 at = 0; at < data.size(); at += chunkData) {
    const u64 end = std::min(at + chunkData, u64{data.size()});
    if (std::all_of(&data[at], &data[end - 1] + 1, [](u8 b) { return b == 0; })) {
      // A chunk of zeros has only a table entry with size 0.
      store({}, 0);
      continue;
    }
    BigEndianBytes content;
    // One list for each group in the chunk: 0x400000 has two, and 0x20000, a part of a group,
    // still has one.
    for (u64 list = 0; list < std::max<u64>(1, chunk / (kGroup * kCluster)); ++list) {
      const bool first = at == 0 && list == 0;
      content.Put<u16>(first ? static_cast<u16>(options.exceptions.size()) : 0);
      for (const auto& [place, hash] : options.exceptions) {
        if (!first) break;
        content.Put<u16>(place);
        content.PutAt(content.Size(), hash);
      }
    }
    content.AlignTo(4);
    const u64 lists = content.Size();
    const auto run = [&](u64 from, u64 to) {  // stored as it is
      if (from >= to) return;
      if (options.packed) content.Put<u32>(static_cast<u32>(to - from));
      content.PutAt(content.Size(), std::span(data).subspan(from, to - from));
    };
    // In a chunk that the padding doesn't touch, both ends clamp to the same edge and the run is
    // empty. With chunks of 0x20000, the one from 0x22E000 to 0x24D000 holds all of it.
    const u64 padFrom = std::clamp(kPaddingPlace, at, end),
              padTo = std::clamp(kPaddingPlace + kPaddingSize, at, end);
    if (options.packed && padFrom < padTo) {
      run(at, padFrom);
      // The top bit tells a seed from stored bytes; the other bits are the length, here 0x80001234
      // for the whole run.
      content.Put<u32>(0x80000000 | static_cast<u32>(padTo - padFrom));
      content.PutAt(content.Size(), Seed(kPaddingPlace));
      run(padTo, end);
    } else {
      run(at, end);
    }
    // The packed size leaves out the exception lists before the data.
    store(content.Bytes(), options.packed ? static_cast<u32>(content.Size() - lists) : 0);
  }

  file.AlignTo(4);
  const u64 table = file.Size();
  file.PutAt(table, chunks.Bytes());
  file.PutAt(0, options.rvz ? "RVZ\1" : "WIA\1");
  file.PutAt<u32>(4, 0x01000000);
  file.PutAt<u32>(8, 0x00090000);
  file.PutAt<u32>(12, 0xDC);
  file.PutAt<u64>(0x24, disc.size());
  file.PutAt<u64>(0x2C, file.Size());
  const u64 record = 0x48;
  file.PutAt<u32>(record, 2);
  file.PutAt<u32>(record + 12, chunk);
  file.PutAt(record + 16, std::span(disc).first(0x80));
  file.PutAt<u32>(record + 0x90, pressed ? 1 : 0);
  file.PutAt<u32>(record + 0x94, 0x30);
  file.PutAt<u64>(record + 0x98, record + 0xDC);
  file.PutAt<u32>(record + 0xB4, 1);
  file.PutAt<u64>(record + 0xB8, record + 0xDC + 0x30);
  file.PutAt<u32>(record + 0xC0, 0x18);
  file.PutAt<u32>(record + 0xC4, chunkCount);
  file.PutAt<u64>(record + 0xC8, table);
  const u64 partition = record + 0xDC, clusters = data.size() / kPayload;
  file.PutAt(partition, kTitleKey);
  const u64 system = std::min<u64>(clusters, kGroup);  // the system's files, then all others
  const u64 systemChunks = (system * kCluster + chunk - 1) / chunk;
  // The data is described in two parts, the first of at most 64 clusters. A chunk longer than a
  // group would lie across the border between them, so then one part covers everything.
  if (chunk <= kGroup * kCluster) {
    file.PutAt<u32>(partition + 16, kData / kCluster);
    file.PutAt<u32>(partition + 20, static_cast<u32>(system));
    file.PutAt<u32>(partition + 24, plainChunks);
    file.PutAt<u32>(partition + 28, static_cast<u32>(systemChunks));
    file.PutAt<u32>(partition + 32, static_cast<u32>(kData / kCluster + system));
    file.PutAt<u32>(partition + 36, static_cast<u32>(clusters - system));
    file.PutAt<u32>(partition + 40, static_cast<u32>(plainChunks + systemChunks));
    file.PutAt<u32>(partition + 44, static_cast<u32>(chunkCount - plainChunks - systemChunks));
  } else {
    file.PutAt<u32>(partition + 16, kData / kCluster);
    file.PutAt<u32>(partition + 20, static_cast<u32>(clusters));
    file.PutAt<u32>(partition + 24, plainChunks);
    file.PutAt<u32>(partition + 28, chunkCount - plainChunks);
  }
  const u64 area = partition + 0x30;
  // The first 0x80 bytes are in the header, so the area begins behind them, though the first chunk
  // holds them too.
  file.PutAt<u64>(area, 0x80);
  file.PutAt<u64>(area + 8, plainEnd - 0x80);
  file.PutAt<u32>(area + 16, 0);
  file.PutAt<u32>(area + 20, plainChunks);
  return file.Bytes();
}

}  // namespace disc_images
