/*
 * Lists the replacement files of a folder tree by texture key and reads single ones into pictures.
 * The constructor walks the tree once and looks at names, not contents; find_replacement_path then
 * looks up a key, the exact one before those with wildcards. load_replacement needs no list: given
 * a path, it reads the picture, checks it against what the device takes, and appends the smaller
 * levels from the files beside it. A smaller level that can't be used costs that level and those
 * after it, not the whole texture.
 */
#include "ochre/replacement/texture_pack.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <vector>

#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "ochre/replacement/dds_file.h"
#include "ochre/replacement/png_file.h"
#include "ochre/texture/texture_factory.h"
#include "ochre/texture/tile_layout.h"

namespace fs = std::filesystem;

namespace ochre::gfx::texture_replacement {
namespace {

constexpr Module Log{"ochre::gfx::texture_replacement"};

constexpr u32 kUsualLargestSide = 16384;

// What can't be read holds nothing.
std::vector<fs::path> SortedEntries(const fs::path& folder) {
  std::vector<fs::path> entries;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error))
    entries.push_back(entry->path());
  // A folder is listed in no set order; sorting makes the choice between two of its files for one
  // key the same on each run.
  std::ranges::sort(entries);
  return entries;
}

std::optional<ConvertedTexture> LoadTextureFile(const fs::path& path) {
  const u32 known = webgpu::g_graphicsConfig.maxTextureSize;
  const u32 largestSide = known != 0 ? known : kUsualLargestSide;
  // A picture that the memory can't hold counts as one that can't be used, instead of letting the
  // exception out.
  try {
    return iequals_ascii(path.extension().string(), ".png") ? png::load_png_file(path, largestSide)
                                                            : dds::load_dds_file(path, largestSide);
  } catch (const std::bad_alloc&) {
    return {};
  }
}

// The levels that follow `base`, as far as they are there and fit.
std::vector<ConvertedTexture> LoadSmallerLevels(const fs::path& path,
                                                const ConvertedTexture& base) {
  std::vector<ConvertedTexture> levels;
  // Stops at the first level that is missing or unfit, as the levels of a texture follow each
  // other without a gap. For a 64x32 "wood.png", "wood_mip1.png" must be 32x16 and "wood_mip2.png"
  // 16x8.
  for (u32 level = 1; level < full_mip_count(base.width, base.height); ++level) {
    const fs::path file = path.parent_path() / fmt::format("{}_mip{}{}", path.stem().string(),
                                                           level, path.extension().string());
    std::error_code error;
    if (!fs::is_regular_file(file, error)) break;
    std::optional<ConvertedTexture> loaded = LoadTextureFile(file);
    if (!loaded) {
      Log.report(OCHRE_LOG_WARNING, "texture_replacement: could not load mip {}", file.string());
      break;
    }
    const u32 width = mip_size(base.width, level), height = mip_size(base.height, level);
    if (loaded->format != base.format || loaded->width != width || loaded->height != height) {
      Log.report(OCHRE_LOG_WARNING, "texture_replacement: expected {}x{} for mip {}, got {}x{}",
                 width, height, file.string(), loaded->width, loaded->height);
      break;
    }
    levels.push_back(std::move(*loaded));
  }
  return levels;
}

void Append(ConvertedTexture& base, const std::vector<ConvertedTexture>& levels) {
  size_t size = base.data.size();
  for (const ConvertedTexture& level : levels) size += level.data.size();
  ByteBuffer all(size);
  u8* out = all.data();
  const auto put = [&out](const ByteBuffer& bytes) {
    std::memcpy(out, bytes.data(), bytes.size());
    out += bytes.size();
  };
  put(base.data);
  for (const ConvertedTexture& level : levels) put(level.data);
  base.data = std::move(all);
  base.mipCount += static_cast<u32>(levels.size());
}

}  // namespace

TexturePack::TexturePack(const fs::path& folder, const fs::path& excluded) {
  // Links may lead back to where they lie.
  std::set<fs::path> seen;
  std::vector<fs::path> waiting{folder};
  while (!waiting.empty()) {
    const fs::path current = std::move(waiting.back());
    waiting.pop_back();
    std::error_code error;
    // Real paths are compared, so a folder reached by two links is read once and a link to a
    // parent can't make the walk endless. An `excluded` that doesn't exist excludes nothing.
    const fs::path real = fs::canonical(current, error);
    if (error || !seen.insert(real).second || fs::equivalent(real, excluded, error)) continue;
    for (const fs::path& entry : SortedEntries(current)) {
      const fs::file_type type = fs::status(entry, error).type();
      if (type == fs::file_type::directory) waiting.push_back(entry);
      // Smaller levels are found through their base by LoadSmallerLevels; a "tex1_" name with
      // "_mip1" would only bring the warning below.
      if (type != fs::file_type::regular || is_sidecar_mip(entry.stem().string())) continue;
      const std::string name = entry.filename().string();
      if (const auto key = parse_replacement_filename(name)) {
        // emplace leaves an earlier file in place: in one folder "X.dds" sorts before "X.png" and
        // wins.
        files_.emplace(*key, entry);
      } else if (iequals_ascii(name.substr(0, 5), "tex1_")) {
        // Files with other names pass silently. The prefix is compared without regard to case, so
        // "TEX1_" is reported too, which the parser refuses.
        Log.report(OCHRE_LOG_WARNING,
                   "texture_replacement: ignoring {}: textures are named "
                   "tex1_<width>x<height>_<hash>_<format>.png or .dds",
                   entry.string());
      }
    }
  }
}

const fs::path* TexturePack::find_replacement_path(const RuntimeTextureKey& key) const {
  // An exact name wins over "$" for the palette, and that over "$" for the data, where the
  // palette's hash must still match. Size and format have no wildcard. Without a palette the
  // second candidate equals the first.
  RuntimeTextureKey anyPalette = key, anyData = key;
  if (key.hasTlut) anyPalette.tlutHash = kAnyPalette;
  anyData.dataHash = kAnyData;
  for (const RuntimeTextureKey& candidate : {key, anyPalette, anyData}) {
    const auto found = files_.find(candidate);
    if (found != files_.end()) return &found->second;
  }
  return nullptr;
}

std::optional<ConvertedTexture> load_replacement(const fs::path& path) {
  std::optional<ConvertedTexture> base = LoadTextureFile(path);
  // With the 4x4 blocks of the BC formats a width of 66 is refused below, as 66 % 4 is 2. The
  // smaller levels aren't held to this.
  const TextureFormatInfo info =
      base ? format_info(base->format) : TextureFormatInfo{1, 1, 1, false};
  // The device takes compressed textures in whole blocks only.
  if (!base || base->width % info.blockWidth != 0 || base->height % info.blockHeight != 0) {
    Log.report(OCHRE_LOG_WARNING, "texture_replacement: failed to load texture {}", path.string());
    return {};
  }
  if (info.compressed && !webgpu::g_bcTexturesSupported) {
    Log.report(OCHRE_LOG_WARNING,
               "texture_replacement: failed to load texture {} due to unsupported format: {}",
               path.string(), static_cast<u32>(base->format));
    return {};
  }
  const std::vector<ConvertedTexture> levels = LoadSmallerLevels(path, *base);
  if (!levels.empty()) Append(*base, levels);
  return base;
}

}  // namespace ochre::gfx::texture_replacement
