// The letters, drawn as rounded strokes: 16 by 16 texels each, 16 to a row, in the order of
// kGlyphs.
#include <algorithm>
#include <cstring>

#include "tool/art/art.h"
#include "tool/art/texture_encoding.h"

namespace {

// A glyph's strokes on a grid 4 wide and 6 high, y down. Digits are points (x, y); a blank lifts
// the pen.
struct Glyph {
  char letter;
  const char* strokes;
};

// A glyph's position here is its cell number in the texture. The image has room for 64 cells, and
// a letter must be below 128 because it indexes the cell table.
constexpr Glyph kGlyphs[] = {
    {' ', ""},
    {'A', "062046 1434"},
    {'B', "0600304142330333 33444536 0636"},
    {'C', "4130100105163645"},
    {'D', "060030414536 0636"},
    {'E', "40000646 0333"},
    {'F', "400006 0333"},
    {'G', "41301001051636454323"},
    {'H', "0006 4046 0343"},
    {'I', "2026 1030 1636"},
    {'J', "40453616 1605"},
    {'K', "0006 400346"},
    {'L', "000646"},
    {'M', "0600234046"},
    {'N', "06004640"},
    {'O', "10304145361605011030"},
    {'P', "0600304142330333"},
    {'Q', "103041453616050110 2446"},
    {'R', "0600304142330333 2346"},
    {'S', "413010010213334445361605"},
    {'T', "0040 2026"},
    {'U', "000516364540"},
    {'V', "002640"},
    {'W', "0016233640"},
    {'X', "0046 4006"},
    {'Y', "002340 2326"},
    {'Z', "00400646"},
    {'0', "103041453616050110"},
    {'1', "112026 1636"},
    {'2', "011030414206 0646"},
    {'3', "011030414233 13334445361605"},
    {'4', "36300444"},
    {'5', "40000233444536 361605"},
    {'6', "3010010516364544331304"},
    {'7', "004016"},
    {'8', "103041423313020110 133344453616050413"},
    {'9', "4233130201103041453616"},
    {'.', "2626"},
    {',', "2617"},
    {':', "2222 2525"},
    {'!', "2024 2626"},
    {'?', "01103041422324 2626"},
    {'-', "1333"},
    {'+', "2125 0343"},
    {'/', "4006"},
    {'\'', "2021"},
    {'(', "30111536"},
    {')', "10313516"},
};

constexpr u32 kCell = 16;
constexpr u32 kCellsInRow = 16;
constexpr f32 kPen = 1.15f;  // half the stroke's width, in texels

// Projects the point onto the stroke and clamps to its ends, which gives round caps. A stroke of
// no length takes t = 0, so "2626" draws a dot instead of dividing by zero.
f32 DistanceToStroke(f32 x, f32 y, f32 x0, f32 y0, f32 x1, f32 y1) {
  const f32 dx = x1 - x0, dy = y1 - y0;
  const f32 length = dx * dx + dy * dy;
  const f32 t =
      length > 0 ? std::clamp(((x - x0) * dx + (y - y0) * dy) / length, 0.0f, 1.0f) : 0.0f;
  return std::hypot(x - x0 - t * dx, y - y0 - t * dy);
}

// The light at one point depends on the nearest stroke only, so crossing strokes don't add up.
// Grid columns 0 to 4 land on texels 3.5 to 12.5 and rows 0 to 6 on 2.5 to 13, which leaves a
// margin in the cell.
f32 Coverage(const Glyph& glyph, f32 x, f32 y) {
  f32 nearest = 100;
  const auto place = [](char digit, f32 origin, f32 step) {
    return origin + static_cast<f32>(digit - '0') * step;
  };
  const size_t length = std::strlen(glyph.strokes);
  for (size_t i = 0; i + 3 < length;) {
    const char* points = glyph.strokes + i;
    // Here the current point is the last before a blank: its two digits and the blank are skipped.
    // In "062046 1434" this happens at index 4, and the next stroke starts at 7.
    if (points[2] == ' ') {
      i += 3;
      continue;
    }
    nearest = std::min(
        nearest,
        DistanceToStroke(x, y, place(points[0], 3.5f, 2.25f), place(points[1], 2.5f, 1.75f),
                         place(points[2], 3.5f, 2.25f), place(points[3], 2.5f, 1.75f)));
    // Moves on by one point, not two, so that the end of this stroke is the start of the next.
    i += 2;
  }
  // Full light up to 0.65 texels from the stroke's middle, none from 1.65: a ramp one texel wide
  // smooths the edge.
  return std::clamp(kPen + 0.5f - nearest, 0.0f, 1.0f);
}

}  // namespace

void AddFont(AssetPack& pack) {
  Image image(kCellsInRow * kCell, 4 * kCell);
  // Characters without a glyph keep cell 0, which is the blank because it comes first in kGlyphs.
  std::vector<u8> cells(128);  // letter -> cell
  for (u32 cell = 0; cell < std::size(kGlyphs); ++cell) {
    cells[static_cast<u8>(kGlyphs[cell].letter)] = static_cast<u8>(cell);
    for (u32 y = 0; y < kCell; ++y) {
      for (u32 x = 0; x < kCell; ++x) {
        const f32 light =
            Coverage(kGlyphs[cell], static_cast<f32>(x) + 0.5f, static_cast<f32>(y) + 0.5f);
        image.At(cell % kCellsInRow * kCell + x, cell / kCellsInRow * kCell + y) = {light, light,
                                                                                    light, light};
      }
    }
  }
  pack.Add("FontTexture", EncodeI4(image));
  pack.Add("FontCells", cells);
}
