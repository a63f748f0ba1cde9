// Feeds the reader of file tables with whatever the fuzzing driver thinks of. A table that it takes
// must survive being written and read again.
#include <cstdlib>
#include <stdexcept>

#include "disc/file_table.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
  DiscEntry root;
  try {
    root = ParseFileTable({data, size});
  } catch (const std::runtime_error&) {
    return 0;
  }
  const std::vector<u8> table = WriteFileTable(root);
  if (WriteFileTable(ParseFileTable(table)) != table) std::abort();
  FindEntry(root, {reinterpret_cast<const char*>(data), size});
  return 0;
}
