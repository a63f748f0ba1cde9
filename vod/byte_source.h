// The bytes of a disc, or of a file that holds one, by place. All of it is outside data.
#pragma once

#include <filesystem>
#include <memory>
#include <span>
#include <vector>

#include "platform/types.h"

namespace vod {

// Sources don't change once made: any thread may read, several at a time.
class ByteSource {
 public:
  virtual ~ByteSource() = default;
  virtual u64 Size() const = 0;
  // Fills `out` or throws DiscError; a range that leaves the source is Failure::Damaged.
  virtual void Read(u64 offset, std::span<u8> out) const = 0;
};

// The range lies inside `size`, whatever the numbers are.
constexpr bool Fits(u64 offset, u64 length, u64 size) {
  return offset <= size && length <= size - offset;
}

std::unique_ptr<ByteSource> OpenFile(const std::filesystem::path& path);

// One image cut into files, because some file systems hold no large ones. `game.part0.iso` goes on
// in `game.part1.iso`, `game.wbfs` in `game.wbf1`. A file without successors is an image by itself.
std::unique_ptr<ByteSource> OpenSplitFile(const std::filesystem::path& path);

// A few bytes at once, for headers and tables. A range that leaves the source is Failure::Damaged.
std::vector<u8> ReadBytes(const ByteSource& source, u64 offset, u64 length);

}  // namespace vod
