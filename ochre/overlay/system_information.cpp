#include "ochre/overlay/system_information.h"

#include <sys/sysinfo.h>
#include <sys/utsname.h>

#include <fstream>
#include <string>

#include "ochre/device/device.h"
#include "ochre/log/log.h"

namespace ochre {
namespace {

constexpr Module Log{"ochre::system_info"};

// The value of the first line that starts with `key`, up to its end and without quotes; else empty.
std::string ReadValue(const char* path, std::string_view key, char separator) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(key)) continue;
    size_t start = line.find(separator);
    if (start == std::string::npos) continue;
    start = line.find_first_not_of(" \t\"", start + 1);
    if (start == std::string::npos) return {};
    const size_t end = line.find_last_not_of(" \t\"");
    return line.substr(start, end + 1 - start);
  }
  return {};
}

std::string ProcessorName() {
  const std::string name = ReadValue("/proc/cpuinfo", "model name", ':');
  if (!name.empty()) return name;
  Log.report(OCHRE_LOG_ERROR, "Unable to read the processor name");
  return "Unknown";
}

std::string SystemName() {
  const std::string distribution = ReadValue("/etc/os-release", "PRETTY_NAME", '=');
  utsname kernel{};
  if (uname(&kernel) != 0) {
    Log.report(OCHRE_LOG_ERROR, "Unable to read the system's version");
    return distribution.empty() ? "Unknown" : distribution;
  }
  return fmt::format("{}, {} {}", distribution.empty() ? "Unknown" : distribution, kernel.sysname,
                     kernel.release);
}

}  // namespace

void log_system_information() {
  Log.report(OCHRE_LOG_INFO, "CPU model: {}", ProcessorName());
  struct sysinfo memory {};
  sysinfo(&memory);
  Log.report(OCHRE_LOG_INFO, "Memory: {} MiB", (u64{memory.totalram} * memory.mem_unit) >> 20);
  Log.report(OCHRE_LOG_INFO, "Architecture: x86_64");
  Log.report(OCHRE_LOG_INFO, "OS: {}", SystemName());
  Log.report(OCHRE_LOG_INFO, "Detected GPU: {}", std::string_view(webgpu::g_adapterInfo.device));
}

}  // namespace ochre
