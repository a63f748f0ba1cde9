/*
 * Sorts out failed host writes: success and the errors listed here are dropped, and others are
 * remembered by file and error number, so that a repeat stays silent.
 */
#include "ios/unsaved.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "diagnostics/player_messages.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"

namespace {

constexpr std::errc kTheGamesOwn[] = {
    std::errc::no_such_file_or_directory,
    std::errc::file_exists,
    std::errc::is_a_directory,
    std::errc::not_a_directory,
    std::errc::directory_not_empty,
    std::errc::invalid_argument,
    std::errc::bad_file_descriptor,
};

}  // namespace

void ReportUnsaved(const std::filesystem::path& file, std::error_code reason) {
  const auto isReason = [&](std::errc own) { return reason == own; };
  if (!reason || std::ranges::any_of(kTheGamesOwn, isReason)) return;
  static auto& reported = *new std::set<std::pair<std::filesystem::path, int>>;
  // Has to be read before the insertion below, after which the set isn't empty even for the first
  // report.
  const bool isFirst = reported.empty();
  if (!reported.emplace(file, reason.value()).second) return;
  const std::string name = HostPathText(file), why = reason.message();
  LogNandError("NandSave", "'%s' can't be written: %s", name.c_str(), why.c_str());
  if (isFirst) TellPlayer(fmt::format("The game can't save: {}\n{}", why, name));
}
