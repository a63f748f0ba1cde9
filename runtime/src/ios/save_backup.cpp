#include "ios/save_backup.h"

#include <fmt/chrono.h>

#include <set>
#include <string>

#include "config/config_places.h"
#include "diagnostics/player_messages.h"
#include "ios/nand_files.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "ios/unsaved.h"
#include "platform/atomic_file.h"

namespace fs = std::filesystem;

namespace {

// What the file held when the game emptied it last.
fs::path Copy(const fs::path& file) {
  std::error_code ignored;  // a game may name no file at all
  return RuntimeConfigFile::ApplicationDataDirectory() / "NAND backup" /
         fs::absolute(file, ignored).relative_path();
}

// Lies beside the copy from before the game empties the file until it is settled.
fs::path Mark(const fs::path& file) { return Copy(file) += ".unfinished"; }

// Where the copy goes when that doesn't happen. The name is made of the mark's time, so that it
// stays the same as long as the mark is there.
fs::path LastingCopy(const fs::path& file) {
  std::error_code ignored;
  const auto emptied = std::chrono::file_clock::to_sys(fs::last_write_time(Mark(file), ignored));
  const std::time_t seconds = std::chrono::system_clock::to_time_t(
      std::chrono::time_point_cast<std::chrono::system_clock::duration>(emptied));
  return Copy(file) += fmt::format("_{:%Y%m%d_%H%M%S}", fmt::gmtime(seconds));
}

// Files that this run has emptied and may still be about to write.
std::set<fs::path>& InHand() {
  static auto& files = *new std::set<fs::path>;
  return files;
}

void TellOnce(const fs::path& file, const fs::path& copy) {
  static auto& told = *new std::set<fs::path>;
  if (!told.insert(copy).second) return;
  const std::string name = HostPathText(file), kept = HostPathText(copy);
  LogNandWarning("NandBackup",
                 "WARNING: writing '%s' was interrupted; its last whole contents are kept as '%s'",
                 name.c_str(), kept.c_str());
  TellPlayer(
      fmt::format("Saving was interrupted, so this save may be damaged:\n{}\n"
                  "What it held before is kept as\n{}\n"
                  "To go back to that, end the game and copy it over the save.",
                  name, kept));
}

enum class Interrupted { kNo, kCopyIsSafe, kCopyIsMissing, kCopyIsStuck };

// `error`: why the copy is stuck.
Interrupted SecureCopy(const fs::path& file, std::error_code& error) {
  if (InHand().contains(file) || !PathExists(Mark(file))) return Interrupted::kNo;
  const fs::path copy = Copy(file), lasting = LastingCopy(file);
  if (!PathExists(lasting)) error = platform::MoveReplacing(copy, lasting);
  if (PathExists(lasting)) {
    TellOnce(file, lasting);
    return Interrupted::kCopyIsSafe;
  }
  if (!PathExists(copy)) return Interrupted::kCopyIsMissing;
  static auto& logged = *new std::set<fs::path>;
  if (logged.insert(copy).second) {
    LogNandError("NandBackup", "'%s' can't be renamed: %s", HostPathText(copy).c_str(),
                 error.message().c_str());
  }
  return Interrupted::kCopyIsStuck;
}

}  // namespace

bool SaveBackup::Keep(const fs::path& file) {
  // Emptied once more before anything was written: the copy is the one to keep.
  if (InHand().contains(file)) return true;
  std::error_code error;
  switch (SecureCopy(file, error)) {
    case Interrupted::kCopyIsSafe: InHand().insert(file); return true;
    case Interrupted::kCopyIsStuck: ReportUnsaved(Copy(file), error); return false;
    case Interrupted::kNo:
    case Interrupted::kCopyIsMissing: break;
  }
  std::string contents;
  error = platform::ReadWholeFile(file, contents);
  if (error == std::errc::no_such_file_or_directory) return true;
  if (error) {
    ReportUnsaved(file, error);
    return false;
  }
  if (contents.empty()) return true;
  error = CreateParentDirectories(Copy(file));
  if (!error) error = platform::ReplaceFile(Copy(file), contents);
  if (!error) error = platform::ReplaceFile(Mark(file), "");
  if (error) {
    ReportUnsaved(Copy(file), error);
    return false;
  }
  InHand().insert(file);
  return true;
}

void SaveBackup::Settle(const fs::path& file) {
  std::error_code ignored;
  if (!PathExists(Mark(file))) return GiveUp(file);
  if (SecureCopy(file, ignored) == Interrupted::kCopyIsStuck) return;
  InHand().erase(file);
  // When that fails, the copy is kept once more than needed.
  fs::remove(Mark(file), ignored);
}

void SaveBackup::GiveUp(const fs::path& file) { InHand().erase(file); }

void SaveBackup::CheckInterrupted(const fs::path& file) {
  std::error_code ignored;
  SecureCopy(file, ignored);
}
