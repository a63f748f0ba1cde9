/*
 * Keeps the files that the game has open in a table by descriptor and carries its changes through
 * to the disc. Writes go to the host unbuffered; CloseFd then flushes the file and settles or
 * gives up its backup. A file whose flush failed is remembered in Unflushed, so that NandRename
 * refuses to put it in the place of a good one. A later clean close, a newly created file or a
 * replacement removes that mark.
 */
#include "ios/nand_files.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "ios/descriptor_numbers.h"
#include "ios/save_backup.h"
#include "ios/unsaved.h"
#include "platform/atomic_file.h"

namespace fs = std::filesystem;

namespace {

constinit DescriptorNumbers g_nextFd(100, 2000, 0x01000000);

// Never destroyed: the end of the process closes what the game left open.
std::map<s32, FileHandle>& OpenFiles() {
  static auto& files = *new std::map<s32, FileHandle>;
  return files;
}

// Files whose contents didn't reach the disc when they were closed. The host says so only once: to
// the next flush they would seem whole. Forgotten when the game writes them anew.
std::set<fs::path>& Unflushed() {
  static auto& files = *new std::set<fs::path>;
  return files;
}

std::error_code LastError() { return {errno, std::generic_category()}; }

// An error: there is no such folder afterwards.
std::error_code MakeFolder(const fs::path& path) {
  std::error_code error;
  if (!path.empty()) fs::create_directories(path, error);
  return error && IsDirectory(path) ? std::error_code() : error;
}

}  // namespace

FileHandle::FileHandle(std::FILE* stream, fs::path path) : stream_(stream), path_(std::move(path)) {
  // Must precede any other operation on the stream, or the C library needn't honour it.
  std::setvbuf(stream, nullptr, _IONBF, 0);
}

u32 FileHandle::Read(void* bytes, u32 length) {
  std::fseek(stream_.get(), 0, SEEK_CUR);  // required between writing and reading
  return static_cast<u32>(std::fread(bytes, 1, length, stream_.get()));
}

bool FileHandle::Write(const void* bytes, u32 length) {
  // As in Read, the C library demands a seek when the direction changes; one that doesn't move is
  // enough.
  std::fseek(stream_.get(), 0, SEEK_CUR);
  written_ = true;
  const bool whole = std::fwrite(bytes, 1, length, stream_.get()) == length;
  if (!whole) ReportUnsaved(path_, LastError());
  // Stays set after one short write, so CloseFd gives up the backup even if later writes succeed.
  torn_ |= !whole;
  return whole;
}

std::optional<u32> FileHandle::Seek(s32 offset, s32 consoleOrigin) {
  if (std::fseek(stream_.get(), offset, NandSeekOrigin(consoleOrigin)) != 0) return std::nullopt;
  return static_cast<u32>(std::ftell(stream_.get()));
}

FileHandle::Extent FileHandle::NandProbeFileExtent() {
  const long position = std::ftell(stream_.get());
  // The length is found by going to the end and back. With 10 bytes and the position at 4 this
  // returns 10 and 4, and the next read still starts at 4.
  std::fseek(stream_.get(), 0, SEEK_END);
  const long length = std::ftell(stream_.get());
  std::fseek(stream_.get(), position, SEEK_SET);
  return {static_cast<u32>(length), static_cast<u32>(position)};
}

std::error_code FileHandle::Close() {
  // The stream is released first, or the destructor would close it a second time.
  return std::fclose(stream_.release()) == 0 ? std::error_code() : LastError();
}

s32 AllocateFd(FileHandle file) {
  const s32 fd = g_nextFd.Take();
  OpenFiles().emplace(fd, std::move(file));
  return fd;
}

FileHandle* GetHandle(s32 fd) {
  const auto found = OpenFiles().find(fd);
  // Map entries don't move, so the pointer holds until this descriptor is closed, whatever else is
  // opened.
  return found == OpenFiles().end() ? nullptr : &found->second;
}

bool CloseFd(s32 fd) {
  const auto found = OpenFiles().find(fd);
  if (found == OpenFiles().end()) return true;
  FileHandle file = std::move(found->second);
  OpenFiles().erase(found);
  std::error_code error = file.Close();
  // A file that was only read has nothing to lose, so an error in closing it doesn't matter.
  if (!file.Written()) return true;
  if (!error) error = platform::FlushToDisc(file.Path());
  // A torn file gives up its backup, yet a good flush still returns true below, as Write has
  // already told of the failure.
  if (error || file.Torn()) {
    SaveBackup::GiveUp(file.Path());
  } else {
    SaveBackup::Settle(file.Path());
    Unflushed().erase(file.Path());
  }
  // The game may also have deleted it while it was open.
  if (!error || error == std::errc::no_such_file_or_directory) return true;
  ReportUnsaved(file.Path(), error);
  Unflushed().insert(file.Path());
  return false;
}

bool IsHostPathOpen(const fs::path& path) {
  return std::ranges::any_of(OpenFiles(),
                             [&](const auto& open) { return open.second.Path() == path; });
}

std::FILE* NandFopen(const fs::path& path, const char* mode) {
  // The host would open a folder for reading, and only fail to read.
  if (IsDirectory(path)) return nullptr;
  std::FILE* const file = std::fopen(path.c_str(), mode);
  if (!file && mode != std::string_view("rb")) ReportUnsaved(path, LastError());
  return file;
}

bool NandRemove(const fs::path& path) {
  std::error_code error;
  // Removing what isn't there is no error to the host but still gives false.
  return fs::remove(path, error) && !error;
}

bool NandRename(const fs::path& from, const fs::path& to) {
  if (Unflushed().contains(from)) return false;
  if (const std::error_code error = platform::MoveReplacing(from, to)) {
    ReportUnsaved(to, error);
    return false;
  }
  Unflushed().erase(to);
  SaveBackup::Settle(to);
  return true;
}

bool CreateEmptyFile(const fs::path& path) {
  if (const std::error_code error = CreateParentDirectories(path)) {
    ReportUnsaved(path, error);
    return false;
  }
  // Must come before opening with "wb", which empties the file at once. If it fails, the old
  // contents are still in place.
  if (!SaveBackup::Keep(path)) return false;
  if (std::FILE* const file = NandFopen(path, "wb")) {
    Unflushed().erase(path);
    return std::fclose(file) == 0;
  }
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
    // Only after a successful copy: a good step would clear the copy's error, and the loop would
    // go on.
    if (!error) entry.increment(error);
  }
  return error ? error : platform::FlushToDisc(to);
}

std::error_code CreateParentDirectories(const fs::path& path) {
  return MakeFolder(path.parent_path());
}

bool CreateDirectoryPath(const fs::path& path) {
  const std::error_code error = MakeFolder(path);
  ReportUnsaved(path, error);
  return !error;
}

// A path that can't be examined counts as missing.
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
