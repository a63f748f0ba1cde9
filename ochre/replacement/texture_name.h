// How the file names of a texture pack tell which texture of the game they replace:
//
//   tex1_<width>x<height>[_m]_<hash>[_<palette hash>]_<format>[_arb].png    or .dds
//
// The hashes are XXH64 of the texture's largest level and of its palette, in hexadecimal digits;
// "$" stands for any. "m" and "arb" are accepted for the sake of existing packs and say nothing.
#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>

#include "platform/types.h"

namespace ochre::gfx::texture_replacement {

inline constexpr u64 kAnyData = 0xFFFFFFFFFFFFFFFF;
inline constexpr u64 kAnyPalette = 0xFFFFFFFFFFFFFFFE;

struct RuntimeTextureKey {
  u64 dataHash = 0;
  u64 tlutHash = 0;
  u32 width = 0;
  u32 height = 0;
  bool hasTlut = false;  // a colour-indexed texture
  u32 format = 0;        // GXTexFmt

  auto operator<=>(const RuntimeTextureKey&) const = default;
};

// Nothing: the file replaces no texture.
std::optional<RuntimeTextureKey> parse_replacement_filename(std::string_view name);
// Of an exact key, ending in ".dds".
std::string format_replacement_filename(const RuntimeTextureKey& key);

// Whether the name without its extension ends in "_mip" and a number: a smaller level of another
// file.
bool is_sidecar_mip(std::string_view stem);

bool iequals_ascii(std::string_view a, std::string_view b);

}  // namespace ochre::gfx::texture_replacement
