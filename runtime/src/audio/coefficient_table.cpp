/*
 * Finds the coefficient file, checks its size and turns its words into host order. A copy beside
 * the executable wins; only without one are the current folder and its parents searched. The first
 * file found is final: if it is bad, loading throws and looks no further.
 */
#include "audio/coefficient_table.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "config/config_places.h"
#include "platform/big_endian.h"

namespace AxDspHle {

namespace {

constexpr const char* kFileName = "dsp_coef.bin";

bool IsFile(const std::filesystem::path& path) {
  // With an error code, a missing or unreadable path counts as no file and doesn't throw.
  std::error_code ignored;
  return std::filesystem::is_regular_file(path, ignored);
}

// Empty when there is none.
std::filesystem::path FindTable() {
  if (const auto folder = RuntimeConfigFile::ExecutableDirectory()) {
    if (IsFile(*folder / kFileName)) return *folder / kFileName;
  }
  std::error_code ignored;
  std::filesystem::path folder = std::filesystem::current_path(ignored);
  while (!folder.empty()) {
    const std::filesystem::path path = folder / "runtime" / "assets" / "dsp" / kFileName;
    if (IsFile(path)) return path;
    // The root is its own parent, so the climb would never end without this.
    if (folder.parent_path() == folder) break;
    folder = folder.parent_path();
  }
  return {};
}

}  // namespace

CoefficientTable LoadCoefficientTable() {
  const std::filesystem::path path = FindTable();
  if (path.empty()) {
    throw std::runtime_error("Missing bundled Wii DSP coefficient ROM (dsp_coef.bin)");
  }
  const std::string name = RuntimeConfigFile::PathToUtf8(path);
  CoefficientTable table;
  std::ifstream file(path, std::ios::binary);
  std::error_code error;
  // Exactly 4096 bytes: 2048 words of two.
  if (!file || std::filesystem::file_size(path, error) != sizeof table || error) {
    throw std::runtime_error("Bundled Wii DSP coefficient ROM has an invalid size: " + name);
  }
  if (!file.read(reinterpret_cast<char*>(table.data()), sizeof table)) {
    throw std::runtime_error("Failed to read bundled Wii DSP coefficient ROM: " + name);
  }
  for (s16& value : table) value = ByteSwap(value);
  return table;
}

}  // namespace AxDspHle
