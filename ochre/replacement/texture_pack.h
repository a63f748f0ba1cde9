// The folder with the player's replacement textures: which files there are, and their pictures.
#pragma once

#include <filesystem>
#include <map>
#include <optional>

#include "ochre/replacement/texture_name.h"
#include "ochre/texture/texture_decode.h"

namespace ochre::gfx::texture_replacement {

class TexturePack {
 public:
  TexturePack() = default;
  // Looks through the folder and all below it, except `excluded`. Files that come later are not
  // seen. Of two files for one texture the first in alphabetical order counts.
  TexturePack(const std::filesystem::path& folder, const std::filesystem::path& excluded);

  size_t size() const { return files_.size(); }
  // The file for a texture of the game, by its exact key. Null: there is none.
  const std::filesystem::path* find_replacement_path(const RuntimeTextureKey& key) const;

 private:
  std::map<RuntimeTextureKey, std::filesystem::path> files_;
};

// The file's picture with the smaller levels that lie beside it ("<name>_mip1.png" and so on), in a
// format that the device can sample. Nothing, after a warning: it can't be used.
std::optional<ConvertedTexture> load_replacement(const std::filesystem::path& path);

}  // namespace ochre::gfx::texture_replacement
