/*
 * Converts between the table's flat rows and a tree of DiscEntry, and finds or adds entries in
 * that tree by path. Reading goes through TableReader, which checks counts, row ranges and names
 * before it uses them; writing goes through TableWriter, which numbers the rows as it walks the
 * tree. Paths are cut into names by NextName and matched in any case by Child.
 */
#include "disc/file_table.h"

#include <algorithm>
#include <cctype>
#include <limits>
#include <stdexcept>

#include "platform/big_endian.h"

namespace {

constexpr u32 kRowSize = 12;
constexpr u32 kFolderBit = 0x01000000;
constexpr int kMaxDepth = 64;  // far above any disc's; the tree is walked by recursion

[[noreturn]] void FailDamaged() {
  throw std::runtime_error("The disc's table of files is damaged");
}

struct Row {
  u32 kindAndName;
  u32 place;  // a file's offset in words; a folder's parent
  u32 size;   // a folder's: the row behind its last one
};

class TableReader {
 public:
  explicit TableReader(std::span<const u8> table) : table_(table) {
    if (table.size() < kRowSize) FailDamaged();
    rows_ = LoadBigEndian<u32>(&table[8]);
    // The root's size is the number of all rows. The product needs 64 bits: 0x15555556 rows times
    // 12 would wrap to 8 in 32 bits and pass.
    if (rows_ == 0 || u64{rows_} * kRowSize > table.size() || !(RowAt(0).kindAndName & kFolderBit))
      FailDamaged();
  }

  u32 Rows() const { return rows_; }

  // Fills a folder with the rows up to `end`.
  void ReadChildren(DiscEntry& folder, u32 first, u32 end, int depth) {
    if (depth > kMaxDepth) FailDamaged();
    // A folder's size is the index behind its last row. With a folder in row 1 of size 4, rows 2
    // and 3 are its children and the loop goes on at row 4.
    for (u32 index = first; index < end;) {
      const Row row = RowAt(index);
      DiscEntry& entry = folder.children.emplace_back();
      entry.name = NameAt(row.kindAndName & 0xFFFFFF);
      entry.folder = (row.kindAndName & kFolderBit) != 0;
      if (entry.folder) {
        // The first test makes the index grow with every folder, so the loop ends; the second
        // keeps a folder inside the one around it. An empty folder has a size of its index plus 1.
        if (row.size <= index || row.size > end) FailDamaged();
        ReadChildren(entry, index + 1, row.size, depth + 1);
        index = row.size;
      } else {
        entry.offset = u64{row.place} * 4;
        entry.size = row.size;
        ++index;
      }
    }
  }

 private:
  Row RowAt(u32 index) const {
    const u8* row = &table_[u64{index} * kRowSize];
    return {LoadBigEndian<u32>(row), LoadBigEndian<u32>(row + 4), LoadBigEndian<u32>(row + 8)};
  }

  std::string NameAt(u32 offset) const {
    // Rows can share a long name: the tree must not outgrow the table.
    constexpr size_t kMaxName = 255;
    const auto names = table_.subspan(u64{rows_} * kRowSize);
    if (offset >= names.size()) FailDamaged();
    const auto begin = names.begin() + offset;
    const auto end = std::find(begin, names.end(), u8{0});
    if (end == names.end() || end == begin || static_cast<size_t>(end - begin) > kMaxName)
      FailDamaged();
    return std::string(begin, end);
  }

  const std::span<const u8> table_;
  u32 rows_;
};

class TableWriter {
 public:
  // Adds the entry's row and name, then those of its children. A root with folder "a" holding file
  // "b", followed by file "c", gives four rows: the root has size 4, "a" has size 3, and the names
  // start at 0, 2 and 4.
  void Add(const DiscEntry& entry, u32 parent) {
    const u32 index = static_cast<u32>(rows_.size());
    const u32 name = static_cast<u32>(names_.size());
    // The name's offset has 24 bits, as the byte above them tells folders from files.
    if (name > 0xFFFFFF) throw std::runtime_error("The disc's table of files has too many names");
    if (index != 0) names_.append(entry.name).push_back('\0');
    if (!entry.folder) {
      if (entry.offset / 4 > std::numeric_limits<u32>::max()) {
        throw std::runtime_error("The disc has no room for all files of the patch sets");
      }
      rows_.push_back({name, static_cast<u32>(entry.offset / 4), entry.size});
      return;
    }
    rows_.push_back({kFolderBit | name, parent, 0});
    for (const DiscEntry& child : entry.children) Add(child, index);
    // Known only after the children are in. The row is looked up by index because their push_back
    // may have moved the rows.
    rows_[index].size = static_cast<u32>(rows_.size());
  }

  std::vector<u8> Bytes() const {
    std::vector<u8> table(rows_.size() * kRowSize);
    u8* out = table.data();
    for (const Row& row : rows_) {
      for (const u32 word : {row.kindAndName, row.place, row.size}) {
        StoreBigEndian(out, word);
        out += 4;
      }
    }
    table.insert(table.end(), names_.begin(), names_.end());
    // Pads with zeros to whole words: 48 bytes of rows and 6 of names become 56.
    table.resize((table.size() + 3) / 4 * 4);
    return table;
  }

 private:
  std::vector<Row> rows_;
  std::string names_;
};

// Cuts the next name off the path; empty at its end.
std::string_view NextName(std::string_view& path) {
  constexpr std::string_view kSeparators = "/\\";
  // With only separators left, find_first_not_of gives npos; the min turns that into the whole
  // rest, so the name comes out empty.
  path.remove_prefix(std::min(path.find_first_not_of(kSeparators), path.size()));
  const std::string_view name = path.substr(0, path.find_first_of(kSeparators));
  path.remove_prefix(name.size());
  return name;
}

DiscEntry* Child(DiscEntry& folder, std::string_view name) {
  const auto found = std::ranges::find_if(
      folder.children, [name](const DiscEntry& entry) { return SameDiscName(entry.name, name); });
  return found == folder.children.end() ? nullptr : &*found;
}

}  // namespace

DiscEntry ParseFileTable(std::span<const u8> table) {
  TableReader reader(table);
  DiscEntry root{.folder = true};
  reader.ReadChildren(root, 1, reader.Rows(), 0);
  return root;
}

std::vector<u8> WriteFileTable(const DiscEntry& root) {
  TableWriter writer;
  writer.Add(root, 0);
  return writer.Bytes();
}

bool SameDiscName(std::string_view a, std::string_view b) {
  // The parameters are unsigned char because std::tolower is undefined for negative values other
  // than EOF.
  return std::ranges::equal(
      a, b, {}, [](unsigned char c) { return std::tolower(c); },
      [](unsigned char c) { return std::tolower(c); });
}

// A path without names, such as "" or "/", gives the root itself.
DiscEntry* FindEntry(DiscEntry& root, std::string_view path) {
  DiscEntry* entry = &root;
  for (std::string_view name = NextName(path); entry && !name.empty(); name = NextName(path)) {
    entry = Child(*entry, name);
  }
  return entry;
}

// The pointer leads into a vector of children: adding a sibling later can make it invalid.
DiscEntry* MakeFile(DiscEntry& root, std::string_view path) {
  DiscEntry* entry = &root;
  int depth = 0;
  for (std::string_view name = NextName(path); !name.empty(); name = NextName(path)) {
    if (!entry->folder || ++depth > kMaxDepth) return nullptr;
    DiscEntry* child = Child(*entry, name);
    // Looks at what is left behind this name, so "a/b/" still makes `b` a file.
    const bool last = path.find_first_not_of("/\\") == std::string_view::npos;
    if (!child)
      child = &entry->children.emplace_back(DiscEntry{.name = std::string(name), .folder = !last});
    entry = child;
  }
  return entry->folder ? nullptr : entry;
}
