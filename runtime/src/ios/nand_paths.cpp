#include "ios/nand_paths.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <ranges>
#include <vector>

#include "config/config_places.h"
#include "diagnostics/player_messages.h"
#include "disc/riivolution.h"
#include "ios/nand_files.h"
#include "ios/nand_log.h"
#include "ios/nand_root.h"
#include "ios/title_identity.h"
#include "platform/atomic_file.h"
#include "platform/process.h"

namespace fs = std::filesystem;

namespace {

std::string Normalise(std::string_view path) {
  std::vector<std::string_view> kept;
  for (const auto part : std::views::split(path, '/')) {
    const std::string_view name(part.begin(), part.end());
    if (name.empty() || name == ".") continue;
    if (name != "..") {
      kept.push_back(name);
    } else if (!kept.empty()) {
      kept.pop_back();
    }
  }
  return fmt::format("/{}", fmt::join(kept, "/"));
}

// Through a temporary name: half a save would be taken for a whole one ever after. The name is this
// process's own, as two starts at once would spoil each other's copy.
std::error_code CloneSaves(const fs::path& from, const fs::path& to) {
  const std::string prefix = to.filename().string() + ".cloning-";
  std::error_code ignored;
  for (const fs::directory_entry& entry : fs::directory_iterator(to.parent_path(), ignored)) {
    const std::string name = entry.path().filename();
    const bool isClone = name.starts_with(prefix);
    if (isClone && !platform::ProcessLives(std::atoi(&name[prefix.size()]))) {
      fs::remove_all(entry.path(), ignored);
    }
  }
  const fs::path unfinished = to.parent_path() / (prefix + std::to_string(platform::ProcessId()));
  std::error_code error = CopyWhole(from, unfinished);
  if (!error) error = platform::MoveReplacing(unfinished, to);
  if (error) fs::remove_all(unfinished, ignored);
  // Another start was first, and copied the same.
  return PathExists(to) ? std::error_code() : error;
}

// A new folder starts with the player's old saves. Later on it is the game's alone: a save that it
// deletes there must not come back.
void PrepareRedirect(const RuntimeRiivolution::SaveRedirect& redirect) {
  const fs::path old = BuildHostNandPath(TitleDataFolder());
  if (redirect.clone && PathExists(old) && !PathExists(redirect.folder)) {
    CreateParentDirectories(redirect.folder);
    if (const std::error_code error = CloneSaves(old, redirect.folder)) {
      LogNandWarning("RiivolutionSave", "WARNING: failed to clone '%s' -> '%s': %s",
                     HostPathText(old).c_str(), HostPathText(redirect.folder).c_str(),
                     error.message().c_str());
      TellPlayer(
          fmt::format("Your saves could not be copied to the patch set's own folder ({}):\n{}\n"
                      "End the game without saving, mend that, and start again.",
                      error.message(), HostPathText(redirect.folder)));
      return;  // without the folder, the next start tries again
    }
  }
  CreateDirectoryPath(redirect.folder);
}

// The folder that replaces the title's data folder. Exists from the first question on.
const std::optional<RuntimeRiivolution::SaveRedirect>& GetRiivolutionSaveRedirect() {
  static const auto& redirect = [&]() -> const auto& {
    const auto& found = RuntimeRiivolution::GetSaveRedirect();
    if (found && !found->folder.empty()) PrepareRedirect(*found);
    return found;
  }
  ();
  return redirect;
}

}  // namespace

fs::path TranslateNandPath(const char* consolePath) {
  if (!consolePath || *consolePath == 0) return {};
  std::string path = consolePath;
  std::ranges::replace(path, '\\', '/');
  if (path.front() != '/') path = TitleDataFolder() + "/" + path;
  path = Normalise(path);

  if (const auto& redirect = GetRiivolutionSaveRedirect()) {
    const std::string data = TitleDataFolder();
    if (path == data) return redirect->folder;
    if (path.starts_with(data + "/")) return redirect->folder / path.substr(data.size() + 1);
  }
  return BuildHostNandPath(path);
}

fs::path BuildHostNandPath(std::string_view consolePath) {
  // Without its first "/": joining an absolute path would drop the root.
  const fs::path relative = fs::path(consolePath).relative_path();
  return relative.empty() ? GetNandBasePath() : GetNandBasePath() / relative;
}

std::string HostPathText(const fs::path& path) { return RuntimeConfigFile::PathToUtf8(path); }
