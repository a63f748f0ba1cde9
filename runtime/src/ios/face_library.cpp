#include "ios/face_library.h"

#include <string>

#include "config/disc_places.h"
#include "ios/nand_files.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "platform/atomic_file.h"
#include "platform/big_endian.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kFaceLibResourceName = "RFL_Res.dat";

constexpr u32 kU8Magic = 0x55AA382D;
constexpr u64 kU8HeaderSize = 32;
constexpr u64 kU8NodeSize = 12;

u32 Word(std::string_view bytes, u64 offset) { return LoadBigEndian<u32>(bytes.data() + offset); }

}  // namespace

bool IsFaceLibResourcePath(std::string_view consolePath) {
  return consolePath == "/shared2/menu/FaceLib/RFL_Res.dat";
}

std::string_view FindInU8Archive(std::string_view archive, std::string_view name) {
  if (archive.size() < kU8HeaderSize || Word(archive, 0) != kU8Magic) return {};
  const u64 nodes = Word(archive, 4);
  if (nodes + kU8NodeSize > archive.size()) return {};
  const u64 count = Word(archive, nodes + 8);  // the root's
  const u64 names = nodes + kU8NodeSize * count;
  if (names >= archive.size()) return {};

  // The nodes lie in the order of a walk through the folders, so this finds files at any depth.
  for (u64 node = nodes + kU8NodeSize; node < names; node += kU8NodeSize) {
    const u32 typeAndName = Word(archive, node);
    const u64 nameAt = names + (typeAndName & 0xFFFFFF);
    if (nameAt >= archive.size()) return {};
    const std::string_view rest = archive.substr(nameAt);
    if (typeAndName >> 24 != 0 || rest.substr(0, rest.find('\0')) != name) continue;
    const u64 offset = Word(archive, node + 4);
    const u64 size = Word(archive, node + 8);
    return offset + size <= archive.size() ? archive.substr(offset, size) : std::string_view{};
  }
  return {};
}

bool SeedFaceLibResource(const fs::path& path) {
  const fs::path disc = RuntimeConfigFile::ResolvedDvdRoot();
  std::string archive;
  if (!disc.empty()) platform::ReadWholeFile(disc / "files/contents/RFLRes01.arc", archive);
  const std::string_view resource = FindInU8Archive(archive, kFaceLibResourceName);
  if (resource.empty()) {
    LogNandError("FaceLibSeed", "Failed to locate %s in RFLRes01.arc", kFaceLibResourceName);
    return false;
  }
  CreateParentDirectories(path);
  if (platform::ReplaceFile(path, resource)) {
    LogNandError("FaceLibSeed", "Failed to write %s", HostPathText(path).c_str());
    return false;
  }
  return true;
}
