#include "ochre/replacement/texture_replacement.h"

#include <xxhash.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/replacement/dds_file.h"
#include "ochre/replacement/pack_loader.h"
#include "ochre/replacement/texture_name.h"
#include "ochre/replacement/texture_pack.h"
#include "ochre/texture/texture_budget.h"
#include "ochre/texture/texture_decode.h"
#include "platform/big_endian.h"

namespace fs = std::filesystem;

namespace ochre::gfx::texture_replacement {
namespace {

constexpr Module Log{"ochre::gfx::texture_replacement"};

// 4 GiB. The shift needs 64 bits, as 4 << 30 is 2^32; the warning in Keep prints it as 4096 MiB.
constexpr u64 kCacheBytes = u64{4} << 30;

struct State {
  TexturePack pack;
  fs::path dumpRoot;  // empty: nothing is dumped
  TextureBudget<RuntimeTextureKey> loaded{kCacheBytes};
  PackLoader loader;
  // Textures of the game that show until their replacement is there; null: nobody uses it any more.
  std::map<RuntimeTextureKey, std::vector<std::weak_ptr<TextureRef>>> standIns;
  std::set<RuntimeTextureKey> failed;  // never tried again
  std::set<RuntimeTextureKey> misses;  // dumped, if that is wanted
  bool warnedOfBudget = false;
  u32 waitedInFrame = 0;
  std::chrono::steady_clock::time_point waitEnd;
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

// Of the entries from the smallest to the largest index in use: games leave anything in the others.
u64 PaletteHash(u32 gxFormat, ArrayRef<u8> indices, ArrayRef<u8> entries) {
  // The first index replaces both. At least one is needed, which find_or_make ensures by turning
  // away levels of size 0.
  u32 smallest = 0xFFFF, largest = 0;
  const auto use = [&](u32 index) {
    smallest = std::min(smallest, index);
    largest = std::max(largest, index);
  };
  if (gxFormat == GX_TF_C14X2) {
    for (size_t i = 0; i < indices.size(); i += 2)
      use(LoadBigEndian<u16>(indices.data() + i) & 0x3FFF);
  } else {
    for (const u8 byte : indices) {
      if (gxFormat == GX_TF_C4) use(byte >> 4);
      use(gxFormat == GX_TF_C4 ? byte & 0xF : byte);
    }
  }
  // The C4 bytes 0x25 and 0x31 hold the indices 2, 5, 3 and 1, so entries 1 to 5 are hashed: 10
  // bytes from offset 2. That takes a palette of at least 12 bytes; a shorter one gives 0, as if
  // there were none.
  if (entries.size() < size_t{largest + 1} * 2) return 0;
  return XXH64(entries.data() + size_t{smallest} * 2, size_t{largest - smallest + 1} * 2, 0);
}

RuntimeTextureKey KeyOf(const TextureShape& shape, ArrayRef<u8> firstLevel,
                        const Palette* palette) {
  return {
      .dataHash = XXH64(firstLevel.data(), firstLevel.size(), 0),
      .tlutHash = palette != nullptr ? PaletteHash(shape.format, firstLevel, palette->entries) : 0,
      .width = shape.width,
      .height = shape.height,
      .hasTlut = is_palette_format(shape.format),
      .format = shape.format};
}

void Keep(State& state, const LoadedPicture& picture) {
  // The entry is there, as find_or_make makes it before it calls Add and nothing else removes it;
  // mapped() below relies on that. Taking it out first ends the wait for this key, whatever comes
  // of the picture.
  const auto standIns = state.standIns.extract(picture.key);
  if (picture.texture == nullptr) {
    state.failed.insert(picture.key);
    return;
  }
  if (!state.loaded.Add(picture.key, picture.texture, picture.bytes)) {
    if (!state.warnedOfBudget) {
      Log.report(OCHRE_LOG_WARNING,
                 "texture_replacement: the textures in use fill {} MiB; the game's own ones are "
                 "shown for the rest",
                 kCacheBytes >> 20);
    }
    state.warnedOfBudget = true;
    return;
  }
  for (const std::weak_ptr<TextureRef>& standIn : standIns.mapped()) {
    if (const TexturePtr texture = standIn.lock()) {
      texture->dropped = true;  // the next draw asks anew
      ++g_droppedTextures;
    }
  }
}

// Small pictures are there at once. All that a frame asks for share the wait.
void WaitALittle(State& state) {
  constexpr std::chrono::milliseconds kWaitPerFrame{4};
  // The first request of a frame sets the end for the later ones: after one at 0 ms, another at 3
  // ms waits 1 ms at most and one at 5 ms not at all.
  if (const u32 frame = current_frame(); state.waitedInFrame != frame) {
    state.waitedInFrame = frame;
    state.waitEnd = std::chrono::steady_clock::now() + kWaitPerFrame;
  }
  state.loader.WaitUntil(state.waitEnd);
  // Brings in what finished during the wait, so that the caller can find it in `loaded`.
  apply_loaded();
}

// As RGBA8, which every editor opens.
void Dump(const State& state, const RuntimeTextureKey& key, ArrayRef<u8> firstLevel,
          const Palette* palette) {
  if (key.hasTlut && palette == nullptr) return;
  const ConvertedTexture image =
      key.hasTlut
          ? convert_texture_palette(key.format, key.width, key.height, 1, firstLevel,
                                    static_cast<GXTlutFmt>(palette->format),
                                    static_cast<u16>(palette->entries.size() / 2), palette->entries)
          : convert_texture(key.format, key.width, key.height, 1, firstLevel);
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
  // `dumps` is left out even while dumping is off: files of earlier runs may lie there, and with
  // that folder below `root` they would count as replacements.
  state.pack = TexturePack(root, dumps);
  Log.report(OCHRE_LOG_INFO, "Indexed {} texture replacements", state.pack.size());
}

void shutdown() { delete std::exchange(s_state, nullptr); }

TexturePtr find_or_make(const TextureShape& shape, ArrayRef<u8> texels, const Palette* palette,
                        const std::function<TexturePtr()>& make) {
  if (s_state == nullptr) return make();
  State& state = *s_state;
  // Nothing to look up and nothing to write, so the hashing is spared.
  if (state.pack.size() == 0 && state.dumpRoot.empty()) return make();
  const std::optional<TileLayout> tile = tile_layout(shape.format);
  const u64 size = tile ? level_bytes(*tile, shape.width, shape.height) : 0;
  // Size 0 means a format without a tile layout or an empty level. Fewer texels than a full level
  // can't give the hash that a file name carries.
  if (size == 0 || texels.size() < size) return make();
  const ArrayRef<u8> firstLevel = texels.first(size);
  const RuntimeTextureKey key = KeyOf(shape, firstLevel, palette);
  const fs::path* path = state.pack.find_replacement_path(key);
  if (path == nullptr) {
    if (!state.dumpRoot.empty() && state.misses.insert(key).second)
      Dump(state, key, firstLevel, palette);
    return make();
  }
  if (TexturePtr known = state.loaded.Find(key)) return known;
  if (state.failed.contains(key)) return make();
  if (state.standIns.try_emplace(key).second) {
    state.loader.Add(key, *path);
    WaitALittle(state);
    if (TexturePtr known = state.loaded.Find(key)) return known;
  }
  TexturePtr texture = make();
  // Looked up again, since the wait may have ended the load: after a failure or with a full budget
  // the entry is gone, and the texture has nothing to wait for.
  const auto waiting = state.standIns.find(key);
  if (waiting != state.standIns.end()) waiting->second.push_back(texture);
  return texture;
}

void apply_loaded() {
  if (s_state == nullptr) return;
  for (const LoadedPicture& picture : s_state->loader.Take()) Keep(*s_state, picture);
}

}  // namespace ochre::gfx::texture_replacement
