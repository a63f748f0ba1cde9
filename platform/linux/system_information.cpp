/*
 * Gathers the names of processor and system and the sizes of memory from system calls and text
 * files, which ReadValue searches. A name that can't be found reads "Unknown".
 */
#include "platform/system_information.h"

#include <sys/sysinfo.h>
#include <sys/utsname.h>

#include <cstdlib>
#include <fstream>
#include <string_view>

namespace platform {
namespace {

// The value of the first line that starts with `key`, up to its end and without quotes.
std::string ReadValue(const char* path, std::string_view key, char separator) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(key)) continue;
    size_t start = line.find(separator);
    if (start == std::string::npos) continue;
    // PRETTY_NAME="Some Linux" gives Some Linux: quotes and blanks go at both ends, those inside
    // stay.
    start = line.find_first_not_of(" \t\"", start + 1);
    if (start == std::string::npos) break;
    const size_t end = line.find_last_not_of(" \t\"");
    return line.substr(start, end + 1 - start);
  }
  return "Unknown";
}

}  // namespace

std::string ProcessorName() { return ReadValue("/proc/cpuinfo", "model name", ':'); }

std::string SystemName() {
  const std::string distribution = ReadValue("/etc/os-release", "PRETTY_NAME", '=');
  utsname kernel{};
  if (uname(&kernel) != 0) return distribution;
  return distribution + ", " + kernel.sysname + " " + kernel.release;
}

u64 MemoryBytes() {
  struct sysinfo memory {};
  sysinfo(&memory);
  // totalram counts units of mem_unit bytes, not always single bytes.
  return u64{memory.totalram} * memory.mem_unit;
}

u64 AvailableMemoryBytes() {
  // The file counts in units of 1024 bytes: "2048 kB" gives 2'097'152. "Unknown" is no number and
  // gives 0.
  return std::strtoull(ReadValue("/proc/meminfo", "MemAvailable", ':').c_str(), nullptr, 10) * 1024;
}

}  // namespace platform
