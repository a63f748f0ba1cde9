#include "platform/atomic_file.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <mutex>
#include <optional>
#include <set>

#include "platform/process.h"
#include "platform/standard_streams.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

std::error_code LastError() { return {errno, std::generic_category()}; }

// The file behind a chain of symbolic links; the last name of the chain when it is missing.
fs::path LinkTarget(fs::path path) {
  constexpr int kMaxLinks = 40;  // as the system's own limit
  std::error_code error;
  for (int i = 0; i < kMaxLinks && fs::is_symlink(fs::symlink_status(path, error)); ++i) {
    const fs::path target = fs::read_symlink(path, error);
    if (error) break;
    path = path.parent_path() / target;  // an absolute target replaces the folder
  }
  return path;
}

fs::path FolderOf(const fs::path& path) {
  return path.has_parent_path() ? path.parent_path() : fs::path(".");
}

// Without this the new name may be lost though the contents are on the disc.
void FlushFolder(const fs::path& folder) {
  int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (descriptor == -1) return;
  fsync(descriptor);
  CloseDescriptor(descriptor);
}

// A temporary file is named after the process that writes it.
std::string TemporaryName(const fs::path& finalPath) {
  static std::atomic<unsigned> s_sequence{0};
  return "." + finalPath.filename().string() + "." + std::to_string(getpid()) + "-" +
         std::to_string(s_sequence++);
}

// 0 for any other file.
int WriterOf(const std::string& name) {
  int writer = 0, end = 0;
  const size_t number = name.rfind('.') + 1;
  if (!name.starts_with('.') || number < 2) return 0;
  std::sscanf(&name[number], "%d-%*u%n", &writer, &end);
  return number + static_cast<size_t>(end) == name.size() ? writer : 0;
}

// Killed writers could not clean up. Once for each folder: some hold thousands of files.
void RemoveAbandoned(const fs::path& folder) {
  static std::mutex s_mutex;
  static auto& s_seen = *new std::set<fs::path>;  // under the mutex; threads may outlive main
  {
    const std::lock_guard lock(s_mutex);
    if (!s_seen.insert(folder).second) return;
  }
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const int writer = WriterOf(entry->path().filename());
    if (writer > 0 && !ProcessLives(writer)) unlink(entry->path().c_str());
  }
}

// A finished file under a name of its own, deleted unless it was moved away.
class TemporaryFile {
 public:
  ~TemporaryFile() {
    if (!path_.empty()) unlink(path_.c_str());
  }

  std::error_code Write(const fs::path& finalPath, std::string_view contents,
                        std::optional<mode_t> mode) {
    RemoveAbandoned(FolderOf(finalPath));
    int descriptor = -1;
    do {
      path_ = FolderOf(finalPath) / TemporaryName(finalPath);
      descriptor = open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode ? 0600 : 0666);
    } while (descriptor == -1 && errno == EEXIST);
    if (descriptor == -1) {
      const std::error_code error = LastError();
      path_.clear();
      return error;
    }
    std::error_code error;
    if (mode && fchmod(descriptor, *mode) != 0) error = LastError();
    if (!error && !WriteDescriptor(descriptor, contents.data(), contents.size())) {
      error = LastError();
    }
    if (!error && fsync(descriptor) != 0) error = LastError();
    if (close(descriptor) != 0 && !error) error = LastError();
    return error;
  }

  const fs::path& Path() const { return path_; }
  void MovedAway() { path_.clear(); }

 private:
  fs::path path_;
};

std::error_code Create(const fs::path& path, std::string_view contents,
                       std::optional<mode_t> mode) {
  TemporaryFile temporary;
  if (const std::error_code error = temporary.Write(path, contents, mode)) return error;
  if (const std::error_code error = MoveWithoutReplacing(temporary.Path(), path)) return error;
  temporary.MovedAway();
  return {};
}

}  // namespace

std::error_code ReadWholeFile(const fs::path& path, std::string& contents) {
  contents.clear();
  // A pipe that bears the file's name must not make us wait for its other end.
  int descriptor = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (descriptor == -1) return LastError();
  std::error_code error;
  for (char bytes[16384];;) {
    const s64 count = ReadDescriptor(descriptor, bytes, sizeof bytes);
    if (count == -1) error = LastError();
    if (count < 1) break;
    contents.append(bytes, static_cast<size_t>(count));
  }
  CloseDescriptor(descriptor);
  if (error) contents.clear();
  return error;
}

std::error_code ReplaceFile(const fs::path& path, std::string_view contents) {
  const fs::path target = LinkTarget(path);
  struct stat existing {};
  std::optional<mode_t> mode;
  if (stat(target.c_str(), &existing) == 0) mode = existing.st_mode & 07777;

  TemporaryFile temporary;
  if (const std::error_code error = temporary.Write(target, contents, mode)) return error;
  if (rename(temporary.Path().c_str(), target.c_str()) != 0) return LastError();
  temporary.MovedAway();
  FlushFolder(FolderOf(target));
  return {};
}

std::error_code CreateFileExclusively(const fs::path& path, std::string_view contents) {
  return Create(path, contents, std::nullopt);
}

std::error_code CreateSecretFile(const fs::path& path, std::string_view contents) {
  return Create(path, contents, S_IRUSR | S_IWUSR);
}

std::error_code FlushToDisc(const fs::path& path) {
  // Without waiting for the other end, should the name be a pipe's.
  int descriptor = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (descriptor == -1) return LastError();
  std::error_code error;
  if (fsync(descriptor) != 0 && errno != EINVAL) error = LastError();
  CloseDescriptor(descriptor);
  return error;
}

std::error_code MoveWithoutReplacing(const fs::path& from, const fs::path& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) != 0) {
    if (errno != EINVAL && errno != ENOSYS) return LastError();
    // This file system can't do it in one step; a hard link doesn't replace either.
    if (link(from.c_str(), to.c_str()) == 0) {
      unlink(from.c_str());
    } else if (errno == EEXIST) {
      return LastError();
    } else {
      // Some, as exFAT, have no links: only another process could now come in between.
      struct stat existing {};
      if (lstat(to.c_str(), &existing) == 0) return make_error_code(std::errc::file_exists);
      if (rename(from.c_str(), to.c_str()) != 0) return LastError();
    }
  }
  FlushFolder(FolderOf(to));
  return {};
}

std::error_code MoveReplacing(const fs::path& from, const fs::path& to) {
  if (const std::error_code error = FlushToDisc(from)) return error;
  if (rename(from.c_str(), to.c_str()) == 0) {
    FlushFolder(FolderOf(to));
    return {};
  }
  if (errno != EXDEV) return LastError();
  std::string contents;
  std::error_code error = ReadWholeFile(from, contents);
  if (!error) error = ReplaceFile(to, contents);
  if (!error && unlink(from.c_str()) != 0) error = LastError();
  return error;
}

}  // namespace platform
