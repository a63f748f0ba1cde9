#include "ios/nand_files.h"

#include <algorithm>
#include <map>
#include <string>

#include "config/config_places.h"
#include "ios/descriptor_numbers.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "platform/atomic_file.h"

namespace fs = std::filesystem;

namespace {

constinit DescriptorNumbers g_nextFd(100, 2000, 0x01000000);

// Never destroyed: the end of the process closes what the game left open.
std::map<s32, FileHandle>& OpenFiles() {
  static auto& files = *new std::map<s32, FileHandle>;
  return files;
}

// Where the previous contents of a file go that the game empties: one copy of each, the newest.
fs::path BackupPath(const fs::path& path) {
  std::error_code ignored;  // a game may name no file at all
  return RuntimeConfigFile::ApplicationDataDirectory() / "NAND backup" /
         fs::absolute(path, ignored).relative_path();
}

// Lies beside the copy from the moment the game empties the file until it has written and closed
// it.
fs::path InterruptionMark(const fs::path& path) { return BackupPath(path) += ".unfinished"; }

bool KeepContents(const fs::path& path) {
  if (PathExists(InterruptionMark(path))) {
    WarnOfInterruptedSave(path);
    return true;
  }
  std::string contents;
  const std::error_code error = platform::ReadWholeFile(path, contents);
  if (error == std::errc::no_such_file_or_directory) return true;
  if (error) return false;
  if (contents.empty()) return true;
  const fs::path backup = BackupPath(path);
  CreateParentDirectories(backup);
  return !platform::ReplaceFile(backup, contents) &&
         !platform::ReplaceFile(InterruptionMark(path), "");
}

}  // namespace

FileHandle::FileHandle(std::FILE* stream, fs::path path) : stream_(stream), path_(std::move(path)) {
  std::setvbuf(stream, nullptr, _IONBF, 0);
}

u32 FileHandle::Read(void* bytes, u32 length) {
  std::fseek(stream_.get(), 0, SEEK_CUR);  // required between writing and reading
  return static_cast<u32>(std::fread(bytes, 1, length, stream_.get()));
}

bool FileHandle::Write(const void* bytes, u32 length) {
  std::fseek(stream_.get(), 0, SEEK_CUR);
  written_ = true;
  const bool whole = std::fwrite(bytes, 1, length, stream_.get()) == length;
  torn_ |= !whole;
  return whole;
}

std::optional<u32> FileHandle::Seek(s32 offset, s32 consoleOrigin) {
  if (std::fseek(stream_.get(), offset, NandSeekOrigin(consoleOrigin)) != 0) return std::nullopt;
  return static_cast<u32>(std::ftell(stream_.get()));
}

FileHandle::Extent FileHandle::NandProbeFileExtent() {
  const long position = std::ftell(stream_.get());
  std::fseek(stream_.get(), 0, SEEK_END);
  const long length = std::ftell(stream_.get());
  std::fseek(stream_.get(), position, SEEK_SET);
  return {static_cast<u32>(length), static_cast<u32>(position)};
}

s32 AllocateFd(FileHandle file) {
  const s32 fd = g_nextFd.Take();
  OpenFiles().emplace(fd, std::move(file));
  return fd;
}

FileHandle* GetHandle(s32 fd) {
  const auto found = OpenFiles().find(fd);
  return found == OpenFiles().end() ? nullptr : &found->second;
}

void CloseFd(s32 fd) {
  const auto found = OpenFiles().find(fd);
  if (found == OpenFiles().end()) return;
  if (found->second.Written()) NandRemove(InterruptionMark(found->second.Path()));
  OpenFiles().erase(found);
}

bool IsHostPathOpen(const fs::path& path) {
  return std::ranges::any_of(OpenFiles(),
                             [&](const auto& open) { return open.second.Path() == path; });
}

std::FILE* NandFopen(const fs::path& path, const char* mode) {
  // The host would open a folder for reading, and only fail to read.
  return IsDirectory(path) ? nullptr : std::fopen(path.c_str(), mode);
}

bool NandRemove(const fs::path& path) {
  std::error_code error;
  return fs::remove(path, error) && !error;
}

bool NandRename(const fs::path& from, const fs::path& to) {
  return !platform::MoveReplacing(from, to);
}

bool CreateEmptyFile(const fs::path& path) {
  CreateParentDirectories(path);
  if (!KeepContents(path)) return false;
  std::FILE* const file = NandFopen(path, "wb");
  return file && std::fclose(file) == 0;
}

void WarnOfInterruptedSave(const fs::path& path) {
  if (!PathExists(InterruptionMark(path))) return;
  LogNandWarning("NandBackup",
                 "WARNING: writing '%s' was interrupted; its last whole contents are kept as '%s'",
                 HostPathText(path).c_str(), HostPathText(BackupPath(path)).c_str());
}

void CreateParentDirectories(const fs::path& path) {
  if (path.has_parent_path()) CreateDirectoryPath(path.parent_path());
}

bool CreateDirectoryPath(const fs::path& path) {
  if (path.empty()) return true;
  std::error_code error;
  fs::create_directories(path, error);
  return !error || IsDirectory(path);
}

bool PathExists(const fs::path& path) {
  std::error_code error;
  return fs::exists(path, error) && !error;
}

bool IsDirectory(const fs::path& path) {
  std::error_code error;
  return fs::is_directory(path, error) && !error;
}

int NandSeekOrigin(s32 consoleOrigin) {
  return consoleOrigin == 1 ? SEEK_CUR : consoleOrigin == 2 ? SEEK_END : SEEK_SET;
}
