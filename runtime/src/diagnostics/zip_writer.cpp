/*
 * Builds an archive in a ".part" file beside the target and gives it the real name only when
 * everything has succeeded. An accepted Add writes a header and the raw bytes at once and
 * remembers name, checksum, size and offset; Finish repeats these in the closing directory. The
 * first error is kept, stops later writes and comes out of Finish, so a caller needn't check in
 * between.
 */
#include "diagnostics/zip_writer.h"

#include <zlib.h>

#include <cerrno>
#include <limits>

#include "platform/atomic_file.h"

namespace fs = std::filesystem;

namespace {

// Numbers of the format, the lowest byte first.
class Record {
 public:
  Record& U16(u16 value) {
    bytes_ += static_cast<char>(value & 0xFF);
    bytes_ += static_cast<char>(value >> 8);
    return *this;
  }
  Record& U32(u32 value) {
    return U16(static_cast<u16>(value & 0xFFFF)).U16(static_cast<u16>(value >> 16));
  }
  Record& Text(std::string_view text) {
    bytes_ += text;
    return *this;
  }
  const std::string& Bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

constexpr u16 kVersion = 20;
constexpr u16 kNamesAreUtf8 = 0x0800;
constexpr u16 kStored = 0;
// The date packs years since 1980, month and day: 46 * 512 + 1 * 32 + 1 = 0x5C21. With a fixed
// time, equal contents give equal archives.
constexpr u16 kMidnight = 0, kNewYear2026 = 0x5C21;

// What the headers at a file and in the directory have in common.
void AddFileFields(Record& record, u32 crc, u32 size, u64 nameLength) {
  record.U16(kVersion).U16(kNamesAreUtf8).U16(kStored).U16(kMidnight).U16(kNewYear2026);
  // The size stands twice, packed and unpacked, which are the same for stored files. The last zero
  // is the length of an absent extra field.
  record.U32(crc).U32(size).U32(size).U16(static_cast<u16>(nameLength)).U16(0);
}

}  // namespace

ZipWriter::ZipWriter(fs::path path)
    : path_(std::move(path)), unfinished_(fs::path(path_) += ".part") {
  errno = 0;
  file_.open(unfinished_, std::ios::binary | std::ios::trunc);
  if (!file_) Fail({errno, std::generic_category()});
}

ZipWriter::~ZipWriter() {
  // Closed first, because Windows doesn't delete an open file. After a successful Finish the
  // ".part" name is gone and nothing is removed.
  file_.close();
  std::error_code ignored;
  fs::remove(unfinished_, ignored);
}

void ZipWriter::Fail(std::error_code error) {
  // A stream can fail and leave errno at 0, which would read as success; io_error stands in then.
  if (!error_) error_ = error ? error : std::make_error_code(std::errc::io_error);
}

void ZipWriter::Write(std::string_view bytes) {
  if (error_) return;
  errno = 0;
  if (!file_.write(bytes.data(), static_cast<std::streamsize>(bytes.size()))) {
    Fail({errno, std::generic_category()});
  }
  position_ += bytes.size();
}

void ZipWriter::Add(std::string name, std::string_view contents) {
  constexpr u64 kLargest = std::numeric_limits<u32>::max();
  // The count is a 16-bit field: the 65536th file is refused. A refusal also makes Finish fail.
  if (name.size() > std::numeric_limits<u16>::max() ||
      entries_.size() == std::numeric_limits<u16>::max() || contents.size() >= kLargest ||
      position_ + contents.size() >= kLargest) {
    return Fail(std::make_error_code(std::errc::file_too_large));
  }
  const auto* bytes = reinterpret_cast<const Bytef*>(contents.data());
  const u32 crc = static_cast<u32>(crc32_z(0, bytes, contents.size()));
  const u32 size = static_cast<u32>(contents.size());
  Record header;
  header.U32(0x04034B50);
  AddFileFields(header, crc, size, name.size());
  header.Text(name);
  const u32 offset = static_cast<u32>(position_);
  Write(header.Bytes());
  Write(contents);
  entries_.push_back({std::move(name), crc, size, offset});
}

std::error_code ZipWriter::Finish() {
  Record directory;
  for (const Entry& entry : entries_) {
    directory.U32(0x02014B50).U16(kVersion);
    AddFileFields(directory, entry.crc, entry.size, entry.name.size());
    directory.U16(0).U16(0).U16(0).U32(0);  // no comment, first disk, no attributes
    directory.U32(entry.offset).Text(entry.name);
  }
  // Taken before the end record is appended, which this size must not include. Nothing of the
  // directory is written yet, so position_ is still its start.
  const u64 size = directory.Bytes().size();
  if (position_ + size > std::numeric_limits<u32>::max()) {
    Fail(std::make_error_code(std::errc::file_too_large));
  }
  const u16 count = static_cast<u16>(entries_.size());
  directory.U32(0x06054B50).U16(0).U16(0).U16(count).U16(count);
  directory.U32(static_cast<u32>(size)).U32(static_cast<u32>(position_)).U16(0);
  Write(directory.Bytes());
  errno = 0;
  file_.close();
  if (!file_) Fail({errno, std::generic_category()});
  if (!error_) error_ = platform::MoveReplacing(unfinished_, path_);
  return error_;
}
