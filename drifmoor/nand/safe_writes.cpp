/*
 * Carries a write to an existing file from the copy that it is made in to the moment when the copy
 * replaces the file, or is thrown away. OpenWriteShadow notes the real path under the copy's
 * descriptor in ShadowedFiles, and CommitAndCloseFd takes that note out again; the note is what
 * tells a shadowed write from a plain one. A shadow's descriptor therefore has to be closed
 * through CommitAndCloseFd, or IsOpenOrShadowed goes on reporting the file as open.
 */
#include "drifmoor/nand/safe_writes.h"

#include <algorithm>
#include <map>

#include "drifmoor/nand/library_types.h"
#include "ios/nand_files.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "ios/nand_save.h"
#include "ios/unsaved.h"
#include "platform/atomic_file.h"

namespace fs = std::filesystem;

namespace {

// The file that each open shadow is to replace, by the shadow's descriptor.
std::map<s32, fs::path>& ShadowedFiles() {
  // Allocated and never deleted, so no destructor takes the map away while the program exits.
  static auto& files = *new std::map<s32, fs::path>;
  return files;
}

std::error_code DiscardStaleSafeTemp(const fs::path& shadow) {
  if (!PathExists(shadow)) return {};
  const std::string name = HostPathText(shadow);
  LogNandWarning("nand-shadow", "WARNING: discarding stale scratch file '%s' from a previous run",
                 name.c_str());
  std::error_code error;
  fs::remove(shadow, error);
  if (error) {
    LogNandError("nand-shadow", "FAILED to remove stale scratch file '%s'", name.c_str());
  }
  return error;
}

// Both failures end in the same way: the shadow is removed, and the file keeps its old contents.
s32 ReplaceByShadow(const char* tag, const fs::path& shadow, const fs::path& path, bool flushed) {
  const std::string from = HostPathText(shadow), to = HostPathText(path);
  if (!flushed) {
    LogNandError(tag, "ERROR: flush of '%s' failed, discarding it and leaving '%s' untouched",
                 from.c_str(), to.c_str());
  } else if (const std::error_code error = platform::MoveReplacing(shadow, path)) {
    LogNandError(tag, "ERROR: rename('%s' -> '%s') failed (err=%d)", from.c_str(), to.c_str(),
                 error.value());
    ReportUnsaved(path, error);
  } else {
    return kNandOk;
  }
  NandRemove(shadow);
  return kNandFailed;
}

}  // namespace

WriteShadow OpenWriteShadow(const fs::path& path) {
  const fs::path shadow = SafeTempPathFor(path);
  // This has to come before the copy, because copy_file without options refuses a target that
  // exists.
  std::error_code error = DiscardStaleSafeTemp(shadow);
  if (error) return {WriteShadow::kStaleShadowStays, 0, error};
  fs::copy_file(path, shadow, error);
  // "r+b" keeps the copied bytes, where "wb" would empty the file: what the game doesn't overwrite
  // stays.
  std::FILE* const stream = error ? nullptr : NandFopen(shadow, "r+b");
  if (!stream) {
    NandRemove(shadow);
    // An empty `error` here means that the copy was made and only the open failed.
    return {error ? WriteShadow::kNotSeeded : WriteShadow::kNotOpened, 0, error};
  }
  const s32 fd = AllocateFd(FileHandle(stream, shadow));
  ShadowedFiles()[fd] = path;
  return {WriteShadow::kOpened, fd};
}

bool IsOpenOrShadowed(const fs::path& path) {
  return IsHostPathOpen(path) || std::ranges::any_of(ShadowedFiles(), [&](const auto& shadowed) {
           return shadowed.second == path;
         });
}

bool ShadowHoldsOnlyData(const fs::path& path) {
  constexpr u32 kRead = 1;
  return RuntimeNandSave::CheckRead(path, kRead) == RuntimeNandSave::Verdict::ShadowHoldsData;
}

s32 CommitAndCloseFd(const char* tag, s32 fd, bool reportUnknown) {
  const FileHandle* const file = GetHandle(fd);
  if (!file) {
    if (!reportUnknown) return kNandOk;
    LogNandError(tag, "FAILED: unknown fd=%d", fd);
    return kNandInvalid;
  }
  // What is needed of the handle is copied before the close, after which `file` must not be used.
  const fs::path path = file->Path();
  const bool written = file->Written(), torn = file->Torn();
  const bool closed = CloseFd(fd);
  // Taken out even if the close failed, so that a later file with the same number doesn't inherit
  // the path.
  const auto shadowed = ShadowedFiles().extract(fd);
  // A plain file that was only read has nothing to flush. A shadow goes on even when nothing was
  // written, since it must still be moved or removed.
  if (!written && !shadowed) return kNandOk;

  const bool flushed = closed && !torn && !platform::FlushToDisc(path);
  if (shadowed) return ReplaceByShadow(tag, path, shadowed.mapped(), flushed);
  if (flushed) return kNandOk;
  LogNandError(tag, "ERROR: flush of '%s' failed", HostPathText(path).c_str());
  return kNandFailed;
}
