// The folder on the host that holds the console's flash file system.
//
// There are two moments of first use. The root is found and prepared before guest memory
// exists; the title's data folder needs the game code in guest memory and so comes with the
// first path translation. Every failure ends the process with a report.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <system_error>

class RuntimeNandPath {
 public:
  RuntimeNandPath() = delete;

  // The root, decided once per process. Any thread.
  static const std::filesystem::path& DiscoverNandRootPath();

  // The configured folder, which must exist, else the managed one, which is created.
  static std::filesystem::path ResolveNandRootPath();
  static std::filesystem::path ManagedNandRootPath();

  // Copies the console's initial message-service files where they are missing; existing ones
  // are never touched. An error: one is missing afterwards.
  static std::error_code SeedMissingBootstrapFiles(const std::filesystem::path& root);
  // The folder that ships those files; empty when it is nowhere to be found.
  static std::optional<std::filesystem::path> BootstrapPayloadPath();

  // Reports with advice, and ends the process. `reason` is the system's, if it gave one.
  [[noreturn]] static void FailNandRoot(const std::string& message,
                                        const std::filesystem::path& path,
                                        std::error_code reason = {});

 private:
  static std::filesystem::path CreateManagedNandRoot();
  static bool CopyBootstrapFile(const std::filesystem::path& payload,
                                const std::filesystem::path& root,
                                const std::filesystem::path& relative, std::error_code& error);
};

// The root to which console paths are joined. The first call also creates the data folder of
// the running title, so it must come after guest memory holds the game code.
const std::filesystem::path& GetNandBasePath();
