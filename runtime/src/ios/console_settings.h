// The console's factory settings (setting.txt) and the identity that follows from them.
//
// The file is the console's own scrambled text. It is written once, when there is none, and
// never changed or repaired: it may come from the player's real console.
#pragma once

#include <array>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "platform/types.h"

class RuntimeNandSettings {
 public:
  RuntimeNandSettings() = delete;
  using Map = std::map<std::string, std::string>;

  static std::filesystem::path FilePath(const std::filesystem::path& nandRoot);
  // Empty when the file is missing or too short.
  static std::optional<Map> Read(const std::filesystem::path& nandRoot);
  // Whether serial number, product code, area and region are all there and well-formed.
  static bool HasIdentity(const Map& settings);

  // Nine digits from the clock; empty for a time before 1970.
  static std::string GenerateSerial(s64 unixSeconds);
  // The file's 256 bytes; empty for a serial number that no console has.
  static std::optional<std::vector<u8>> EncodeNew(const std::string& serial);
  static std::optional<std::filesystem::path> CreateScratchDirectory(
      const std::filesystem::path& parent, const std::string& token, std::error_code& error);

  // True when a valid file exists afterwards; otherwise `message` says why not.
  static bool Ensure(const std::filesystem::path& nandRoot, std::string& message, s64 unixSeconds);
};

class RuntimeConsoleIdentity {
 public:
  RuntimeConsoleIdentity() = delete;

  struct Identity {
    std::string serial;
    std::string productCode;
    std::string productArea;
    std::string gameRegion;
    std::array<u8, 6> macAddress{};
  };

  // Loaded once per process. Any thread.
  static const Identity& Current();
  // Ends the process with a report when the file has no valid identity.
  static Identity LoadFromNand();
};
