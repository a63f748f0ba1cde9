// The disc's folders and files: as a tree to change, and as the table that the game searches.
//
// A table is a row for each entry, front to back through the tree, then all names. It comes from
// the disc, so nothing in it is trusted.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

struct DiscEntry {
  std::string name;  // as on the disc; the root has none
  bool folder = false;
  u64 offset = 0;  // of a file, in the game's partition; a multiple of 4
  u32 size = 0;    // of a file
  std::vector<DiscEntry> children;
};

// Throws std::runtime_error when the table contradicts itself.
DiscEntry ParseFileTable(std::span<const u8> table);
// Throws std::runtime_error when an offset is out of the game's reach.
std::vector<u8> WriteFileTable(const DiscEntry& root);

// "/folder/file", in any case; "\" separates like "/". Null: there is none.
DiscEntry* FindEntry(DiscEntry& root, std::string_view path);
// The same, with what is missing created. Null when a file stands in the way or the path is empty.
DiscEntry* MakeFile(DiscEntry& root, std::string_view path);
// A disc's names in any case, as the game itself compares them.
bool SameDiscName(std::string_view a, std::string_view b);
