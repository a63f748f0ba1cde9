// Operations on files and folders by their path.
#include "drifmoor/nand/functions.h"
#include "drifmoor/nand/library_types.h"
#include "guest_memory.h"
#include "ios/guest_buffers.h"
#include "ios/nand_files.h"
#include "ios/nand_paths.h"

namespace fs = std::filesystem;

// Reads the text, then looks at the byte behind it. Only a zero there proves that the text ended
// by itself. One that was cut off at the limit, or that runs out of guest memory, gives nothing,
// so a shortened path isn't taken for a real one.
std::optional<fs::path> ReadNandPath(u32 address) {
  constexpr u32 kLongest = 1024;
  const std::string text = ReadGuestCString(address, kLongest);
  const u32 end = address + static_cast<u32>(text.size());
  if (address == 0 || !Memory::Contains(end, 1) || Memory::Read8(end) != 0) return std::nullopt;
  return TranslateNandPath(text.c_str());
}

s32 NANDCreate_HLE(u32 pathAddress) {
  const std::optional<fs::path> path = ReadNandPath(pathAddress);
  if (!path) return kNandInvalid;
  // A folder of this name counts as well as a file.
  if (PathExists(*path)) return kNandExists;
  return CreateEmptyFile(*path) ? kNandOk : kNandFailed;
}

s32 NANDDelete_HLE(u32 pathAddress) {
  const std::optional<fs::path> path = ReadNandPath(pathAddress);
  if (!path) return kNandInvalid;
  // Asked first, so that a missing name answers -12 and not the -64 of a failed removal.
  if (!PathExists(*path)) return kNandNotFound;
  return NandRemove(*path) ? kNandOk : kNandFailed;
}

s32 NANDCreateDir_HLE(u32 pathAddress) {
  const std::optional<fs::path> path = ReadNandPath(pathAddress);
  if (!path) return kNandInvalid;
  // Making a folder that is already there succeeds; only a file in its place is an error.
  if (PathExists(*path)) return IsDirectory(*path) ? kNandOk : kNandExists;
  return CreateDirectoryPath(*path) ? kNandOk : kNandFailed;
}

// Two words: who owns it, and who may do what.
s32 NANDGetStatus_HLE(u32 pathAddress, u32 status) {
  const std::optional<fs::path> path = ReadNandPath(pathAddress);
  if (!path || status == 0) return kNandInvalid;
  if (!PathExists(*path)) return kNandNotFound;
  // Written only after all checks: on an error the game's eight bytes stay as they were.
  Memory::Write32(status, 0);
  Memory::Write32(status + 4, 0);
  return kNandOk;
}

s32 NANDGetType_HLE(u32 pathAddress, u32 type) {
  const std::optional<fs::path> path = ReadNandPath(pathAddress);
  if (!path || type == 0) return kNandInvalid;
  if (!PathExists(*path)) return kNandNotFound;
  Memory::Write8(type, IsDirectory(*path) ? 2 : 1);
  return kNandOk;
}
