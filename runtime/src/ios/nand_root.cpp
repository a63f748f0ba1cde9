/*
 * Settles which host folder holds the console's flash file system and makes it ready for use.
 * DiscoverNandRootPath takes the configured folder or creates a managed one, has missing starter
 * files copied in, and then ensures the console settings inside it. GetNandBasePath builds on that
 * result and adds the title's data folder. Both keep their result for the life of the process.
 * Where the root can't be used, the code calls FailNandRoot, which never returns, so the lines
 * after such a check may rely on it.
 */
#include "ios/nand_root.h"

#include <ctime>
#include <iostream>

#include "config/config_places.h"
#include "config/user_config.h"
#include "diagnostics/fatal_report.h"
#include "ios/console_settings.h"
#include "ios/title_identity.h"
#include "platform/atomic_file.h"
#include "postmortem/crash_file.h"

namespace fs = std::filesystem;

namespace {

// The console's message service as it is before its first use.
constexpr const char* kBootstrapFiles[] = {
    "shared2/wc24/misc.bin",          "shared2/wc24/nwc24dl.bin",
    "shared2/wc24/nwc24fl.bin",       "shared2/wc24/nwc24fls.bin",
    "shared2/wc24/nwc24msg.cbk",      "shared2/wc24/nwc24msg.cfg",
    "shared2/wc24/mbox/Readme.txt",   "shared2/wc24/mbox/wc24recv.ctl",
    "shared2/wc24/mbox/wc24recv.mbx", "shared2/wc24/mbox/wc24send.ctl",
    "shared2/wc24/mbox/wc24send.mbx"};

// A path that can't be queried counts as no folder; the error_code form keeps that from throwing.
bool IsFolder(const fs::path& path) {
  std::error_code error;
  return fs::is_directory(path, error);
}

// Looks for the folder alone. A single file missing from it shows up later, when CopyBootstrapFile
// tries to read it.
bool HoldsBootstrapFiles(const fs::path& folder) { return IsFolder(folder / "shared2" / "wc24"); }

void Log(const char* text, const fs::path& path) {
  std::cerr << "[nand] " << text << RuntimeConfigFile::PathToUtf8(path) << std::endl;
}

// Tells the player later that this folder is the program's and not a copy of a console.
void WriteMarker(const fs::path& root) {
  const fs::path marker = root / ".vrk_recompiled_managed_nand";
  std::error_code error;
  if (fs::exists(marker, error)) return;
  error = platform::CreateFileExclusively(marker, "version=1\n");
  // Another start may create the marker between the check above and this call, which is as good as
  // having written it here.
  if (error && error != std::errc::file_exists) {
    RuntimeNandPath::FailNandRoot("Unable to finish managed NAND initialization", root, error);
  }
}

// What the player can do about a console folder that can't be used.
std::string Advice(std::error_code reason) {
  const auto& setting = RuntimeConfigFile::Get().nand_root;
  // A configured folder comes first, whatever the reason: the player chose it and can choose
  // another.
  if (!setting.Value().empty()) return "Set " + setting.Place() + " and try again.";
  if (reason == std::errc::no_space_on_device) return "Make room on this disk and start again.";
  if (reason == std::errc::read_only_file_system || reason == std::errc::permission_denied) {
    return "The game keeps its saves there. Make the folder writable and start again.";
  }
  // Also reached without a system reason, or when something other than a folder lies at that path.
  return "Mend or remove that and start again, or set " + setting.Place() +
         " to a copy of a console's memory.";
}

// Creates the data folder but returns the root, since console paths are joined to the root.
// relative_path() drops the leading slash of "/title/..."; joined with it, the path would count as
// absolute on POSIX and replace the root.
fs::path PrepareTitleFolder(const fs::path& root) {
  const fs::path folder = root / fs::path(TitleDataFolder()).relative_path();
  std::error_code error;
  fs::create_directories(folder, error);
  // The outcome decides, not the error code: a folder that is there is good enough. The code only
  // supplies the reason for the report.
  if (!IsFolder(folder)) {
    RuntimeNandPath::FailNandRoot("Unable to prepare title data directory", folder, error);
  }
  Log("[kelvane-title-data-directory] path=", folder);
  return root;
}

}  // namespace

const fs::path& RuntimeNandPath::DiscoverNandRootPath() {
  // The static initializer runs once, and other threads that arrive meanwhile wait for it. The
  // path is allocated and never freed, so the reference stays good even while other statics are
  // destroyed at exit.
  static const auto& root = *new fs::path([] {
    fs::path found = ResolveNandRootPath();
    std::string message;
    // Gets the path handed over, because a call back to DiscoverNandRootPath from inside its own
    // initializer is not allowed.
    if (!RuntimeNandSettings::Ensure(found, message, std::time(nullptr))) {
      FailNandRoot(message, RuntimeNandSettings::FilePath(found));
    }
    return found;
  }());
  return root;
}

fs::path RuntimeNandPath::ResolveNandRootPath() {
  const std::string configured = RuntimeConfigFile::Get().nand_root.Value();
  if (configured.empty()) return CreateManagedNandRoot();
  // A relative setting is resolved against the configuration's place, so it doesn't depend on
  // where the program was started.
  const fs::path root = RuntimeConfigFile::ResolveRelativeToConfig(configured);
  if (!IsFolder(root)) FailNandRoot("Configured NAND root is not an existing directory", root);
  // Only logged here, while the managed root treats the same failure as fatal: a folder that the
  // player supplied may be usable without these files.
  if (SeedMissingBootstrapFiles(root)) {
    std::cerr << "[nand] first-run WC24 seeding failed for the configured NAND root" << std::endl;
  }
  return root;
}

fs::path RuntimeNandPath::ManagedNandRootPath() {
  return RuntimeConfigFile::ApplicationDataDirectory() / "NAND";
}

fs::path RuntimeNandPath::CreateManagedNandRoot() {
  const fs::path root = ManagedNandRootPath();
  std::error_code error;
  fs::create_directories(root, error);
  // A folder left by an earlier start passes too, so this function can run at every start.
  if (!IsFolder(root)) FailNandRoot("Unable to create managed NAND root", root, error);
  error = SeedMissingBootstrapFiles(root);
  if (error) FailNandRoot("Unable to initialize managed NAND", root, error);
  // Comes last, so that a folder gets its marker only after seeding has succeeded.
  WriteMarker(root);
  Log("using managed NAND root: ", root);
  return root;
}

// The folder beside the executable wins over one in a source tree.
std::optional<fs::path> RuntimeNandPath::BootstrapPayloadPath() {
  if (const auto program = RuntimeConfigFile::ExecutableDirectory()) {
    const fs::path shipped = *program / "wii_bootstrap";
    if (HoldsBootstrapFiles(shipped)) return shipped;
  }
  // A developer starts the program somewhere below the sources.
  std::error_code error;
  // If the current folder can't be determined, the path is empty and the loop doesn't run.
  // Otherwise it climbs one level at a time: /a/b/c, /a/b, /a, /.
  for (fs::path folder = fs::current_path(error); !folder.empty();) {
    const fs::path source = folder / "runtime" / "assets" / "wii";
    if (HoldsBootstrapFiles(source)) return source;
    const fs::path parent = folder.parent_path();
    // The parent of the topmost folder is that folder itself, so without this check the loop would
    // never end.
    if (parent == folder) break;
    folder = parent;
  }
  return std::nullopt;
}

// Stops at the first file that fails. Those copied before it stay, and the next start passes over
// them and goes on with the rest.
std::error_code RuntimeNandPath::SeedMissingBootstrapFiles(const fs::path& root) {
  const auto payload = BootstrapPayloadPath();
  if (!payload) return std::make_error_code(std::errc::no_such_file_or_directory);
  for (const char* file : kBootstrapFiles) {
    std::error_code error;
    if (CopyBootstrapFile(*payload, root, file, error)) continue;
    Log("could not create ", root / file);
    return error;
  }
  return {};
}

// True means that the destination is there, whether copied now or present before. Otherwise
// `error` holds the first step that failed, since each later step runs only if there was no error
// so far.
bool RuntimeNandPath::CopyBootstrapFile(const fs::path& payload, const fs::path& root,
                                        const fs::path& relative, std::error_code& error) {
  const fs::path destination = root / relative;
  if (fs::exists(destination, error)) {
    error.clear();
    return true;
  }
  fs::create_directories(destination.parent_path(), error);
  std::string bytes;
  if (!error) error = platform::ReadWholeFile(payload / relative, bytes);
  // A full disc must not leave an empty file that the next start takes for a good one.
  if (!error) error = platform::CreateFileExclusively(destination, bytes);
  // A second start at the same moment brings the same file.
  if (error == std::errc::file_exists) error.clear();
  return !error;
}

// Writes the console lines and the crash file before it shows the popup, so that neither depends
// on it. The advice follows from `reason`; without one, the message stands alone.
void RuntimeNandPath::FailNandRoot(const std::string& message, const fs::path& path,
                                   std::error_code reason) {
  const std::string name = RuntimeConfigFile::PathToUtf8(path);
  const std::string why = reason ? message + ": " + reason.message() : message;
  const std::string advice = Advice(reason);
  std::cerr << "[nand] ERROR: " << why << ": " << name << "\n[nand] " << advice << std::endl;
  const std::string text = why + "\n\nPath: " + name + "\n\n" + advice;
  RuntimeCrash::WriteCrashArtifacts("nand_root", text, nullptr);
  SetRuntimeExitCode(1);
  ShowRuntimeFatalPopup("NAND initialization failed", text);
  MarkFatalErrorReported();
  // Possibly not the main thread, whose objects must then live on.
  RuntimeCrash::EndProcessNow(1);
}

// The root is settled first, then the data folder is created below it. That happens in the first
// call only, so a later change of the game code creates no further folder here.
const fs::path& GetNandBasePath() {
  static const auto& base =
      *new fs::path(PrepareTitleFolder(RuntimeNandPath::DiscoverNandRootPath()));
  return base;
}
