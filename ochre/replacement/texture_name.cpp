/*
 * Turns the file names of a pack into texture keys and keys back into names. Parsing splits the
 * stem at underscores and strips the optional parts; four or five must remain, and one that
 * doesn't parse makes the whole name count for nothing. What formatting writes parses back to the
 * same key, so a dumped file can serve as a replacement under its own name.
 */
#include "ochre/replacement/texture_name.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <vector>

namespace ochre::gfx::texture_replacement {
namespace {

// All of `text` as one number, without a sign.
template <class T>
std::optional<T> ParseNumber(std::string_view text, int base) {
  T value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
  // from_chars stops at the first character that isn't a digit, so the end is checked as well:
  // "64a" is no number, and neither is one too large for T.
  if (text.empty() || error != std::errc() || end != text.data() + text.size()) return {};
  return value;
}

// Of a longer run of digits the last 16 count.
std::optional<u64> ParseHash(std::string_view text, u64 any) {
  if (text == "$") return any;
  constexpr std::string_view kDigits = "0123456789abcdefABCDEF";
  if (text.find_first_not_of(kDigits) != text.npos) return {};
  // An empty text passes the digit check above and is refused by ParseNumber.
  return ParseNumber<u64>(text.substr(text.size() - std::min<size_t>(text.size(), 16)), 16);
}

std::vector<std::string_view> Split(std::string_view text) {
  std::vector<std::string_view> parts;
  // The "<=" lets an underscore at the end give an empty last part: "a_" becomes "a" and "".
  for (size_t start = 0; start <= text.size();) {
    const size_t end = std::min(text.find('_', start), text.size());
    parts.push_back(text.substr(start, end - start));
    start = end + 1;
  }
  return parts;
}

constexpr char Lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

}  // namespace

bool iequals_ascii(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, Lower, Lower);
}

bool is_sidecar_mip(std::string_view stem) {
  // In "wood_mip12" this is the "p". A stem of digits alone, or without digits at its end, is no
  // smaller level.
  const size_t last = stem.find_last_not_of("0123456789");
  return last != stem.npos && last + 1 < stem.size() && stem.substr(0, last + 1).ends_with("_mip");
}

std::optional<RuntimeTextureKey> parse_replacement_filename(std::string_view name) {
  const size_t dot = name.rfind('.');
  if (dot == name.npos) return {};
  const std::string_view extension = name.substr(dot), stem = name.substr(0, dot);
  if (!iequals_ascii(extension, ".dds") && !iequals_ascii(extension, ".png")) return {};
  std::vector<std::string_view> parts = Split(stem);
  if (parts.size() < 4 || parts.size() > 6 || parts[0] != "tex1") return {};
  if (parts[2] == "m") parts.erase(parts.begin() + 2);
  const bool arbitrary = parts.back() == "arb";
  if (arbitrary) parts.pop_back();
  // Beside "arb" there is no place for a palette.
  const bool hasPalette = parts.size() == 5 && !arbitrary;
  // Of six parts, tex1_64x32_m_H_5_arb loses two and passes, while tex1_64x32_H_P_9_arb is left
  // with five and is refused.
  if (parts.size() != 4 && !hasPalette) return {};

  const size_t cross = parts[1].find('x');
  if (cross == parts[1].npos) return {};
  const auto width = ParseNumber<u32>(parts[1].substr(0, cross), 10);
  const auto height = ParseNumber<u32>(parts[1].substr(cross + 1), 10);
  const auto data = ParseHash(parts[2], kAnyData);
  const auto palette = hasPalette ? ParseHash(parts[3], kAnyPalette) : u64{0};
  const auto format = ParseNumber<u32>(parts.back(), 10);
  if (!width || !height || !data || !palette || !format) return {};
  return RuntimeTextureKey{*data, *palette, *width, *height, hasPalette, *format};
}

std::string format_replacement_filename(const RuntimeTextureKey& key) {
  const std::string palette = key.hasTlut ? fmt::format("_{:016x}", key.tlutHash) : "";
  return fmt::format("tex1_{}x{}_{:016x}{}_{}.dds", key.width, key.height, key.dataHash, palette,
                     key.format);
}

}  // namespace ochre::gfx::texture_replacement
