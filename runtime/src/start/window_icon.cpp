/*
 * Decodes a PNG file into RGBA bytes with libpng's simplified interface and returns an empty icon
 * when a step fails.
 */
#include "start/window_icon.h"

#include <png.h>

WindowIcon LoadWindowIcon(const std::filesystem::path& file) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_file(&image, file.c_str())) return {};
  image.format = PNG_FORMAT_RGBA;
  WindowIcon icon;
  icon.rgba.resize(PNG_IMAGE_SIZE(image));
  const bool square = image.width == image.height;
  const u32 size = image.width;
  // The read comes before the test for a square, because it also frees what libpng holds for the
  // image.
  if (!png_image_finish_read(&image, nullptr, icon.rgba.data(), 0, nullptr) || !square) return {};
  icon.size = size;
  return icon;
}
