/*
 * Dumps the JPEG input and the three decoded planes of one chosen video decoder call to files
 * named after an environment variable. The constructor runs before decoding: it counts the call,
 * keeps the argument registers and checks the picture's size. Finish runs on the same object after
 * decoding, checks the result and writes the files. For a call that isn't chosen, both return
 * early.
 */
#include <fmt/format.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <span>
#include <stdexcept>

#include "guest_memory.h"
#include "platform/big_endian.h"
#include "trace_hooks.h"

namespace {

struct PictureSize {
  u32 width = 0, height = 0;
};

// From the picture's own description of itself. Zero when it has none that we know.
PictureSize ReadPictureSize(std::span<const u8> jpeg) {
  // Segments start after the two SOI bytes. A length counts its own two bytes, so a segment at 2
  // with length 16 puts the next marker at 2 + 2 + 16 = 20.
  constexpr u8 kBaseline = 0xC0, kScan = 0xDA;
  const auto number = [&](size_t at) { return LoadBigEndian<u16>(&jpeg[at]); };
  size_t at = 2;
  while (at + 4 < jpeg.size()) {
    if (jpeg[at] != 0xFF) throw std::runtime_error("Malformed JPEG marker in private capture");
    while (at + 1 < jpeg.size() && jpeg[at + 1] == 0xFF) ++at;
    // Skipping fill bytes moves the position, so the room for marker and length has to be checked
    // again.
    if (at + 4 >= jpeg.size()) break;
    const u8 marker = jpeg[at + 1];
    const size_t length = number(at + 2);
    if (length < 2 || at + 2 + length > jpeg.size() || marker == kScan) break;
    // Height lies before width here, at offsets 5 and 7 from the marker; a length of 8 reaches
    // past both.
    if (marker == kBaseline)
      return length >= 8 ? PictureSize{number(at + 7), number(at + 5)} : PictureSize{};
    at += 2 + length;
  }
  return {};
}

// Multiples of 16 keep the halved chroma sides divisible by 8: 640 passes, 600 doesn't.
bool IsReviewedSize(u32 size) { return size != 0 && size <= 1024 && size % 16 == 0; }

void WriteFile(const std::string& path, const void* bytes, size_t size) {
  std::FILE* const file = std::fopen(path.c_str(), "wb");
  if (!file) throw std::runtime_error("Cannot create private video reference capture");
  const bool whole = std::fwrite(bytes, 1, size, file) == size;
  // fclose is called first so that a short write closes the file too. It also reports buffered
  // bytes that could not be written.
  if (std::fclose(file) != 0 || !whole) {
    throw std::runtime_error("Incomplete private video reference capture");
  }
}

}  // namespace

KelvaneVideoFrameCapture::KelvaneVideoFrameCapture(CpuContext* context) {
  constexpr u32 kDefaultCall = 120;
  constexpr u32 kLargest = 0x200000;
  const char* const prefix = std::getenv("OXBARROW_DUMP_KELVANE_VIDEO_FRAME");
  if (!prefix) return;
  static constinit std::atomic<u32> s_calls{0};
  // The first call counted is number 1. Calls are counted only while the prefix is set.
  call_ = ++s_calls;
  const char* const wanted = std::getenv("OXBARROW_DUMP_KELVANE_VIDEO_CALL");
  if (call_ != (wanted ? std::strtoul(wanted, nullptr, 10) : kDefaultCall)) return;

  jpegAddress_ = context->gpr[3];
  yAddress_ = context->gpr[4];
  uAddress_ = context->gpr[5];
  vAddress_ = context->gpr[6];
  // The size is the word just before the picture. Its lower limit also makes the two SOI bytes
  // readable.
  jpegBytes_ = Memory::Read32(jpegAddress_ - 4);
  if (jpegBytes_ < 4 || jpegBytes_ > kLargest) {
    throw std::runtime_error("Unexpected THP component size in reference capture");
  }
  const std::span<const u8> jpeg(Memory::GetPointer(jpegAddress_, jpegBytes_), jpegBytes_);
  if (jpeg[0] != 0xFF || jpeg[1] != 0xD8) {
    throw std::runtime_error("THP reference capture has no JPEG SOI");
  }
  const PictureSize size = ReadPictureSize(jpeg);
  if (!IsReviewedSize(size.width) || !IsReviewedSize(size.height)) {
    throw std::runtime_error("Unreviewed reference-capture JPEG dimensions");
  }
  width_ = size.width;
  height_ = size.height;
  prefix_ = prefix;
}

void KelvaneVideoFrameCapture::Finish(CpuContext* context) const {
  if (!prefix_) return;
  // The register that held the JPEG address now holds the result. A failure stops before any file
  // is written, so the description can state a return of 0.
  if (context->gpr[3] != 0) {
    throw std::runtime_error("Original decoder failed for private reference capture");
  }
  const std::string prefix = prefix_;
  const auto write = [&](const char* suffix, u32 address, u32 size) {
    WriteFile(prefix + suffix, Memory::GetPointer(address, size), size);
  };
  // One byte per pixel: 640 by 480 gives 307200 for Y and 76800 each for U and V.
  const u32 pixels = width_ * height_;
  write(".jpeg.bin", jpegAddress_, jpegBytes_);
  write(".y.bin", yAddress_, pixels);
  write(".u.bin", uAddress_, pixels / 4);
  write(".v.bin", vAddress_, pixels / 4);
  const std::string description = fmt::format(
      R"({{"call":{},"jpeg_bytes":{},"width":{},"height":{},"return":0,"layout":"I8 tiles 8x4"}})"
      "\n",
      call_, jpegBytes_, width_, height_);
  WriteFile(prefix + ".json", description.data(), description.size());
  std::cerr << fmt::format(
                   "[runtime] [kelvane-video-reference-capture] prefix={} call={} width={} "
                   "height={} jpeg_bytes={}\n",
                   prefix, call_, width_, height_, jpegBytes_)
            << std::flush;
}
