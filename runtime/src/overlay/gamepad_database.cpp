/*
 * Keeps SDL mapping lines in a text file, one line for each device. Loading cuts the file into
 * trimmed lines, skips blanks and "#" comments, and hands the rest to SDL one by one, so that a
 * bad line is logged and doesn't stop the others. Storing reads the whole file, drops the lines of
 * the same device, appends the new one and replaces the file with the result.
 */
#include "overlay/gamepad_database.h"

#include <SDL3/SDL_error.h>
#include <SDL3/SDL_gamepad.h>

#include <algorithm>
#include <iostream>

#include "config/config_places.h"
#include "platform/atomic_file.h"

namespace controller_mapping_wizard {
namespace {

// Cuts the first line off, without its end.
std::string_view TakeLine(std::string_view& text) {
  // Without a line break find gives npos, which becomes the size: the last line is then the whole
  // rest, and the text ends up empty, which ends the callers' loops.
  const size_t end = std::min(text.find('\n'), text.size());
  const std::string_view line = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return line;
}

std::string_view Trimmed(std::string_view line) {
  constexpr std::string_view kBlanks = " \t\r\n\v\f";
  const size_t first = std::min(line.find_first_not_of(kBlanks), line.size());
  // For a line of blanks only, `first` is the size and the length computed here may wrap around.
  // substr cuts it to what is left, so the result is empty.
  return line.substr(first, line.find_last_not_of(kBlanks) + 1 - first);
}

}  // namespace

std::filesystem::path MappingDbPath() {
  return RuntimeConfigFile::ApplicationDataDirectory() / "gamecontrollerdb.txt";
}

void LoadPersistedMappings() {
  std::string file;
  platform::ReadWholeFile(MappingDbPath(), file);
  int applied = 0;
  for (std::string_view rest = file; !rest.empty();) {
    const std::string line(Trimmed(TakeLine(rest)));
    if (line.empty() || line.front() == '#') continue;
    // SDL returns 1 for a new mapping, 0 for an updated one and -1 for an error, so 0 counts as
    // applied too.
    if (SDL_AddGamepadMapping(line.c_str()) >= 0) {
      ++applied;
      continue;
    }
    std::cerr << "[runtime-config] gamecontrollerdb.txt: rejected mapping: " << line << " ("
              << SDL_GetError() << ")" << std::endl;
  }
  if (applied == 0) return;
  std::cerr << "[runtime-config] gamecontrollerdb.txt: applied " << applied << " custom mapping"
            << (applied == 1 ? "" : "s") << std::endl;
}

std::string WithMapping(std::string_view file, std::string_view line) {
  // The device's id with its comma, so that an id which merely begins another one doesn't match
  // it. The line must contain a comma: without one this is empty, and every present line would be
  // dropped.
  const std::string_view device = line.substr(0, line.find(',') + 1);
  std::string result;
  while (!file.empty()) {
    const std::string_view present = TakeLine(file);
    if (!present.starts_with(device)) result.append(present) += '\n';
  }
  return result.append(line) += '\n';
}

bool StoreMapping(const std::string& line) {
  const std::filesystem::path path = MappingDbPath();
  std::error_code error;
  std::filesystem::create_directories(path.parent_path(), error);
  std::string file;
  const std::error_code unread = platform::ReadWholeFile(path, file);
  // What can't be read must not be replaced: it holds the player's other controllers.
  if (unread && unread != std::errc::no_such_file_or_directory) return false;
  // ReplaceFile's result is true when there is an error, hence the negation. A folder that
  // couldn't be created above shows up here as well.
  return !platform::ReplaceFile(path, WithMapping(file, line));
}

}  // namespace controller_mapping_wizard
