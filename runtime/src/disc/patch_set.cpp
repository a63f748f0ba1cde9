/*
 * Reads a patch file and collects the file replacements and the save folder that the player's
 * choices lead to. ReadPatchSet first tests whether the file is for this game, then finds the
 * chosen choice of each option and passes the patches it names to PatchReader, with the parameters
 * that hold there. PatchReader fills in the parameters and sends each host path through
 * PathInRoot, which refuses those that end up outside the set's folder. What can't be used is
 * skipped, while XML that can't be parsed or a wrong version throws.
 */
#include "disc/patch_set.h"

#include <algorithm>
#include <iostream>
#include <map>
#include <pugixml.hpp>
#include <stdexcept>

#include "config/config_places.h"
#include "disc/any_case.h"
#include "disc/file_table.h"
#include "disc/folder_walk.h"

namespace fs = std::filesystem;

namespace {

using Parameters = std::map<std::string, std::string>;

// A name that is already there gets the new value, so the order of the calls decides which one
// holds.
void AddParameters(pugi::xml_node node, Parameters& parameters) {
  for (const pugi::xml_node param : node.children("param")) {
    parameters[param.attribute("name").value()] = param.attribute("value").value();
  }
}

// Puts the values in for {$name}. Values are not searched again, so they can't grow without end.
std::string Expand(std::string_view text, const Parameters& parameters) {
  // With `__region` as "E", "x{$__region}.bin" becomes "xE.bin". A name without a value is
  // replaced by nothing.
  std::string result;
  while (!text.empty()) {
    const size_t start = std::min(text.find("{$"), text.size());
    result += text.substr(0, start);
    text.remove_prefix(start);
    const size_t end = text.find('}');
    // Ends the loop in two cases: no "{$" is left and the text is empty, or one is never closed
    // and stays as it is written.
    if (end == std::string_view::npos) return result.append(text);
    const auto value = parameters.find(std::string(text.substr(2, end - 2)));
    if (value != parameters.end()) result += value->second;
    text.remove_prefix(end + 1);
  }
  return result;
}

// Each attribute or region list that is absent restricts nothing. "game" and "developer" need only
// be a beginning: "ABC" fits the id "ABCE01", whose developer is "01" and whose region is the
// fourth letter, "E". One fitting region is enough.
bool IsForGame(pugi::xml_node id, const PatchSource& source) {
  if (!id) return true;
  const auto differs = [id](const char* name, std::string_view value) {
    const pugi::xml_attribute wanted = id.attribute(name);
    return wanted && !value.starts_with(wanted.value());
  };
  if (differs("game", source.gameId) ||
      differs("developer", std::string_view(source.gameId).substr(4)))
    return false;
  if (id.attribute("disc") && id.attribute("disc").as_uint() != source.disc) return false;
  if (id.attribute("version") && id.attribute("version").as_uint() != source.version) return false;
  const auto regions = id.children("region");
  return regions.empty() || std::ranges::any_of(regions, [&](pugi::xml_node region) {
           return region.attribute("type").value()[0] == source.gameId[3];
         });
}

// The number of the chosen choice, from 1; 0: the option is off.
u32 ChoiceOf(pugi::xml_node section, pugi::xml_node option, pugi::xml_node chosen,
             const PatchSource& source) {
  // Three sources in rising order: the patch file's default, the kept choices, then the selections
  // of this run. Without a default the option starts as off.
  u32 choice = option.attribute("default").as_uint();
  std::string id = option.attribute("id").value();
  // The kept choices must name an option without an id in the same way: section "A" with option
  // "B" is "AB".
  if (id.empty())
    id = std::string(section.attribute("name").value()) + option.attribute("name").value();
  for (const pugi::xml_node kept : chosen.children("option")) {
    if (id == kept.attribute("id").value()) choice = kept.attribute("default").as_uint();
  }
  for (const auto& selection : source.selections) {
    // A selection without an option's name is tried on every option.
    if (!selection.option.empty() && selection.option != option.attribute("name").value()) continue;
    u32 number = 0;
    for (const pugi::xml_node candidate : option.children("choice")) {
      ++number;
      // Naming the third choice gives 3, or 0 when the selection's value is 0. Later selections
      // override earlier ones; a name that no choice has changes nothing.
      if (selection.choice == candidate.attribute("name").value())
        choice = selection.value != 0 ? number : 0;
    }
  }
  return choice;
}

class PatchReader {
 public:
  PatchReader(const PatchSource& source, PatchSet& result) : source_(source), result_(result) {}

  void Add(pugi::xml_node patch, const std::string& root, const Parameters& parameters) {
    // The patch's own root takes the place of the general one and is not appended to it. Only the
    // patch's own has its parameters filled in here.
    const std::string base =
        patch.attribute("root") ? Expand(patch.attribute("root").value(), parameters) : root;
    for (const pugi::xml_node change : patch.children()) {
      const std::string_view kind = change.name();
      if (kind == "file" || kind == "folder") {
        AddFiles(change, kind == "folder", base, parameters);
      } else if (kind == "savegame" && !result_.save) {
        const auto folder = Host(change, base, parameters);
        if (folder) result_.save = {*folder, change.attribute("clone").as_bool(true)};
      } else if (kind == "memory") {
        std::cerr << "[dvd] patch set changes the game's code, which was translated: left out"
                  << std::endl;
      }
    }
  }

 private:
  std::optional<fs::path> Host(pugi::xml_node change, const std::string& base,
                               const Parameters& parameters) {
    // Filled in before the path is tested, so that a ".." inside a parameter's value is tested
    // with it.
    const std::string external = Expand(change.attribute("external").value(), parameters);
    auto path = PathInRoot(source_.root, base, external);
    if (!path)
      std::cerr << "[dvd] patch set names a path outside its folder: \"" << external << "\""
                << std::endl;
    return path;
  }

  void AddFiles(pugi::xml_node change, bool folder, const std::string& base,
                const Parameters& parameters) {
    if (change.attribute("offset").as_uint() != 0 ||
        change.attribute("fileoffset").as_uint() != 0) {
      std::cerr << "[dvd] patch set replaces a part of a file, which is not supported: left out"
                << std::endl;
      return;
    }
    const auto host = Host(change, base, parameters);
    if (!host) return;
    // The set's root goes along because ReplaceFiles bounds its walk by it: links may lead
    // anywhere within the set, not just within the replaced folder. Without attributes, folders
    // are recursive and missing files are not created.
    result_.files.push_back({Expand(change.attribute("disc").value(), parameters), *host,
                             source_.root, folder, change.attribute("recursive").as_bool(true),
                             change.attribute("create").as_bool()});
  }

  const PatchSource& source_;
  PatchSet& result_;
};

}  // namespace

std::optional<fs::path> PathInRoot(const fs::path& root, std::string_view base,
                                   std::string_view path) {
  std::string text(path);
  // A path that starts with a separator counts from the root and skips the base: with base
  // "/sets", "a\b.bin" becomes "/sets/a/b.bin", but "/b.bin" stays as it is.
  if (!text.starts_with('/') && !text.starts_with('\\')) text = std::string(base) + "/" + text;
  std::ranges::replace(text, '\\', '/');
  // With a leading "/" the path would be absolute, and joining it to the root below would drop the
  // root.
  text.erase(0, std::min(text.find_first_not_of('/'), text.size()));

  std::error_code error;
  // The weak form accepts a last part that doesn't exist yet. Links and ".." are resolved, as
  // IsInside compares names only.
  const fs::path canonicalRoot = fs::weakly_canonical(root, error);
  if (error) return std::nullopt;
  const fs::path result =
      fs::weakly_canonical(canonicalRoot / RuntimeConfigFile::PathFromUtf8(text), error);
  if (error || !IsInside(canonicalRoot, result)) return std::nullopt;
  // Once more, as the name that is there may be a link.
  const fs::path found = fs::weakly_canonical(
      FindInAnyCase(canonicalRoot, result.lexically_relative(canonicalRoot)), error);
  if (error || !IsInside(canonicalRoot, found)) return std::nullopt;
  // A folder's name, not "folder/": whoever makes it goes by its parent.
  return found.has_filename() ? found : found.parent_path();
}

PatchSet ReadPatchSet(std::string_view xml, const PatchSource& source) {
  // The nodes below, also those in `patches`, are only handles into these documents, which must
  // outlive them.
  pugi::xml_document document, chosenDocument;
  const pugi::xml_parse_result parsed = document.load_buffer(xml.data(), xml.size());
  if (!parsed) throw std::runtime_error(parsed.description());
  const pugi::xml_node disc = document.child("wiidisc");
  if (disc.attribute("version").as_uint() != 1)
    throw std::runtime_error("It is no patch file of version 1");
  PatchSet result;
  // A file for another game is no error: it gives an empty set.
  if (!IsForGame(disc.child("id"), source)) return result;
  // A broken file of choices counts as none: the defaults hold.
  if (!chosenDocument.load_buffer(source.chosen.data(), source.chosen.size()))
    chosenDocument.reset();

  const Parameters game = {{"__gameid", source.gameId.substr(0, 3)},
                           {"__region", source.gameId.substr(3, 1)},
                           {"__maker", source.gameId.substr(4)}};
  // By id; emplace keeps the first patch when two share one.
  std::map<std::string, pugi::xml_node> patches;
  for (const pugi::xml_node patch : disc.children("patch"))
    patches.emplace(patch.attribute("id").value(), patch);

  PatchReader reader(source, result);
  for (const pugi::xml_node section : disc.child("options").children("section")) {
    for (const pugi::xml_node option : section.children("option")) {
      u32 left = ChoiceOf(section, option, chosenDocument.child("riivolution"), source);
      // From here `left` counts down: with 2, the first choice makes it 1 and is passed over, the
      // second makes it 0 and is used. A number above the count of choices applies nothing.
      if (left == 0) continue;
      for (const pugi::xml_node choice : option.children("choice")) {
        if (--left != 0) continue;
        for (const pugi::xml_node use : choice.children("patch")) {
          const auto patch = patches.find(use.attribute("id").value());
          // A choice may name a patch that the file doesn't have; its other patches still apply.
          if (patch == patches.end()) continue;
          // A fresh copy for each use, so that no value leaks into the next patch. The narrower
          // place overrides the wider: use before choice, choice before option, option before the
          // game's own values.
          Parameters parameters = game;
          AddParameters(option, parameters);
          AddParameters(choice, parameters);
          AddParameters(use, parameters);
          reader.Add(patch->second, disc.attribute("root").value(), parameters);
        }
        break;
      }
    }
  }
  return result;
}
