// The table of files, from discs good and bad.
#include "disc/file_table.h"

#include <gtest/gtest.h>

#include "platform/big_endian.h"

namespace {

// The table stores offsets as 32-bit counts of four bytes, so 0xFFFFFFFF * 4 is the largest it can
// hold. Offsets here are multiples of four, or they wouldn't survive the round trip.
DiscEntry SmallDisc() {
  return {.folder = true,
          .children = {{.name = "a", .offset = 0x100, .size = 5},
                       {.name = "Dir",
                        .folder = true,
                        .children = {{.name = "In.txt", .offset = u64{0xFFFFFFFF} * 4, .size = 9}}},
                       {.name = "z", .offset = 0x200, .size = 0}}};
}

TEST(FileTable, KeepsTheTree) {
  DiscEntry root = ParseFileTable(WriteFileTable(SmallDisc()));
  struct Case {
    const char* path;
    const char* name;  // null: nothing there
    u64 offset;
  };
  // Lookups ignore letter case, take either slash and skip repeated ones. Two dots are an ordinary
  // name that isn't there, not a way up.
  const Case cases[] = {{"/a", "a", 0x100},    {"dir\\IN.TXT", "In.txt", u64{0xFFFFFFFF} * 4},
                        {"//Dir//", "Dir", 0}, {"/Dir/a", nullptr, 0},
                        {"/a/b", nullptr, 0},  {"/z", "z", 0x200},
                        {"/../a", nullptr, 0}};
  for (const Case& c : cases) {
    const DiscEntry* entry = FindEntry(root, c.path);
    ASSERT_EQ(entry != nullptr, c.name != nullptr) << c.path;
    if (!entry) continue;
    EXPECT_EQ(entry->name, c.name);
    EXPECT_EQ(entry->offset, c.offset) << c.path;
  }
  EXPECT_EQ(MakeFile(root, "/a/b"), nullptr);  // a file stands in the way
  EXPECT_EQ(MakeFile(root, "/dir"), nullptr);
  // The missing folder is created on the way, so Dir then holds In.txt and new.
  ASSERT_NE(MakeFile(root, "/dir/new/file"), nullptr);
  EXPECT_EQ(FindEntry(root, "/Dir")->children.size(), 2u);
  EXPECT_FALSE(FindEntry(root, "/Dir/new/file")->folder);
}

TEST(FileTable, RefusesContradictions) {
  const std::vector<u8> good = WriteFileTable(SmallDisc());  // rows: root, a, Dir, In.txt, z
  struct Case {
    const char* what;
    size_t at;
    u32 value;
  };
  // Rows have 12 bytes, with the type and name in the first word and the count or end at byte 8.
  // 0x15555556 * 12 is 2^32 + 8, which would shrink to 8 in 32 bits and pass for a small table.
  // Dir is row 2, so its end must be at least 3 and at most 5, the end of the root.
  const Case cases[] = {{"root is a file", 0, 0},
                        {"no rows", 8, 0},
                        {"more rows than table", 8, 0x15555556},
                        {"name behind the names", 12, 0x00FFFFFF},
                        {"folder ends before it begins", 2 * 12 + 8, 2},
                        {"folder ends behind its parent", 2 * 12 + 8, 6}};
  for (const Case& c : cases) {
    std::vector<u8> table = good;
    StoreBigEndian(&table[c.at], c.value);
    EXPECT_THROW(ParseFileTable(table), std::runtime_error) << c.what;
  }
  // Eight bytes stop short of the field with the number of rows.
  EXPECT_THROW(ParseFileTable(std::span(good).first(8)), std::runtime_error);
  DiscEntry deep{.folder = true};
  // Each folder gets a single child, so no list grows again and the pointer stays valid.
  DiscEntry* last = &deep;
  for (int i = 0; i < 1000; ++i)
    last = &last->children.emplace_back(DiscEntry{.name = "d", .folder = true});
  // Written without complaint, but a thousand nested folders are too deep for the reader.
  EXPECT_THROW(ParseFileTable(WriteFileTable(deep)), std::runtime_error);
}

}  // namespace
