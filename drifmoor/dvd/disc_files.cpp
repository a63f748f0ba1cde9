/*
 * Flattens the folder tree of the disc's file table into one list sorted by place, and finds the
 * file at an offset by binary search. The list is made at the first lookup, so the table must be
 * in memory by then. It is not changed or freed afterwards, so pointers to its files stay valid.
 */
#include "drifmoor/dvd/disc_files.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "disc/file_table.h"
#include "guest_memory.h"

namespace {

void Collect(const DiscEntry& folder, const std::string& path, std::vector<DiscFile>& files) {
  for (const DiscEntry& entry : folder.children) {
    const std::string name = path + "/" + entry.name;
    if (entry.folder) {
      Collect(entry, name, files);
    } else {
      files.push_back({name, entry.offset, entry.size});
    }
  }
}

std::vector<DiscFile> ReadTable() {
  const u32 table = Memory::Read32(0x80000038), size = Memory::Read32(0x8000003C);
  std::vector<DiscFile> files;
  Collect(ParseFileTable({Memory::GetPointer(table, size), size}), "", files);
  // An empty file may share its place with another, which must then be the last one there.
  std::ranges::sort(files, {},
                    [](const DiscFile& file) { return std::pair(file.start, file.size); });
  return files;
}

}  // namespace

const DiscFile* FindDiscFile(u64 offset) {
  static const std::vector<DiscFile>& files = *new std::vector<DiscFile>(ReadTable());
  const auto behind = std::ranges::upper_bound(files, offset, {}, &DiscFile::start);
  if (behind == files.begin()) return nullptr;
  // Of the files that start at or before the offset, only the last can hold it; a gap behind that
  // one gives null.
  const DiscFile& file = *std::prev(behind);
  return offset < file.start + std::max(file.size, 1u) ? &file : nullptr;
}

DiscPlace FindDiscPlace(u32 offset) {
  // Bytes come first: 0x1000 means byte 0x4000 only if no file has byte 0x1000. 64 bits keep the
  // product whole.
  for (const u64 bytes : {u64{offset}, u64{offset} * 4}) {
    if (const DiscFile* const file = FindDiscFile(bytes)) {
      return {file, static_cast<u32>(bytes - file->start)};
    }
  }
  return {nullptr, 0};
}
