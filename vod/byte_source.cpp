#include "vod/byte_source.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <utility>

#include "platform/random_access_file.h"
#include "vod/disc_error.h"

namespace vod {
namespace {

namespace fs = std::filesystem;

class FileSource : public ByteSource {
 public:
  FileSource(platform::RandomAccessFile file, std::string name)
      : file_(std::move(file)), name_(std::move(name)) {}

  u64 Size() const override { return file_.Size(); }

  void Read(u64 offset, std::span<u8> out) const override {
    std::error_code error;
    if (file_.Read(offset, out, error) == out.size()) return;
    if (error) {
      throw DiscError(Failure::Unreadable, "\"" + name_ + "\" can't be read: " + error.message());
    }
    throw DiscError(Failure::Damaged, "\"" + name_ + "\" ends too early: the image is incomplete");
  }

 private:
  const platform::RandomAccessFile file_;
  const std::string name_;
};

class JoinedSource : public ByteSource {
 public:
  explicit JoinedSource(std::vector<std::unique_ptr<ByteSource>> parts) : parts_(std::move(parts)) {
    for (const auto& part : parts_) size_ += part->Size();
  }

  u64 Size() const override { return size_; }

  void Read(u64 offset, std::span<u8> out) const override {
    for (const auto& part : parts_) {
      if (out.empty()) return;
      if (offset >= part->Size()) {
        offset -= part->Size();
        continue;
      }
      const u64 count = std::min<u64>(out.size(), part->Size() - offset);
      part->Read(offset, out.first(count));
      out = out.subspan(count);
      offset = 0;
    }
    if (!out.empty()) {
      throw DiscError(Failure::Damaged, "The image ends too early: is a part of it missing?");
    }
  }

 private:
  const std::vector<std::unique_ptr<ByteSource>> parts_;
  u64 size_ = 0;
};

// The name of part `number` of the image whose first file this is; empty when it can't have any.
fs::path PartPath(const fs::path& first, int number) {
  std::string name = first.filename().string();
  std::string lower = name;
  std::ranges::transform(lower, lower.begin(), [](unsigned char c) { return std::tolower(c); });
  if (lower.ends_with(".part0.iso")) {
    name[name.size() - 5] = static_cast<char>('0' + number);
  } else if (lower.ends_with(".wbfs")) {
    name.back() = static_cast<char>('0' + number);
  } else {
    return {};
  }
  return first.parent_path() / name;
}

}  // namespace

std::unique_ptr<ByteSource> OpenFile(const fs::path& path) {
  std::error_code error;
  platform::RandomAccessFile file = platform::RandomAccessFile::Open(path, error);
  if (error) {
    throw DiscError(Failure::Unreadable,
                    "\"" + path.string() + "\" can't be opened: " + error.message());
  }
  return std::make_unique<FileSource>(std::move(file), path.filename().string());
}

std::unique_ptr<ByteSource> OpenSplitFile(const fs::path& path) {
  std::vector<std::unique_ptr<ByteSource>> parts;
  parts.push_back(OpenFile(path));
  for (int number = 1; number <= 9; ++number) {
    const fs::path next = PartPath(path, number);
    std::error_code error;
    if (next.empty() || !fs::exists(next, error)) break;
    parts.push_back(OpenFile(next));
  }
  if (parts.size() == 1) return std::move(parts.front());
  return std::make_unique<JoinedSource>(std::move(parts));
}

std::vector<u8> ReadBytes(const ByteSource& source, u64 offset, u64 length) {
  if (!Fits(offset, length, source.Size())) {
    throw DiscError(Failure::Damaged, "The image ends too early: it is incomplete or damaged");
  }
  std::vector<u8> bytes(length);
  source.Read(offset, bytes);
  return bytes;
}

}  // namespace vod
