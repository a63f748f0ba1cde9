// Open files: from NANDOpen or NANDSafeOpen to the matching close.
#include "drifmoor/nand/functions.h"
#include "drifmoor/nand/library_types.h"
#include "drifmoor/nand/safe_writes.h"
#include "guest_memory.h"
#include "ios/device_front_end.h"
#include "ios/face_library.h"
#include "ios/nand_files.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "ios/nand_save.h"
#include "ios/unsaved.h"

namespace fs = std::filesystem;

namespace {

constexpr u32 kRead = 1;
// NANDOpen_HLE treats any other value as reading, while NANDSafeOpen_HLE refuses all but 1, 2 and
// 3.
bool Writes(u32 access) { return access == 2 || access == 3; }

s32 RefuseArguments(const char* tag, u32 path, u32 fileInfo) {
  // The path may be what was wrong with the call, so its address is checked before it is turned
  // into a pointer for the log.
  const void* const text = Memory::Contains(path, 1) ? Memory::GetPointer(path, 1) : nullptr;
  LogNandError(tag, "invalid params: path=%p fileInfo=0x%08X", path == 0 ? nullptr : text,
               fileInfo);
  return kNandInvalid;
}

s32 RefuseFd(const char* tag, s32 fd) {
  LogNandError(tag, "invalid fd=%d", fd);
  return kNandInvalid;
}

// Why a system save must not be opened, in this library's codes.
std::optional<s32> CheckSystemSave(const char* tag, const fs::path& path, u32 access) {
  // When the shadow of an existing file holds only data, opening it for writing is checked as
  // reading would be. `access` is a copy, so the caller still opens the file for writing.
  if (Writes(access) && PathExists(path) && ShadowHoldsOnlyData(path)) access = kRead;
  const std::optional<s32> refusal = NandCheckSystemSaveRead(tag, path, access);
  if (!refusal) return std::nullopt;
  // Only a missing file keeps its own code; any other refusal becomes kNandFailed.
  return *refusal == kIosNotFound ? kNandNotFound : kNandFailed;
}

s32 Opened(NANDFileInfo info, s32 fd, NANDFileInfo::Handle state) {
  // `info` stands for the record in guest memory, so these writes are what later calls find by its
  // address.
  info.Fd() = fd;
  info.State() = state;
  return kNandOk;
}

// A descriptor for writing to a copy of the file. Nothing, after a warning, when the file itself
// has to take the writes.
std::optional<s32> TryWriteShadow(const fs::path& path) {
  const std::string name = HostPathText(path), shadowName = HostPathText(SafeTempPathFor(path));
  // One shadow per file: a second writer of the same path doesn't get its own copy, but goes to
  // the file.
  if (IsOpenOrShadowed(path)) {
    LogNandWarning("NANDOpen", "WARNING: '%s' already has a live handle, writing in place",
                   name.c_str());
    return std::nullopt;
  }
  const WriteShadow shadow = OpenWriteShadow(path);
  switch (shadow.outcome) {
    case WriteShadow::kOpened: return shadow.fd;
    // Leaves without a warning from here; the caller writes in place as in the cases below.
    case WriteShadow::kStaleShadowStays: break;
    case WriteShadow::kNotSeeded:
      LogNandWarning("NANDOpen", "WARNING: could not seed shadow '%s' (%s), writing in place",
                     shadowName.c_str(), shadow.error.message().c_str());
      break;
    case WriteShadow::kNotOpened:
      LogNandWarning("NANDOpen", "WARNING: could not open shadow '%s', writing in place",
                     shadowName.c_str());
      break;
  }
  return std::nullopt;
}

// The file itself, made when it is to be written and missing.
std::FILE* OpenInPlace(const fs::path& path, bool writes) {
  // "r+b" allows writing but keeps the contents, and fails if the file is missing.
  if (std::FILE* const file = NandFopen(path, writes ? "r+b" : "rb")) return file;
  CreateParentDirectories(path);
  // Never in place of one that only didn't open.
  return writes ? NandFopen(path, "w+bx") : nullptr;
}

// A real console has this file from the start.
void SeedFaceLibrary(u32 pathAddress, const fs::path& path) {
  constexpr u32 kLongerThanItsPath = 64;
  // A file that is there already, perhaps with the player's changes, is left alone.
  if (PathExists(path)) return;
  if (IsFaceLibResourcePath(ReadGuestCString(pathAddress, kLongerThanItsPath))) {
    SeedFaceLibResource(path);
  }
}

}  // namespace

s32 NANDOpen_HLE(u32 pathAddress, u32 fileInfo, u32 access) {
  const std::optional<fs::path> path = ReadNandPath(pathAddress);
  if (!path || fileInfo == 0) return RefuseArguments("NANDOpen", pathAddress, fileInfo);
  // Comes before seeding and opening, so a refused save is neither made nor touched here.
  if (const auto refusal = CheckSystemSave("NANDOpen", *path, access)) return *refusal;
  SeedFaceLibrary(pathAddress, *path);

  const NANDFileInfo info{fileInfo};
  // Only an existing file is written through a shadow. A missing one has no contents to protect
  // and is made in place.
  if (Writes(access) && PathExists(*path) && !IsDirectory(*path)) {
    // Marked kOpen like a file opened in place, so that NANDClose_HLE takes both.
    if (const auto fd = TryWriteShadow(*path)) return Opened(info, *fd, NANDFileInfo::kOpen);
  }
  if (std::FILE* const file = OpenInPlace(*path, Writes(access))) {
    return Opened(info, AllocateFd(FileHandle(file, *path)), NANDFileInfo::kOpen);
  }
  LogNandError("NANDOpen", "FAILED to open");
  return kNandNotFound;
}

s32 NANDClose_HLE(u32 fileInfo) {
  if (fileInfo == 0) return kNandInvalid;
  const NANDFileInfo info{fileInfo};
  const u8 state = info.State();
  if (state == NANDFileInfo::kOpen) {
    const s32 result = CommitAndCloseFd("NANDClose", info.Fd(), false);
    // The state changes only on success. After a failed commit the record still says open, and
    // another close would try again.
    if (result == kNandOk) info.State() = NANDFileInfo::kClosed;
    return result;
  }
  if (state == NANDFileInfo::kSafelyOpen || state == NANDFileInfo::kSafelyOpenToo) {
    LogNandWarning("NANDClose",
                   "WARNING: refusing safe-open handle (flag=%u), NANDSafeClose is required",
                   state);
  } else {
    LogNandWarning("NANDClose", "file not open (flag=%u)", state);
  }
  return kNandInvalid;
}

s32 NANDSafeOpen_HLE(u32 pathAddress, u32 fileInfo, u32 access) {
  constexpr const char* kTag = "NANDSafeOpen";
  const std::optional<fs::path> path = ReadNandPath(pathAddress);
  if (!path || fileInfo == 0) return RefuseArguments(kTag, pathAddress, fileInfo);
  if (access != kRead && !Writes(access)) {
    LogNandError(kTag, "FAILED: invalid access type %u", access);
    return kNandInvalid;
  }
  if (path->empty()) {
    LogNandError(kTag, "FAILED to translate path '%s'", "");
    return kNandInvalid;
  }
  const std::string name = HostPathText(*path);
  const NANDFileInfo info{fileInfo};
  // Stored before the checks that follow, so the record holds the access even when the open then
  // fails.
  info.Access() = static_cast<u8>(access);
  if (const auto refusal = CheckSystemSave(kTag, *path, access)) return *refusal;

  // Reading changes nothing, so it takes the file itself and needs no shadow. The state still
  // demands NANDSafeClose_HLE.
  if (access == kRead) {
    SeedFaceLibrary(pathAddress, *path);
    if (std::FILE* const file = NandFopen(*path, "rb")) {
      return Opened(info, AllocateFd(FileHandle(file, *path)), NANDFileInfo::kSafelyOpen);
    }
    LogNandError(kTag, "FAILED to open '%s' for reading", name.c_str());
    return kNandNotFound;
  }
  if (!PathExists(*path)) {
    LogNandError(kTag, "FAILED: '%s' does not exist, safe open never creates it", name.c_str());
    return kNandNotFound;
  }
  if (IsDirectory(*path)) {
    LogNandError(kTag, "FAILED: '%s' is a directory", name.c_str());
    return kNandInvalid;
  }
  const std::string shadowName = HostPathText(SafeTempPathFor(*path));
  const WriteShadow shadow = OpenWriteShadow(*path);
  // Called for every outcome, a successful one included, which is why it stands before the switch.
  ReportUnsaved(*path, shadow.error);
  switch (shadow.outcome) {
    case WriteShadow::kOpened: return Opened(info, shadow.fd, NANDFileInfo::kSafelyOpen);
    // The only outcome with a code of its own. Unlike NANDOpen_HLE, a safe open never falls back
    // to writing in place: without a shadow it fails and the file stays as it was.
    case WriteShadow::kStaleShadowStays: return kNandShadowInTheWay;
    case WriteShadow::kNotSeeded:
      LogNandError(kTag, "FAILED to seed scratch file '%s' from '%s': %s", shadowName.c_str(),
                   name.c_str(), shadow.error.message().c_str());
      break;
    case WriteShadow::kNotOpened:
      LogNandError(kTag, "FAILED to open scratch file '%s'", shadowName.c_str());
      break;
  }
  return kNandFailed;
}

s32 NANDSafeClose_HLE(u32 fileInfo) {
  if (fileInfo == 0) return kNandInvalid;
  const NANDFileInfo info{fileInfo};
  const u8 state = info.State();
  if (state == NANDFileInfo::kOpen) {
    LogNandWarning("NANDSafeClose",
                   "WARNING: handle was opened with NANDOpen (flag=%u) -> plain close", state);
    // The plain close expects just this state, so the handle is committed and marked closed there.
    return NANDClose_HLE(fileInfo);
  }
  // A record that isn't open is answered with success, where NANDClose_HLE would answer
  // kNandInvalid.
  if (state != NANDFileInfo::kSafelyOpen && state != NANDFileInfo::kSafelyOpenToo) return kNandOk;
  const s32 result = CommitAndCloseFd("NANDSafeClose", info.Fd(), true);
  // The closed state is the open one plus 1, for both safely open states. This rests on the order
  // of the values in NANDFileInfo.
  if (result == kNandOk) info.State() = static_cast<u8>(state + 1);
  return result;
}

s32 NANDRead_HLE(u32 fileInfo, u32 buffer, u32 length) {
  if (fileInfo == 0) return kNandInvalid;
  const s32 fd = NANDFileInfo{fileInfo}.Fd();
  // Checked before the length, so a bad descriptor is reported even when nothing is to be read.
  // With length 0 the buffer isn't looked at.
  if (!GetHandle(fd)) return RefuseFd("NANDRead", fd);
  if (length == 0) return 0;
  return IsGuestBuffer(buffer, length) ? NAND_IOS_Read_HLE(fd, buffer, length) : kNandInvalid;
}

s32 NANDWrite_HLE(u32 fileInfo, u32 buffer, u32 length) {
  if (fileInfo == 0) return kNandInvalid;
  const s32 fd = NANDFileInfo{fileInfo}.Fd();
  if (!GetHandle(fd)) return RefuseFd("NANDWrite", fd);
  if (length == 0) return 0;
  if (!IsGuestBuffer(buffer, length)) return kNandInvalid;
  const s32 written = NAND_IOS_Write_HLE(fd, buffer, length);
  // The device's error codes are folded into kNandFailed, while NANDRead_HLE passes its result on
  // unchanged.
  return written < 0 ? kNandFailed : written;
}

s32 NANDSeek_HLE(u32 fileInfo, s32 offset, s32 origin) {
  if (fileInfo == 0) return kNandInvalid;
  const s32 fd = NANDFileInfo{fileInfo}.Fd();
  FileHandle* const file = GetHandle(fd);
  if (!file) return RefuseFd("NANDSeek", fd);
  // Moves the handle directly, without a request to the device. The answer is the new position, or
  // kNandFailed when there is none.
  const std::optional<u32> position = file->Seek(offset, origin);
  return position ? static_cast<s32>(*position) : s32{kNandFailed};
}

s32 NANDGetLength_HLE(u32 fileInfo, u32 length) {
  if (fileInfo == 0 || length == 0) return kNandInvalid;
  const s32 fd = NANDFileInfo{fileInfo}.Fd();
  FileHandle* const file = GetHandle(fd);
  if (!file) return RefuseFd("NANDGetLength", fd);
  // `length` is the guest address that receives the length, and the result is only a status.
  // Nothing is written there when a check above fails.
  Memory::Write32(length, file->NandProbeFileExtent().length);
  return kNandOk;
}
