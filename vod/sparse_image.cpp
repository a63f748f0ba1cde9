#include "vod/sparse_image.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "platform/big_endian.h"
#include "vod/disc_error.h"

namespace vod {
namespace {

constexpr u64 kLeftOut = ~u64{0};

class SparseImage : public ByteSource {
 public:
  SparseImage(std::unique_ptr<ByteSource> file, u64 blockSize, std::vector<u64> places)
      : file_(std::move(file)), blockSize_(blockSize), places_(std::move(places)) {}

  u64 Size() const override { return blockSize_ * places_.size(); }

  void Read(u64 offset, std::span<u8> out) const override {
    if (!Fits(offset, out.size(), Size())) {
      throw DiscError(Failure::Damaged,
                      "The image holds less than the disc says: it is incomplete");
    }
    while (!out.empty()) {
      const u64 inBlock = offset % blockSize_;
      const u64 place = places_[offset / blockSize_];
      const auto piece = out.first(std::min<u64>(out.size(), blockSize_ - inBlock));
      if (place == kLeftOut) {
        std::ranges::fill(piece, u8{0});
      } else {
        file_->Read(place + inBlock, piece);
      }
      out = out.subspan(piece.size());
      offset += piece.size();
    }
  }

 private:
  const std::unique_ptr<ByteSource> file_;
  const u64 blockSize_;
  const std::vector<u64> places_;  // in the file, of each block
};

[[noreturn]] void FailDamaged(const char* format) {
  throw DiscError(Failure::Damaged,
                  std::string("The ") + format + " image is damaged at its start");
}

}  // namespace

std::unique_ptr<ByteSource> OpenWbfs(std::unique_ptr<ByteSource> file) {
  constexpr u64 kDiscSize = u64{143432} * 2 * 0x8000;  // of a disc with two layers
  constexpr u64 kHeaderCopy = 0x100;                   // stands before each disc's list
  const std::vector<u8> header = ReadBytes(*file, 0, 12);
  const u32 sectorShift = header[8];
  const u32 blockShift = header[9];
  if (sectorShift < 9 || sectorShift > 16 || blockShift < 15 || blockShift > 30)
    FailDamaged("WBFS");

  // The file can hold several discs; a byte for each place tells whether it is taken.
  const u64 sector = u64{1} << sectorShift;
  const std::vector<u8> taken = ReadBytes(*file, 12, sector - 12);
  const u64 slot =
      static_cast<u64>(std::ranges::find_if(taken, [](u8 b) { return b != 0; }) - taken.begin());
  if (slot == taken.size()) throw DiscError(Failure::Damaged, "The WBFS image holds no disc");

  const u64 blocks = kDiscSize >> blockShift;
  const u64 recordSize = (kHeaderCopy + blocks * 2 + sector - 1) / sector * sector;
  const std::vector<u8> list =
      ReadBytes(*file, sector + slot * recordSize + kHeaderCopy, blocks * 2);
  std::vector<u64> places(blocks);
  for (u64 i = 0; i < blocks; ++i) {
    const u64 block = LoadBigEndian<u16>(&list[i * 2]);
    places[i] = block == 0 ? kLeftOut : block << blockShift;
  }
  return std::make_unique<SparseImage>(std::move(file), u64{1} << blockShift, std::move(places));
}

std::unique_ptr<ByteSource> OpenCiso(std::unique_ptr<ByteSource> file) {
  constexpr u64 kHeaderSize = 0x8000;
  const std::vector<u8> header = ReadBytes(*file, 0, kHeaderSize);
  const u64 blockSize = ByteSwap(LoadBigEndian<u32>(&header[4]));
  if (!std::has_single_bit(blockSize) || blockSize < 0x800 || blockSize > (u64{1} << 30))
    FailDamaged("CISO");

  std::vector<u64> places;
  u64 next = kHeaderSize;
  for (u64 i = 8; i < kHeaderSize; ++i) {
    if (header[i] > 1) FailDamaged("CISO");
    places.push_back(header[i] == 0 ? kLeftOut : next);
    if (header[i] == 1) next += blockSize;
  }
  return std::make_unique<SparseImage>(std::move(file), blockSize, std::move(places));
}

}  // namespace vod
