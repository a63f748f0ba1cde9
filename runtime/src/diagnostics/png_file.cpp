/*
 * Checks the size of the pixel data, then lets libpng's simplified interface encode it in memory.
 */
#include "diagnostics/png_file.h"

#include <png.h>

#include <stdexcept>

std::string EncodePng(std::span<const u8> pixels, u32 width, u32 height, u32 channels) {
  // Widened first, so that the product does not wrap at 32 bits.
  if (pixels.size() != u64{width} * height * channels) {
    throw std::invalid_argument("a picture has another size than its pixels");
  }
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = width;
  image.height = height;
  image.format = channels == 4 ? PNG_FORMAT_RGBA : PNG_FORMAT_RGB;
  // An upper bound for the buffer; the writer sets `size` to the bytes used.
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::string file(size, '\0');
  if (!png_image_write_to_memory(&image, file.data(), &size, 0, pixels.data(), 0, nullptr)) {
    return {};
  }
  file.resize(size);
  return file;
}
