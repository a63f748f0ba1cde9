#include "ios/nand_files.h"

#include <algorithm>
#include <map>
#include <string>

#include "ios/descriptor_numbers.h"
#include "ios/save_backup.h"
#include "platform/atomic_file.h"

namespace fs = std::filesystem;

namespace {

constinit DescriptorNumbers g_nextFd(100, 2000, 0x01000000);

// Never destroyed: the end of the process closes what the game left open.
std::map<s32, FileHandle>& OpenFiles() {
  static auto& files = *new std::map<s32, FileHandle>;
  return files;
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
  const FileHandle file = std::move(found->second);
  OpenFiles().erase(found);
  if (file.Torn()) {
    SaveBackup::GiveUp(file.Path());
  } else if (file.Written()) {
    SaveBackup::Settle(file.Path());
  }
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
  if (platform::MoveReplacing(from, to)) return false;
  SaveBackup::Settle(to);
  return true;
}

bool CreateEmptyFile(const fs::path& path) {
  CreateParentDirectories(path);
  if (!SaveBackup::Keep(path)) return false;
  if (std::FILE* const file = NandFopen(path, "wb")) return std::fclose(file) == 0;
  SaveBackup::Settle(path);  // it is as it was
  return false;
}

std::error_code CopyWhole(const fs::path& from, const fs::path& to) {
  std::error_code error;
  if (!fs::is_directory(from, error)) {
    std::string contents;
    error = platform::ReadWholeFile(from, contents);
    return error ? error : platform::CreateFileExclusively(to, contents);
  }
  fs::create_directory(to, error);
  for (fs::directory_iterator entry(from, error), end; !error && entry != end;) {
    error = CopyWhole(entry->path(), to / entry->path().filename());
    if (!error) entry.increment(error);
  }
  return error ? error : platform::FlushToDisc(to);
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
