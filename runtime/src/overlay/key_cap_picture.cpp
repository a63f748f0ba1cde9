/*
 * Paints a rounded key cap with centred lines of text into an RGBA pixel buffer. The cap's shape
 * comes from a distance function, and the letters are rendered by FreeType. KeyCapPainter first
 * looks for a font size at which all lines fit and gives up before painting if there is none. Then
 * fill, rim and letters are blended over each other in that order. The chosen size stays set in
 * the font face, so fitting has to come before drawing text.
 */
#include "overlay/key_cap_picture.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace KelvaneKeyIcons {
namespace {

struct Color {
  f32 red, green, blue, alpha;
};
constexpr Color kFill{0x1C / 255.0f, 0x20 / 255.0f, 0x28 / 255.0f, 0xEB / 255.0f};
constexpr Color kRim{0xEC / 255.0f, 0xF0 / 255.0f, 0xF8 / 255.0f, 1};
constexpr Color kText{1, 1, 1, 1};

// Colours are stored without being multiplied by alpha. The buffer starts as zeros, so untouched
// pixels are fully transparent.
class Canvas {
 public:
  Canvas(u32 width, u32 height) : width_(width), pixels_(u64{width} * height * 4) {}

  // Over what is there; `coverage` is the covered part of the pixel.
  void Blend(u32 x, u32 y, const Color& color, f32 coverage) {
    // There is no check of the range: x and y have to lie inside the canvas.
    u8* pixel = &pixels_[(u64{y} * width_ + x) * 4];
    const f32 alpha = color.alpha * std::clamp(coverage, 0.0f, 1.0f);
    // What the old pixel still contributes. White at half coverage over opaque black gives alpha
    // 0.5, below 0.5 and sum 1, so each channel becomes 127.5, rounded to 128, and the pixel stays
    // opaque.
    const f32 below = static_cast<f32>(pixel[3]) / 255 * (1 - alpha);
    const f32 sum = alpha + below;
    // Nothing old and nothing new: the division by sum below would be by zero.
    if (sum <= 0) return;
    const auto mix = [&](u8& channel, f32 value) {
      channel = static_cast<u8>(
          std::lround((value * 255 * alpha + static_cast<f32>(channel) * below) / sum));
    };
    mix(pixel[0], color.red);
    mix(pixel[1], color.green);
    mix(pixel[2], color.blue);
    pixel[3] = static_cast<u8>(std::lround(sum * 255));
  }
  std::vector<u8> TakePixels() { return std::move(pixels_); }

 private:
  const u32 width_;
  std::vector<u8> pixels_;
};

// The key's edge, within the margin around it.
struct Cap {
  f32 margin, width, height, radius, rim;

  // A 128 by 128 image gets a margin of 7.68, a cap of 112.64 pixels, a radius of about 24.8 and a
  // rim of 4.48. The rim never gets thinner than 2 pixels, so it stays visible on small images.
  Cap(u32 imageWidth, u32 imageHeight) {
    const f32 smaller = static_cast<f32>(std::min(imageWidth, imageHeight));
    margin = 0.06f * smaller;
    width = static_cast<f32>(imageWidth) - 2 * margin;
    height = static_cast<f32>(imageHeight) - 2 * margin;
    radius = 0.22f * std::min(width, height);
    rim = std::max(0.035f * smaller, 2.0f);
  }
  // Below 0 inside.
  f32 DistanceToEdge(f32 x, f32 y) const {
    // dx and dy are measured from the inner rectangle whose corners are the centres of the
    // rounding. Past both of them the distance is round, elsewhere straight. In the middle of the
    // 128 pixel cap both are about -31.5, which less the radius gives -56.3, half the cap's width.
    const f32 dx = std::abs(x - margin - width / 2) - width / 2 + radius;
    const f32 dy = std::abs(y - margin - height / 2) - height / 2 + radius;
    return std::hypot(std::max(dx, 0.0f), std::max(dy, 0.0f)) + std::min(std::max(dx, dy), 0.0f) -
           radius;
  }
};

void DrawCap(Canvas& canvas, u32 width, u32 height, const Cap& cap) {
  for (u32 y = 0; y < height; ++y) {
    for (u32 x = 0; x < width; ++x) {
      const f32 distance =
          cap.DistanceToEdge(static_cast<f32>(x) + 0.5f, static_cast<f32>(y) + 0.5f);
      // A pixel whose centre lies on the edge is half covered, and half a pixel further in fully,
      // which smooths the outline. The rim is centred on the edge, so half of it lies outside the
      // fill, and it is blended second to cover the fill's border.
      canvas.Blend(x, y, kFill, 0.5f - distance);
      canvas.Blend(x, y, kRim, 0.5f + cap.rim / 2 - std::abs(distance));
    }
  }
}

// The letters of valid UTF-8, as names of keys are.
std::u32string Letters(const std::string& text) {
  std::u32string letters;
  for (const char each : text) {
    const u8 byte = static_cast<u8>(each);
    // A continuation byte adds its six bits to the letter begun before. The arrow U+2191 comes as
    // E2 86 91: 2, then 0x86, then 0x2191.
    if ((byte & 0xC0) == 0x80 && !letters.empty()) {
      letters.back() = letters.back() << 6 | (byte & 0x3F);
    } else {
      letters += byte < 0x80   ? byte
                 : byte < 0xE0 ? byte & 0x1F
                 : byte < 0xF0 ? byte & 0x0F
                               : byte & 7;
    }
  }
  return letters;
}

constexpr f32 kUnits = 64;  // of the font library, in a pixel

}  // namespace

// Owns both FreeType handles. The face must go first, because closing the library also frees the
// faces that are still open in it.
struct KeyCapPainter::Font {
  FT_Library library = nullptr;
  FT_Face face = nullptr;

  ~Font() {
    FT_Done_Face(face);
    FT_Done_FreeType(library);
  }
  void SetSize(f32 pixels) {
    // A width of 0 means the same as the height, and at 72 dots per inch a point is one pixel.
    FT_Set_Char_Size(face, 0, static_cast<FT_F26Dot6>(std::lround(pixels * kUnits)), 72, 72);
  }
  f32 LineHeight() const {
    // FreeType's descender is negative below the baseline, so subtracting it adds its depth.
    return static_cast<f32>(face->size->metrics.ascender - face->size->metrics.descender) / kUnits;
  }
  f32 Width(const std::string& text) const {
    FT_Pos width = 0;
    for (const char32_t letter : Letters(text)) {
      // Letters that can't be loaded count as no width. Draw skips them in the same way, so the
      // text stays centred.
      if (FT_Load_Char(face, letter, FT_LOAD_DEFAULT) == 0) width += face->glyph->advance.x;
    }
    return static_cast<f32>(width) / kUnits;
  }
  // False: it would have to be illegibly small.
  bool Fit(std::span<const std::string> lines, f32 size, f32 width, f32 height) {
    constexpr f32 kSmallest = 6, kStep = 0.92f;
    // Shrinks by 8 percent a step, as 20, 18.4, 16.9, and leaves the first size that fits set for
    // Draw.
    for (; size >= kSmallest; size *= kStep) {
      SetSize(size);
      const auto fits = [&](const std::string& line) { return Width(line) <= width; };
      if (LineHeight() <= height && std::ranges::all_of(lines, fits)) return true;
    }
    return false;
  }
  void Draw(Canvas& canvas, const std::string& text, f32 centerX, f32 centerY) const {
    f32 x = centerX - Width(text) / 2;
    const f32 ascender = static_cast<f32>(face->size->metrics.ascender) / kUnits;
    // With an ascender of 15, a descender of -5 and a centre at 64, the baseline is at 64 - 10 +
    // 15 = 69.
    const s32 baseline = static_cast<s32>(std::lround(centerY - LineHeight() / 2 + ascender));
    for (const char32_t letter : Letters(text)) {
      if (FT_Load_Char(face, letter, FT_LOAD_RENDER) != 0) continue;
      const FT_GlyphSlot glyph = face->glyph;
      const s32 left = static_cast<s32>(std::lround(x)) + glyph->bitmap_left;
      const s32 top = baseline - glyph->bitmap_top;
      for (u32 row = 0; row < glyph->bitmap.rows; ++row) {
        // A bitmap row can take more bytes than it has pixels, so rows are found by pitch and not
        // by width.
        const u8* coverage = glyph->bitmap.buffer + static_cast<s64>(row) * glyph->bitmap.pitch;
        for (u32 column = 0; column < glyph->bitmap.width; ++column) {
          canvas.Blend(static_cast<u32>(left) + column, static_cast<u32>(top) + row, kText,
                       static_cast<f32>(coverage[column]) / 255);
        }
      }
      // x keeps its fraction and is rounded anew for each letter, so rounding errors don't add up
      // along the line.
      x += static_cast<f32>(glyph->advance.x) / kUnits;
    }
  }
};

KeyCapPainter::KeyCapPainter(const std::filesystem::path& font) : font_(std::make_unique<Font>()) {
  if (FT_Init_FreeType(&font_->library) != 0 ||
      FT_New_Face(font_->library, font.c_str(), 0, &font_->face) != 0) {
    // When this throws, the finished member font_ is still destroyed, which releases whatever had
    // been opened.
    throw std::runtime_error("the font \"" + font.string() + "\" can't be used");
  }
}
// Defined here because unique_ptr needs the complete Font to delete it.
KeyCapPainter::~KeyCapPainter() = default;

std::vector<u8> KeyCapPainter::Draw(u32 width, u32 height, std::span<const std::string> lines) {
  const Cap cap(width, height);
  // At least one line is needed. On the 128 pixel cap one line gets about 94.6 pixels and two get
  // 47.3 each.
  const f32 lineHeight = 0.84f * cap.height / static_cast<f32>(lines.size());
  const f32 size = std::min(0.6f * static_cast<f32>(height), 0.8f * lineHeight);
  if (!font_->Fit(lines, size, 0.84f * cap.width, lineHeight)) return {};
  Canvas canvas(width, height);
  DrawCap(canvas, width, height, cap);
  // The centre of the first line, so that the block as a whole is centred: two lines of 47.3 in
  // 128 pixels lie at about 40.3 and 87.7.
  f32 y = (static_cast<f32>(height) - lineHeight * static_cast<f32>(lines.size() - 1)) / 2;
  for (const std::string& line : lines) {
    font_->Draw(canvas, line, static_cast<f32>(width) / 2, y);
    y += lineHeight;
  }
  return canvas.TakePixels();
}

}  // namespace KelvaneKeyIcons
