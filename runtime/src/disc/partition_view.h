// The game's partition as the game sees it: a disc image, an extracted folder, or either with the
// player's files in it. Each of these files has a place of its own, behind everything on the disc.
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "platform/types.h"
#include "vod/vod.h"

struct VodClose {
  void operator()(VodDisc* disc) const { vod_close(disc); }
};
using VodHandle = std::unique_ptr<VodDisc, VodClose>;

struct HostExtent {
  u64 start;
  u64 size;
  std::filesystem::path file;
};

class PartitionView {
 public:
  // Without a disc image everything between the files reads as zeros.
  PartitionView(VodHandle disc, std::vector<HostExtent> extents);

  // Throws std::runtime_error, after a log line with what went wrong. Any thread, one at a time.
  void Read(u64 offset, std::span<u8> out);

 private:
  void ReadPlain(u64 offset, std::span<u8> out);

  std::mutex mutex_;
  const VodHandle disc_;                   // used under the mutex
  const std::vector<HostExtent> extents_;  // by place, none overlaps another
  const u64 end_;
};
