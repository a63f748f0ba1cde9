/*
 * Reads regular files at any offset with pread, which neither uses nor moves a file position, so
 * one read doesn't disturb another. The object owns its descriptor, and -1 marks one that owns
 * none.
 */
#include "platform/random_access_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <limits>
#include <utility>

namespace platform {
namespace {

std::error_code LastError() { return {errno, std::generic_category()}; }

}  // namespace

RandomAccessFile RandomAccessFile::Open(const std::filesystem::path& path, std::error_code& error) {
  error.clear();
  RandomAccessFile file;
  // Without O_NONBLOCK, opening a FIFO would wait for a writer before the check below could turn
  // it away.
  file.descriptor_ = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  struct stat status {};
  if (file.descriptor_ == -1 || fstat(file.descriptor_, &status) != 0) {
    error = LastError();
    return {};
  }
  if (!S_ISREG(status.st_mode)) {
    error = std::make_error_code(S_ISDIR(status.st_mode) ? std::errc::is_a_directory
                                                         : std::errc::invalid_argument);
    return {};
  }
  file.size_ = static_cast<u64>(status.st_size);
  return file;
}

RandomAccessFile::~RandomAccessFile() {
  if (descriptor_ != -1) close(descriptor_);
}

RandomAccessFile::RandomAccessFile(RandomAccessFile&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)), size_(std::exchange(other.size_, 0)) {}

// The old descriptor goes to `other`, whose destructor closes it. Assigning an object to itself
// changes nothing.
RandomAccessFile& RandomAccessFile::operator=(RandomAccessFile&& other) noexcept {
  std::swap(descriptor_, other.descriptor_);
  std::swap(size_, other.size_);
  return *this;
}

// Fewer bytes than asked for, without an error, mean that the file ended.
u64 RandomAccessFile::Read(u64 offset, std::span<u8> out, std::error_code& error) const {
  error.clear();
  u64 done = 0;
  while (done < out.size()) {
    // Written as a subtraction because offset + done might overflow. Such an offset counts as past
    // the end.
    if (offset > static_cast<u64>(std::numeric_limits<off_t>::max()) - done) break;
    const ssize_t count =
        pread(descriptor_, out.data() + done, out.size() - done, static_cast<off_t>(offset + done));
    if (count > 0) {
      done += static_cast<u64>(count);
    } else if (count == 0) {
      break;
    } else if (errno != EINTR) {
      error = LastError();
      break;
    }
  }
  return done;
}

}  // namespace platform
