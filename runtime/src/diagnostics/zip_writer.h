// Writes an archive of uncompressed files that every unzip opens.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "platform/types.h"

// The archive appears at its path when it is complete.
class ZipWriter {
 public:
  explicit ZipWriter(std::filesystem::path path);
  ~ZipWriter();  // an archive without Finish() leaves nothing
  ZipWriter(const ZipWriter&) = delete;
  ZipWriter& operator=(const ZipWriter&) = delete;

  // The name with "/" between folders.
  void Add(std::string name, std::string_view contents);
  // The first error of all that was done.
  std::error_code Finish();

 private:
  struct Entry {
    std::string name;
    u32 crc = 0;
    u32 size = 0;
    u32 offset = 0;
  };
  void Write(std::string_view bytes);
  void Fail(std::error_code error);

  const std::filesystem::path path_, unfinished_;
  std::ofstream file_;
  u64 position_ = 0;
  std::vector<Entry> entries_;
  std::error_code error_;
};
