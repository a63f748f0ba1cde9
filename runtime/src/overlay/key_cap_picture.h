// Draws a key cap with one or two lines of text.
#pragma once

#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

namespace KelvaneKeyIcons {

class KeyCapPainter {
 public:
  // Throws std::runtime_error when the font can't be used.
  explicit KeyCapPainter(const std::filesystem::path& font);
  ~KeyCapPainter();
  KeyCapPainter(const KeyCapPainter&) = delete;
  KeyCapPainter& operator=(const KeyCapPainter&) = delete;

  // RGBA, rows from top to bottom; transparent around the key. Empty: the text doesn't fit.
  std::vector<u8> Draw(u32 width, u32 height, std::span<const std::string> lines);

 private:
  struct Font;
  const std::unique_ptr<Font> font_;
};

}  // namespace KelvaneKeyIcons
