/*
 * Judges, before the game opens its system save for reading, whether the file holds anything but
 * zeros. CheckRead inspects the save and, if that is missing or blank, its write shadow too.
 * NandCheckSystemSaveRead turns the verdict into a log line and a result for the game. A blank
 * save is answered as not found, but data in the shadow or a failed inspection as a host failure,
 * so that it doesn't pass for an absent save.
 */
#include "ios/nand_save.h"

#include <algorithm>
#include <fstream>

#include "ios/ios_device.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"

namespace fs = std::filesystem;

namespace {

constexpr u32 kRead = 1;
constexpr std::string_view kSystemSave = "drifsave.dat";
constexpr std::string_view kNandSafeTempSuffix = ".nandsafe.tmp";

}  // namespace

// += appends to the name itself, giving "drifsave.dat.nandsafe.tmp"; /= would name a file inside a
// folder.
fs::path SafeTempPathFor(const fs::path& path) { return fs::path(path) += kNandSafeTempSuffix; }

RuntimeNandSave::Contents RuntimeNandSave::InspectFile(const fs::path& path) {
  std::error_code error;
  const fs::file_type type = fs::symlink_status(path, error).type();
  // Tested before `error`, which may be set for a missing file as well. A link that leads nowhere
  // is not missing: it ends as Unreadable below.
  if (type == fs::file_type::not_found) return Contents::Missing;
  if (error || !fs::is_regular_file(path, error)) return Contents::Unreadable;

  std::ifstream file(path, std::ios::binary);
  char block[4096];
  while (file) {
    // The last read may come up short and end the loop, yet its bytes still count: 5000 bytes are
    // checked as 4096 and then 904.
    file.read(block, sizeof block);
    const auto isData = [](char byte) { return byte != 0; };
    if (std::any_of(block, block + file.gcount(), isData)) return Contents::HasData;
  }
  // An empty file reaches its end at once and is Blank. One that couldn't be opened never does,
  // and is Unreadable.
  return file.eof() ? Contents::Blank : Contents::Unreadable;
}

RuntimeNandSave::Verdict RuntimeNandSave::CheckRead(const fs::path& path, u32 accessMode) {
  const fs::path name = path.filename();
  const bool isSave = name == kSystemSave;
  if (accessMode != kRead || (!isSave && name != SafeTempPathFor(kSystemSave))) {
    return Verdict::Pass;
  }
  const Contents save = InspectFile(path);
  if (save == Contents::HasData) return Verdict::Pass;
  if (save == Contents::Unreadable) return Verdict::CannotInspect;
  // When the game opens the shadow itself, there is no second shadow to look for.
  const Contents shadow = isSave ? InspectFile(SafeTempPathFor(path)) : Contents::Missing;
  if (shadow == Contents::HasData) return Verdict::ShadowHoldsData;
  if (shadow == Contents::Unreadable) return Verdict::CannotInspect;
  // A missing save passes, so that the open itself can give the usual answer.
  return save == Contents::Blank ? Verdict::BlankSave : Verdict::Pass;
}

std::optional<s32> NandCheckSystemSaveRead(const char* tag, const fs::path& path, u32 accessMode) {
  const std::string name = HostPathText(path);
  switch (RuntimeNandSave::CheckRead(path, accessMode)) {
    case RuntimeNandSave::Verdict::Pass: return std::nullopt;
    case RuntimeNandSave::Verdict::BlankSave:
      LogNandWarning(tag, "treating empty or zero-filled system save '%s' as missing",
                     name.c_str());
      return kIosNotFound;
    case RuntimeNandSave::Verdict::ShadowHoldsData:
      LogNandError(tag,
                   "system save '%s' is missing or blank but its .nandsafe.tmp contains data; back "
                   "up both files before attempting recovery",
                   name.c_str());
      return kIosHostFailed;
    case RuntimeNandSave::Verdict::CannotInspect: break;
  }
  LogNandError(tag,
               "could not inspect system save '%s' or its write shadow; leaving data untouched",
               name.c_str());
  return kIosHostFailed;
}
