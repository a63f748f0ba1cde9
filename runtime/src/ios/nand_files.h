// Files of the console's flash file system on the host: those that are open, and operations by
// name. Main thread.
#pragma once

#include <cstdio>
#include <filesystem>
#include <memory>
#include <optional>
#include <system_error>

#include "platform/types.h"

// One open file. Nothing is buffered: what Write has taken is out of this process, and two
// descriptors of one file see the same bytes.
class FileHandle {
 public:
  struct Extent {
    u32 length;
    u32 position;
  };

  FileHandle(std::FILE* stream, std::filesystem::path path);

  u32 Read(void* bytes, u32 length);          // less than asked for at the end of the file
  bool Write(const void* bytes, u32 length);  // false: not all of it was taken, as on a full disc
  std::optional<u32> Seek(s32 offset, s32 consoleOrigin);  // the new position
  Extent NandProbeFileExtent();
  std::error_code Close();  // nothing else may follow

  const std::filesystem::path& Path() const { return path_; }
  bool Written() const { return written_; }
  bool Torn() const { return torn_; }  // a write was not taken as a whole

 private:
  struct Closer {
    void operator()(std::FILE* stream) const { std::fclose(stream); }
  };
  std::unique_ptr<std::FILE, Closer> stream_;
  std::filesystem::path path_;
  bool written_ = false;
  bool torn_ = false;
};

// ---- Open files, by descriptors that are never used twice

s32 AllocateFd(FileHandle file);
FileHandle* GetHandle(s32 fd);  // null: no such file
// What was written is on the disc when this returns. False when the host refuses that only now;
// a write that was not taken has failed already.
bool CloseFd(s32 fd);
bool IsHostPathOpen(const std::filesystem::path& path);

// ---- By name

// Null when there is no such file; folders don't open. `mode` as for fopen.
std::FILE* NandFopen(const std::filesystem::path& path, const char* mode);
bool NandRemove(const std::filesystem::path& path);  // a file or an empty folder
// Takes the place of an existing file in one step, and is on the disc when this returns.
bool NandRename(const std::filesystem::path& from, const std::filesystem::path& to);
// Creates an empty file, also in place of an existing one, whose contents are kept
// (save_backup.h).
bool CreateEmptyFile(const std::filesystem::path& path);
// A file, or a folder with everything in it; on the disc when this returns.
std::error_code CopyWhole(const std::filesystem::path& from, const std::filesystem::path& to);
std::error_code CreateParentDirectories(const std::filesystem::path& path);
bool CreateDirectoryPath(const std::filesystem::path& path);  // true when it exists afterwards
bool PathExists(const std::filesystem::path& path);
bool IsDirectory(const std::filesystem::path& path);

// The console's 0 start, 1 current, 2 end as the C library's; anything else is the start.
int NandSeekOrigin(s32 consoleOrigin);
