#include "ochre/replacement/texture_replacement.h"

#include <xxhash.h>

#include <filesystem>
#include <set>
#include <utility>

#include "ochre/core/config.h"
#include "ochre/core/log.h"
#include "ochre/replacement/dds_file.h"
#include "ochre/replacement/texture_name.h"
#include "ochre/replacement/texture_pack.h"
#include "ochre/texture/texture_budget.h"
#include "ochre/texture/texture_decode.h"
#include "ochre/texture/texture_factory.h"

namespace fs = std::filesystem;

namespace ochre::gfx::texture_replacement {
namespace {

constexpr Module Log{"ochre::gfx::texture_replacement"};

constexpr u64 kCacheBytes = u64{4} << 30;

struct State {
  TexturePack pack;
  fs::path dumpRoot;  // empty: nothing is dumped
  TextureBudget<RuntimeTextureKey> loaded{kCacheBytes};
  std::set<RuntimeTextureKey> failed;  // never tried again
  std::set<RuntimeTextureKey> misses;  // dumped, if that is wanted
  bool warnedOfBudget = false;
};
// Null while replacements are off.
State* s_state = nullptr;

bool CreateFolder(const fs::path& folder) {
  std::error_code error;
  fs::create_directories(folder, error);
  if (!error) return true;
  Log.report(OCHRE_LOG_WARNING, "texture_replacement: could not create {}: {}", folder.string(),
             error.message());
  return false;
}

RuntimeTextureKey KeyOf(const TextureShape& shape, ArrayRef<u8> firstLevel) {
  return {.dataHash = XXH64(firstLevel.data(), firstLevel.size(), 0),
          .width = shape.width,
          .height = shape.height,
          .hasTlut = is_palette_format(shape.format),
          .format = shape.format};
}

TexturePtr Load(State& state, const RuntimeTextureKey& key, const fs::path& path) {
  const std::optional<ConvertedTexture> image = load_replacement(path);
  if (!image) {
    state.failed.insert(key);
    return nullptr;
  }
  const TexturePtr texture =
      new_host_texture_2d(image->width, image->height, image->mipCount, image->format,
                          fmt::format("TextureReplacement {}", format_replacement_filename(key)));
  texture->isReplacement = true;
  if (!state.loaded.Add(key, texture, image->data.size())) {
    if (!state.warnedOfBudget) {
      Log.report(OCHRE_LOG_WARNING,
                 "texture_replacement: the textures in use fill {} MiB; the game's own ones are "
                 "shown for the rest",
                 kCacheBytes >> 20);
    }
    state.warnedOfBudget = true;
    return nullptr;
  }
  write_texture(*texture, image->data);
  return texture;
}

// As RGBA8, which every editor opens.
void Dump(const State& state, const RuntimeTextureKey& key, ArrayRef<u8> firstLevel) {
  if (key.hasTlut) return;
  const ConvertedTexture image = convert_texture(key.format, key.width, key.height, 1, firstLevel);
  if (image.data.empty()) return;
  dds::write_rgba8_dds(state.dumpRoot / format_replacement_filename(key), key.width, key.height,
                       image.data);
}

}  // namespace

void initialize() {
  if (!g_config.textureReplacements) return;
  const fs::path root = fs::path(g_config.configPath) / "texture_replacements";
  const fs::path dumps = fs::path(g_config.cachePath) / "texture_dumps";
  if (!CreateFolder(root)) return;
  s_state = new State;
  State& state = *s_state;
  if (g_config.textureDumps && CreateFolder(dumps)) state.dumpRoot = dumps;
  state.pack = TexturePack(root, dumps);
  Log.report(OCHRE_LOG_INFO, "Indexed {} texture replacements", state.pack.size());
}

void shutdown() { delete std::exchange(s_state, nullptr); }

TexturePtr find_replacement(const TextureShape& shape, ArrayRef<u8> texels) {
  if (s_state == nullptr) return nullptr;
  State& state = *s_state;
  if (state.pack.size() == 0 && state.dumpRoot.empty()) return nullptr;
  const std::optional<TileLayout> tile = tile_layout(shape.format);
  const u64 size = tile ? level_bytes(*tile, shape.width, shape.height) : 0;
  if (size == 0 || texels.size() < size) return nullptr;
  const ArrayRef<u8> firstLevel = texels.first(size);
  const RuntimeTextureKey key = KeyOf(shape, firstLevel);
  if (const fs::path* path = state.pack.find_replacement_path(key)) {
    if (TexturePtr known = state.loaded.Find(key)) return known;
    return state.failed.contains(key) ? nullptr : Load(state, key, *path);
  }
  if (!state.dumpRoot.empty() && state.misses.insert(key).second) Dump(state, key, firstLevel);
  return nullptr;
}

}  // namespace ochre::gfx::texture_replacement
