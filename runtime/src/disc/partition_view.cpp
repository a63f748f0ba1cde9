/*
 * Serves reads that may span the disc image, gaps and several host files. Read cuts the range into
 * pieces where a file starts or ends, and takes each from ReadHostFile or ReadPlain. The extents
 * are sorted once and never change, so a binary search finds the first piece.
 */
#include "disc/partition_view.h"

#include <algorithm>
#include <iostream>
#include <stdexcept>
#include <utility>

#include "config/config_places.h"
#include "platform/random_access_file.h"

namespace {

std::vector<HostExtent> Sorted(std::vector<HostExtent> extents) {
  std::ranges::sort(extents, {}, &HostExtent::start);
  return extents;
}

// Needs sorted extents, since it takes the last one for the end. A last file of 5 bytes at
// 0x100000 gives 0x100020.
u64 EndOf(const VodHandle& disc, const std::vector<HostExtent>& extents) {
  constexpr u64 kReadUnit = 32;  // the console reads whole ones, also of the last file
  const u64 end = std::max(disc ? vod_size(disc.get()) : 0,
                           extents.empty() ? 0 : extents.back().start + extents.back().size);
  return (end + kReadUnit - 1) / kReadUnit * kReadUnit;
}

[[noreturn]] void FailRead(const std::string& why) {
  std::cerr << "[dvd] read failed: " << why << std::endl;
  throw std::runtime_error("Kelvane ISO partition read/hash validation failed or ended early");
}

void ReadHostFile(const std::filesystem::path& path, u64 offset, std::span<u8> out) {
  std::error_code error;
  const auto file = platform::RandomAccessFile::Open(path, error);
  if (!error && file.Read(offset, out, error) == out.size()) return;
  FailRead("\"" + RuntimeConfigFile::PathToUtf8(path) + "\" " +
           (error ? error.message() : "is shorter than when the game started"));
}

}  // namespace

// The members are set in the order of their declaration: `end_` is computed from the other two and
// must stay behind them.
PartitionView::PartitionView(VodHandle disc, std::vector<HostExtent> extents)
    : disc_(std::move(disc)), extents_(Sorted(std::move(extents))), end_(EndOf(disc_, extents_)) {}

void PartitionView::Read(u64 offset, std::span<u8> out) {
  // Written as a subtraction, so that a huge offset plus a length can't wrap around.
  if (offset > end_ || out.size() > end_ - offset) {
    std::cerr << "[dvd] read behind the disc's end: offset=0x" << std::hex << offset << " length=0x"
              << out.size() << std::dec << std::endl;
    throw std::runtime_error("Kelvane ISO partition seek failed");
  }
  const std::scoped_lock lock(mutex_);
  // The first file that ends behind the offset.
  auto extent = std::ranges::partition_point(
      extents_, [offset](const HostExtent& e) { return e.start + e.size <= offset; });
  // With a file of 0x10 bytes at 0x100000, a read of 0x40 from 0xFFFF0 takes 0x10 plain bytes,
  // 0x10 from the file and the rest plain, if no other file follows that closely.
  while (!out.empty()) {
    const bool inFile = extent != extents_.end() && extent->start <= offset;
    u64 end = end_;
    if (extent != extents_.end()) end = extent->start + (inFile ? extent->size : 0);
    const auto piece = out.first(std::min<u64>(out.size(), end - offset));
    if (inFile) {
      ReadHostFile(extent->file, offset - extent->start, piece);
      ++extent;
    } else {
      ReadPlain(offset, piece);
    }
    out = out.subspan(piece.size());
    offset += piece.size();
  }
}

void PartitionView::ReadPlain(u64 offset, std::span<u8> out) {
  const u64 size = disc_ ? vod_size(disc_.get()) : 0;
  // Without a disc the size is 0, so this is empty and vod_read is not called.
  const auto onDisc = out.first(offset < size ? std::min<u64>(out.size(), size - offset) : 0);
  if (!onDisc.empty() && vod_read(disc_.get(), offset, onDisc.data(), onDisc.size()) != VOD_OK) {
    FailRead(vod_last_error());
  }
  std::ranges::fill(out.subspan(onDisc.size()), u8{0});
}
