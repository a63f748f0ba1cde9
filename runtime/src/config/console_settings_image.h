// The console's SYSCONF file: its system settings as named entries.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace WiiSysconf {

struct Entry {
  std::string name;      // 1 to 32 bytes
  int type = 0;          // 0 to 7; 1 and 2 carry a length, 3 is a single byte
  std::vector<u8> data;  // written as it is
};

// The whole 16 KiB file. Throws std::invalid_argument for a name that is empty or too long and
// std::length_error when the entries don't fit.
std::vector<u8> Build(const std::vector<Entry>& entries);

}  // namespace WiiSysconf
