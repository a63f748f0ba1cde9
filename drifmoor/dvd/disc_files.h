// Which file lies where on the disc, by the table that the game has in its memory.
//
// Threads: main thread.
#pragma once

#include <string>

#include "platform/types.h"

struct DiscFile {
  std::string path;
  u64 start;
  u32 size;
};

// The file that has this byte; an empty one has its first. Null: none.
const DiscFile* FindDiscFile(u64 offset);

// A place as the game names it: in bytes, or else in words of 4.
struct DiscPlace {
  const DiscFile* file;  // null: nothing lies there
  u32 position;          // in the file
};
DiscPlace FindDiscPlace(u32 offset);
