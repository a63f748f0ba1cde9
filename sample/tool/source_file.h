// A generated source file: collected text, written only when it differs from what is there, so that
// an unchanged table is not compiled again.
#pragma once

#include <fmt/format.h>

#include <filesystem>
#include <iterator>
#include <span>
#include <string>

#include "platform/types.h"

class SourceFile {
 public:
  explicit SourceFile(std::filesystem::path path) : path_(std::move(path)) {}

  template <typename... Values>
  void Line(fmt::format_string<Values...> format, Values&&... values) {
    fmt::format_to(std::back_inserter(text_), format, std::forward<Values>(values)...);
    text_ += '\n';
  }
  // The elements of a byte array's initialiser.
  void Bytes(std::span<const u8> bytes);

  void Write() const;  // throws std::runtime_error

 private:
  std::filesystem::path path_;
  std::string text_;
};

// The same for any file.
void WriteIfChanged(const std::filesystem::path& path, std::span<const u8> bytes);
