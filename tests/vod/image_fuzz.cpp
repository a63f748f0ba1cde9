/*
 * Feeds the disc reader files given by short descriptions: a 64-bit size, then pieces with a
 * 32-bit place, a 16-bit length and their bytes. DescribeImage writes such a description,
 * DescribedFile serves it as a file with zeros between the pieces, and TryImage opens that and
 * reads from it.
 */
#include "tests/vod/image_fuzz.h"

#include <algorithm>

#include "platform/big_endian.h"
#include "sample/tool/big_endian_bytes.h"
#include "tests/vod/disc_images.h"
#include "vod/container.h"
#include "vod/disc_error.h"

namespace {

// The pieces point into the input instead of copying it, so the input must outlive the object.
class DescribedFile : public vod::ByteSource {
 public:
  explicit DescribedFile(std::span<const u8> input) {
    if (input.size() < 8) return;
    size_ = LoadBigEndian<u64>(input.data());
    for (input = input.subspan(8); input.size() >= 6;) {
      const u64 place = LoadBigEndian<u32>(&input[0]);
      // A length beyond the end is cut to what is left, so any bytes make a description. Each
      // round takes at least six bytes, so the loop ends.
      const u64 length = std::min<u64>(LoadBigEndian<u16>(&input[4]), input.size() - 6);
      pieces_.push_back({place, input.subspan(6, length)});
      input = input.subspan(6 + length);
    }
  }

  u64 Size() const override { return size_; }

  void Read(u64 offset, std::span<u8> out) const override {
    if (!vod::Fits(offset, out.size(), size_)) throw vod::DiscError(vod::Failure::Damaged, "short");
    std::ranges::fill(out, u8{0});
    // Pieces are laid down in their order, so where two overlap, the later one wins.
    for (const Piece& piece : pieces_) {
      const u64 from = std::max(offset, piece.place);
      const u64 to = std::min(offset + out.size(), piece.place + piece.bytes.size());
      if (from < to) std::copy_n(&piece.bytes[from - piece.place], to - from, &out[from - offset]);
    }
  }

 private:
  struct Piece {
    u64 place;
    std::span<const u8> bytes;
  };
  std::vector<Piece> pieces_;
  u64 size_ = 0;
};

}  // namespace

void TryImage(std::span<const u8> input) {
  // The reader may take as much memory as the file is long. Real files are as long as they say.
  if (input.size() >= 8 && LoadBigEndian<u64>(input.data()) > (u64{64} << 20)) return;
  try {
    const auto partition = vod::OpenGamePartition(
        vod::OpenContainer(std::make_unique<DescribedFile>(input)), disc_images::kCommonKey);
    std::vector<u8> out(0x9000);
    const u64 size = partition->Size();
    // 0x7B00 starts 0x100 bytes before the end of a cluster's data and runs on into the third
    // cluster. In a partition shorter than `out`, size - out.size() wraps to a huge offset. Each
    // read has its own try, so one refusal doesn't skip the others.
    for (const u64 offset : {u64{0}, u64{0x7B00}, size / 2, size - out.size(), size - 1}) {
      try {
        partition->Read(offset, out);
      } catch (const vod::DiscError&) {
      }
    }
  } catch (const vod::DiscError&) {
  }
}

std::vector<u8> DescribeImage(std::span<const u8> image) {
  BigEndianBytes input;
  input.Put<u64>(image.size());
  constexpr u64 kPiece = 32;
  for (u64 at = 0; at < image.size(); at += kPiece) {
    const auto piece = image.subspan(at, std::min(kPiece, image.size() - at));
    // Zeros are what the reader of the description fills in anyway, so they are left out.
    if (std::ranges::all_of(piece, [](u8 b) { return b == 0; })) continue;
    input.Put<u32>(static_cast<u32>(at));
    input.Put<u16>(static_cast<u16>(piece.size()));
    input.PutAt(input.Size(), piece);
  }
  return input.Bytes();
}
