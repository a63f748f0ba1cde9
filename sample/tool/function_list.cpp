/*
 * Parses the list line by line: the first word picks the kind of record, and a line read in full
 * is stored. Whatever falls through, be it an unknown kind, a missing field or an address that
 * isn't a multiple of four, ends in the same exception.
 */
#include "tool/function_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <sstream>
#include <stdexcept>

FunctionList ReadFunctionList(const std::filesystem::path& file) {
  std::ifstream input(file);
  if (!input) throw std::runtime_error(fmt::format("cannot read {}", file.string()));

  FunctionList list;
  std::string line;
  for (int number = 1; std::getline(input, line); ++number) {
    std::istringstream words(line);
    std::string kind;
    if (!(words >> kind) || kind.starts_with('#')) continue;
    if (kind == "function") {
      GuestFunction function{};
      // Both numbers are hexadecimal, the mask included.
      words >> std::hex >> function.address >> function.savedFprs >> function.name;
      if (words && function.address % 4 == 0) {
        list.functions.push_back(function);
        continue;
      }
    } else if (kind == "module") {
      ModuleFunction function{};
      // The module's number is decimal, as std::hex comes only after it.
      words >> function.module >> std::hex >> function.address >> function.name;
      if (words && function.address % 4 == 0) {
        list.moduleFunctions.push_back(function);
        continue;
      }
    } else if (kind == "text") {
      GuestText text{};
      words >> text.name >> std::ws;
      // Takes the rest of the line, spaces included; a text without words fails here.
      if (std::getline(words, text.words)) {
        list.texts.push_back(text);
        continue;
      }
    }
    throw std::runtime_error(fmt::format("{}:{}: not understood", file.string(), number));
  }

  std::ranges::sort(list.functions, {}, &GuestFunction::address);
  // Compares neighbours only, hence the sort first.
  const auto twice = std::ranges::adjacent_find(list.functions, {}, &GuestFunction::address);
  if (twice != list.functions.end()) {
    throw std::runtime_error(fmt::format("{}: {:08X} stands twice", file.string(), twice->address));
  }
  return list;
}
