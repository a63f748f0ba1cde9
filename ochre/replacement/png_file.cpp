/*
 * Decodes a PNG file to RGBA8 through libpng in two steps, first the header and then the pixels,
 * with the result's buffer allocated in between. libpng reports errors by a jump, so both steps
 * run inside Succeeds, which turns the jump into false. Reader owns libpng's objects and frees
 * them on whichever return is taken.
 */
#include "ochre/replacement/png_file.h"

#include <png.h>

#include <csetjmp>
#include <fstream>
#include <new>

#include "ochre/core/log.h"

namespace ochre::gfx::png {
namespace {

constexpr Module Log{"ochre::gfx::png"};

// png_error doesn't return: it jumps to the setjmp in Succeeds, so a file that ends too early
// makes the running step fail.
void readPngData(png_structp png, png_bytep out, size_t size) {
  auto& file = *static_cast<std::istream*>(png_get_io_ptr(png));
  if (!file.read(reinterpret_cast<char*>(out), static_cast<std::streamsize>(size)))
    png_error(png, "file read failed!");
}

// libpng reports an error by jumping out of `step`, whose own objects must need no destructor.
template <class Step>
bool Succeeds(png_structp png, const Step& step) {
  // Zero on the direct call, another value when libpng jumps back. The jump is valid only while
  // this function runs, so each step sets its own.
  if (setjmp(png_jmpbuf(png)) != 0) {
    Log.report(OCHRE_LOG_ERROR, "libpng encountered an error");
    return false;
  }
  step();
  return true;
}

struct Reader {
  Reader() : png(png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr)) {
    if (png != nullptr) info = png_create_info_struct(png);
  }
  ~Reader() { png_destroy_read_struct(&png, &info, nullptr); }
  Reader(const Reader&) = delete;

  png_structp png;
  png_infop info = nullptr;
};

// 8-bit RGBA: grey becomes colour, palettes their colours, and what has no alpha is opaque.
void AskForRgba8(png_structp png) {
  constexpr u32 kOpaque = 0xFF;
  png_set_gray_to_rgb(png);
  png_set_filler(png, kOpaque, PNG_FILLER_AFTER);
  png_set_expand(png);
  png_set_strip_16(png);
}

}  // namespace

std::optional<ConvertedTexture> load_png_file(const std::filesystem::path& path, u32 largestSide) {
  std::ifstream file(path, std::ios::binary);
  if (!file) {
    Log.report(OCHRE_LOG_ERROR, "failed to open file: {}", path.string());
    return {};
  }
  Reader reader;
  const png_structp png = reader.png;
  if (reader.info == nullptr) {
    Log.report(OCHRE_LOG_ERROR, "{} failed",
               png == nullptr ? "png_create_read_struct" : "png_create_info_struct");
    return {};
  }

  ConvertedTexture texture{.format = wgpu::TextureFormat::RGBA8Unorm};
  int passes = 1;
  if (!Succeeds(png, [&] {
        // Set before the header is read, so that a picture that is too large fails there, before
        // memory is taken for it.
        png_set_user_limits(png, largestSide, largestSide);
        png_set_read_fn(png, static_cast<std::istream*>(&file), readPngData);
        png_read_info(png, reader.info);
        texture.width = png_get_image_width(png, reader.info);
        texture.height = png_get_image_height(png, reader.info);
        AskForRgba8(png);
        passes = png_set_interlace_handling(png);
        png_read_update_info(png, reader.info);
      })) {
    return {};
  }
  const size_t rowBytes = png_get_rowbytes(png, reader.info);
  if (rowBytes != size_t{texture.width} * 4) return {};
  texture.data = ByteBuffer(rowBytes * texture.height);
  if (!Succeeds(png, [&] {
        // An interlaced file takes seven passes over the same rows, another one a single pass.
        // Later passes add to the pixels of earlier ones, so the buffer must stay untouched
        // between them.
        for (int pass = 0; pass < passes; ++pass) {
          for (u32 row = 0; row < texture.height; ++row)
            png_read_row(png, texture.data.data() + row * rowBytes, nullptr);
        }
        png_read_end(png, nullptr);
      })) {
    return {};
  }
  return texture;
}

}  // namespace ochre::gfx::png
