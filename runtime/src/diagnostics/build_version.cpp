/*
 * Finds the version text to show: the generated constant goes first, then the fingerprint file
 * beside the program, then a fixed phrase.
 */
#include "diagnostics/build_version.h"

#include "config/config_places.h"
#include "embedded_image.h"
#include "platform/atomic_file.h"

// A plain text search, not a JSON parser: "SetupVersion": "1.4" gives 1.4. The value ends at the
// next quotation mark, even an escaped one, and a missing piece gives an empty result.
std::string FindSetupVersion(std::string_view fingerprint) {
  constexpr std::string_view kName = "\"SetupVersion\"";
  size_t at = fingerprint.find(kName);
  if (at == std::string_view::npos) return {};
  at = fingerprint.find(':', at + kName.size());
  if (at == std::string_view::npos) return {};
  const size_t open = fingerprint.find('"', at);
  if (open == std::string_view::npos) return {};
  const size_t close = fingerprint.find('"', open + 1);
  if (close == std::string_view::npos) return {};
  return std::string(fingerprint.substr(open + 1, close - open - 1));
}

std::string BuildVersionText() {
  std::string version = kVrkSetupVersion;
  if (version.empty()) {
    if (const auto folder = RuntimeConfigFile::ExecutableDirectory()) {
      std::string fingerprint;
      platform::ReadWholeFile(*folder / "build-fingerprint.json", fingerprint);
      version = FindSetupVersion(fingerprint);
    }
  }
  return version.empty() ? "version unknown" : version;
}
