/*
 * Collects the patch sets of the overlay roots and of the mod registration, once per process, into
 * one shared PatchSet. LoadAll reads the game's identity from guest memory, walks the roots in
 * order and hands each XML file to Load, which appends its replacements. LoadedPatches and
 * GetSaveRedirect go through RiivoInitialize first, so their callers don't see a half-filled set.
 * Order carries meaning: later replacements win, while the first save redirect stays.
 */
#include "disc/riivolution.h"

#include <algorithm>
#include <iostream>
#include <mutex>

#include "config/config_places.h"
#include "config/user_config.h"
#include "disc/any_case.h"
#include "disc/file_table.h"
#include "disc/loaded_patches.h"
#include "embedded_image.h"
#include "guest_memory.h"
#include "platform/atomic_file.h"

namespace fs = std::filesystem;

namespace {

PatchSet& Patches() {
  static PatchSet& patches = *new PatchSet;  // read by threads that may outlive main
  return patches;
}

// A root named twice keeps its first place. Paths are compared as written, so two spellings of one
// folder count as two roots.
void AddRoot(std::vector<fs::path>& roots, const fs::path& root) {
  std::error_code error;
  if (root.empty() || std::ranges::find(roots, root) != roots.end()) return;
  if (fs::is_directory(root, error)) {
    roots.push_back(root);
  } else {
    std::cerr << "[dvd] overlay root is no folder: \"" << RuntimeConfigFile::PathToUtf8(root)
              << "\"" << std::endl;
  }
}

std::vector<fs::path> OverlayRoots() {
  std::vector<fs::path> roots;
  const RuntimeUserConfig& config = RuntimeConfigFile::Get();
  const bool isModDistribution = RuntimeProduct::Active().id == 1;
  if (isModDistribution) {
    AddRoot(roots, RuntimeConfigFile::ResolveRelativeToConfig(config.tinselback_root.Value()));
  }
  for (const std::string& root : config.overlay_roots.Value()) {
    AddRoot(roots, RuntimeConfigFile::ResolveRelativeToConfig(root));
  }
  // Registered roots come last, so their files win over those of the configured roots. One that
  // the configuration already names keeps its earlier rank.
  for (const fs::path& root : RecompMod::DvdOverlayRoots()) AddRoot(roots, root);
  if (isModDistribution && roots.empty()) {
    std::cerr
        << "[dvd] WARNING: there is no overlay root, so none of the disc's files are replaced. "
           "Set "
        << config.tinselback_root.Place() << std::endl;
  }
  return roots;
}

// Adds what this file asks for. A file that can't be used costs only itself.
void Load(const fs::path& file, PatchSource& source) {
  const std::string name = RuntimeConfigFile::PathToUtf8(file);
  std::string text;
  if (const std::error_code error = platform::ReadWholeFile(file, text)) {
    std::cerr << "[dvd] patch set \"" << name << "\": " << error.message() << std::endl;
    return;
  }
  try {
    // Parsed in full before anything is added: a file that throws leaves the shared set as it was.
    PatchSet set = ReadPatchSet(text, source);
    if (set.files.empty() && !set.save) return;
    std::cerr << "[dvd] patch set \"" << name << "\" replacements=" << set.files.size()
              << " save_redirect=" << (set.save ? "true" : "false") << std::endl;
    PatchSet& all = Patches();
    std::ranges::move(set.files, std::back_inserter(all.files));
    if (!all.save) all.save = std::move(set.save);
  } catch (const std::exception& error) {
    std::cerr << "[dvd] patch set \"" << name << "\" is not usable: " << error.what() << std::endl;
  }
}

void LoadAll() {
  PatchSource source;
  for (u32 i = 0; i < 6; ++i) source.gameId += static_cast<char>(Memory::Read8(0x80000000 + i));
  source.disc = Memory::Read8(0x80000006);
  source.version = Memory::Read8(0x80000007);

  for (const fs::path& root : OverlayRoots()) {
    const fs::path folder = FindInAnyCase(root, "riivolution");
    source.root = root;
    // No such file: the defaults hold.
    const fs::path choices = fs::path("config") / (source.gameId.substr(0, 4) + ".xml");
    // Four of the six letters name the choices: for the ID ABCDEF that is config/ABCD.xml.
    platform::ReadWholeFile(FindInAnyCase(folder, choices), source.chosen);
    std::vector<fs::path> files;
    std::error_code error;
    // A folder that can't be opened sets the error, and the loop ends before its first round.
    for (auto i = fs::directory_iterator(folder, error); !error && i != fs::directory_iterator();
         i.increment(error)) {
      if (SameDiscName(i->path().extension().string(), ".xml")) files.push_back(i->path());
    }
    // Directories are listed in no fixed order. Without sorting, which of two files wins could
    // differ between machines.
    std::ranges::sort(files);
    for (const fs::path& file : files) Load(file, source);
  }

  if (const fs::path file = RuntimeConfigFile::PathFromUtf8(RecompMod::RiivolutionXml());
      !file.empty()) {
    // The root is one level above a folder called riivolution, else the folder itself:
    // mods/riivolution/a.xml and mods/a.xml both get the root mods.
    const fs::path folder = file.parent_path();
    const bool isInRoot = SameDiscName(folder.filename().string(), "riivolution");
    source.root = isInRoot ? folder.parent_path() : folder;
    // What was chosen in the last overlay root must not decide about this file.
    source.chosen.clear();
    source.selections = RecompMod::RiivolutionOptionSelections();
    Load(file, source);
  }
}

}  // namespace

void RiivoInitialize() {
  static std::once_flag once;
  // Other threads wait here until the load is done. The load itself uses Patches() and not
  // LoadedPatches(), since call_once can't be entered again from its own call.
  std::call_once(once, LoadAll);
}

const PatchSet& LoadedPatches() {
  RiivoInitialize();
  return Patches();
}

const std::optional<RuntimeRiivolution::SaveRedirect>& RuntimeRiivolution::GetSaveRedirect() {
  return LoadedPatches().save;
}
