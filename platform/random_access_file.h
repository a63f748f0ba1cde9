// A file read at any place, by several threads at once.
#pragma once

#include <filesystem>
#include <span>
#include <system_error>

#include "platform/types.h"

namespace platform {

class RandomAccessFile {
 public:
  // Nothing but a regular file opens: a pipe or a device could make a reader wait for ever.
  static RandomAccessFile Open(const std::filesystem::path& path, std::error_code& error);

  RandomAccessFile() = default;
  ~RandomAccessFile();
  RandomAccessFile(RandomAccessFile&& other) noexcept;
  RandomAccessFile& operator=(RandomAccessFile&& other) noexcept;

  u64 Size() const { return size_; }  // when it was opened

  // Fills `out`. Fewer bytes only at the end of the file as it is now, or when `error` is set.
  u64 Read(u64 offset, std::span<u8> out, std::error_code& error) const;

 private:
  int descriptor_ = -1;
  u64 size_ = 0;
};

}  // namespace platform
