#include "ios/console_settings.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <string_view>

#include "ios/nand_root.h"
#include "platform/atomic_file.h"
#include "platform/process.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t kFileSize = 256;

// The console's own scrambling of this file: each byte is combined with the low byte of a key that
// turns by one bit a byte.
class Scrambler {
 public:
  u8 Next(u8 byte) {
    const u8 result = static_cast<u8>(byte ^ key_);
    key_ = std::rotl(key_, 1);
    return result;
  }

 private:
  u32 key_ = 0x73B5DBFA;
};

struct IdentityField {
  const char* name;
  size_t longest;
};
constexpr IdentityField kIdentityFields[] = {{"SERNO", 9}, {"CODE", 5}, {"AREA", 3}, {"GAME", 2}};

bool IsSerial(const std::string& text) {
  return std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; }) &&
         text.find_first_not_of('0') != std::string::npos;
}

std::string Descramble(std::string_view bytes) {
  Scrambler scrambler;
  std::string text;
  for (const char byte : bytes.substr(0, kFileSize)) {
    const u8 character = scrambler.Next(static_cast<u8>(byte));
    if (character == 0) break;
    if (character != '\r') text += static_cast<char>(character);
  }
  return text;
}

// The low 24 bits of the 32-bit FNV-1a hash.
u32 HashSerial(const std::string& serial) {
  u32 hash = 0x811C9DC5;
  for (const char character : serial) {
    hash = (hash ^ static_cast<u8>(character)) * 0x01000193;
  }
  return hash & 0xFFFFFF;
}

// A name that no other process and no other thread uses.
std::string ScratchToken() {
  static std::atomic<u32> s_sequence{0};
  return fmt::format("{}-{}-{}", platform::ProcessId(),
                     std::chrono::steady_clock::now().time_since_epoch().count(), s_sequence++);
}

bool IsValid(const fs::path& nandRoot) {
  const auto settings = RuntimeNandSettings::Read(nandRoot);
  return settings && RuntimeNandSettings::HasIdentity(*settings);
}

}  // namespace

fs::path RuntimeNandSettings::FilePath(const fs::path& nandRoot) {
  return nandRoot / "title/00000001/00000002/data/setting.txt";
}

std::optional<RuntimeNandSettings::Map> RuntimeNandSettings::Read(const fs::path& nandRoot) {
  std::string bytes;
  if (platform::ReadWholeFile(FilePath(nandRoot), bytes) || bytes.size() < kFileSize) {
    return std::nullopt;
  }
  const std::string text = Descramble(bytes);
  Map settings;
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find('\n', start), text.size());
    const std::string line = text.substr(start, end - start);
    const size_t equals = line.find('=');
    if (equals != std::string::npos && equals != 0) {
      settings.emplace(line.substr(0, equals), line.substr(equals + 1));  // the first one counts
    }
    start = end + 1;
  }
  return settings;
}

bool RuntimeNandSettings::HasIdentity(const Map& settings) {
  for (const IdentityField& field : kIdentityFields) {
    const auto found = settings.find(field.name);
    if (found == settings.end() || found->second.empty() || found->second.size() > field.longest) {
      return false;
    }
  }
  return IsSerial(settings.at("SERNO"));
}

std::string RuntimeNandSettings::GenerateSerial(s64 unixSeconds) {
  return unixSeconds < 0 ? "" : fmt::format("{:09}", unixSeconds % 1'000'000'000);
}

std::optional<std::vector<u8>> RuntimeNandSettings::EncodeNew(const std::string& serial) {
  if (!HasIdentity({{"SERNO", serial}, {"CODE", "LEH"}, {"AREA", "EUR"}, {"GAME", "EU"}})) {
    return std::nullopt;
  }
  const std::string lines[] = {"AREA=EUR", "MODEL=RVL-001(EUR)", "DVD=0",     "MPCH=0x7FFE",
                               "CODE=LEH", "SERNO=" + serial,    "VIDEO=PAL", "GAME=EU"};
  std::vector<u8> image(kFileSize);
  size_t position = 0;
  Scrambler scrambler;
  for (std::string line : lines) {
    line += "\r\n";
    for (bool placed = false; !placed;) {
      if (position + line.size() > kFileSize) return std::nullopt;
      Scrambler next = scrambler;
      for (size_t i = 0; i < line.size(); ++i) {
        image[position + i] = next.Next(static_cast<u8>(line[i]));
      }
      const auto start = image.begin() + static_cast<std::ptrdiff_t>(position);
      const auto end = start + static_cast<std::ptrdiff_t>(line.size());
      placed = std::find(start, end, 0) == end;
      if (placed) {
        position += line.size();
        scrambler = next;
      } else {
        // The console takes a byte of zero for the end. An empty line in front moves the text to
        // other key bytes.
        image[position++] = scrambler.Next('\n');
      }
    }
  }
  std::fill(image.begin() + static_cast<std::ptrdiff_t>(position), image.end(), u8{0});
  return image;
}

std::optional<fs::path> RuntimeNandSettings::CreateScratchDirectory(const fs::path& parent,
                                                                    const std::string& token,
                                                                    std::error_code& error) {
  constexpr int kAttempts = 128;
  for (int i = 0; i < kAttempts; ++i) {
    const fs::path folder = parent / fmt::format(".setting-init-{}-{}", token, i);
    error.clear();
    if (fs::create_directory(folder, error)) return folder;
    if (error && error != std::errc::file_exists) return std::nullopt;
  }
  error = std::make_error_code(std::errc::file_exists);
  return std::nullopt;
}

bool RuntimeNandSettings::Ensure(const fs::path& nandRoot, std::string& message, s64 unixSeconds) {
  const fs::path file = FilePath(nandRoot);
  std::error_code error;
  const fs::file_status status = fs::symlink_status(file, error);
  if (error && error != std::errc::no_such_file_or_directory) {
    message = "Cannot inspect NAND setting.txt: " + error.message();
    return false;
  }
  if (fs::exists(status)) {
    if (IsValid(nandRoot)) return true;
    message =
        "Existing NAND setting.txt is unreadable or invalid; restore it from this console's backup";
    return false;
  }
  const auto image = EncodeNew(GenerateSerial(unixSeconds));
  if (!image) {
    message = "Cannot initialize NAND settings: invalid system clock";
    return false;
  }
  fs::create_directories(file.parent_path(), error);
  if (error) {
    message = "Cannot create NAND settings directory: " + error.message();
    return false;
  }
  const auto scratch = CreateScratchDirectory(file.parent_path(), ScratchToken(), error);
  if (!scratch) {
    message = "Cannot create temporary NAND settings directory: " + error.message();
    return false;
  }
  const fs::path scratchFile = *scratch / "setting.txt";
  const std::string_view bytes(reinterpret_cast<const char*>(image->data()), image->size());
  std::error_code unsaved = platform::CreateFileExclusively(scratchFile, bytes);
  if (!unsaved) unsaved = platform::MoveWithoutReplacing(scratchFile, file);
  message = unsaved ? "Cannot persist NAND setting.txt: " + unsaved.message()
                    : "Cannot read newly initialized NAND setting.txt";
  fs::remove_all(*scratch, error);
  // Another process may have been first; its file serves as well.
  return IsValid(nandRoot);
}

RuntimeConsoleIdentity::Identity RuntimeConsoleIdentity::LoadFromNand() {
  const fs::path& root = RuntimeNandPath::DiscoverNandRootPath();
  const auto settings = RuntimeNandSettings::Read(root);
  if (!settings || !RuntimeNandSettings::HasIdentity(*settings)) {
    RuntimeNandPath::FailNandRoot(
        "NAND setting.txt is missing or has invalid console identity fields (SERNO, CODE, AREA, "
        "GAME)",
        RuntimeNandSettings::FilePath(root));
  }
  Identity identity;
  identity.serial = settings->at("SERNO");
  identity.productCode = settings->at("CODE");
  identity.productArea = settings->at("AREA");
  identity.gameRegion = settings->at("GAME");
  u32 number = HashSerial(identity.serial);
  if (number == 0 || number == 0xFFFFFF) number ^= 0x5A17C3;  // neither is a usable address
  identity.macAddress = {0x00,
                         0x09,
                         0xBF,
                         static_cast<u8>(number >> 16),
                         static_cast<u8>(number >> 8),
                         static_cast<u8>(number)};
  return identity;
}

const RuntimeConsoleIdentity::Identity& RuntimeConsoleIdentity::Current() {
  static const auto& identity = *new Identity(LoadFromNand());
  return identity;
}
