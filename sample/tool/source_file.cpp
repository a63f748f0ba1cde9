/*
 * Collects generated text in memory and touches the disc only when the bytes differ from those
 * already in the target file.
 */
#include "tool/source_file.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>

void SourceFile::Bytes(std::span<const u8> bytes) {
  for (size_t i = 0; i < bytes.size(); i += 32) {
    // The last row may be shorter: 40 bytes give rows of 32 and 8.
    for (const u8 byte : bytes.subspan(i, std::min<size_t>(32, bytes.size() - i))) {
      fmt::format_to(std::back_inserter(text_), "{},", byte);
    }
    text_ += '\n';
  }
}

void SourceFile::Write() const {
  WriteIfChanged(path_, {reinterpret_cast<const u8*>(text_.data()), text_.size()});
}

void WriteIfChanged(const std::filesystem::path& path, std::span<const u8> bytes) {
  std::ifstream before(path, std::ios::binary);
  if (before && std::filesystem::file_size(path) == bytes.size()) {
    const std::string old(std::istreambuf_iterator<char>(before), {});
    if (std::ranges::equal(old, bytes, {}, [](char c) { return static_cast<u8>(c); })) return;
  }
  std::filesystem::create_directories(path.parent_path());
  std::ofstream output(path, std::ios::binary);
  output.write(reinterpret_cast<const char*>(bytes.data()),
               static_cast<std::streamsize>(bytes.size()));
  // Closing flushes what the stream still holds, so a write that fails this late also shows in the
  // test below.
  output.close();
  if (!output) throw std::runtime_error(fmt::format("cannot write {}", path.string()));
}
