#include "ios/file_system_device.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "ios/directory_usage.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "platform/big_endian.h"

namespace fs = std::filesystem;

namespace {

using RuntimeHle::IoVector;

constexpr s32 kDescriptor = 1;

constexpr u32 kPathSize = 64;        // a path's field, its zero included
constexpr u32 kAttributesSize = 76;  // owner, group, path, access rights
constexpr u32 kAttributesPath = 6;

enum Code : u32 {
  kGetStatistics = 2,
  kCreateFolder = 3,
  kReadFolder = 4,
  kSetAttributes = 5,
  kGetAttributes = 6,
  kDelete = 7,
  kRename = 8,
  kCreateFile = 9,
  kGetFileStatistics = 11,
  kGetUsage = 12,
};

fs::path PathAt(u32 address) {
  return TranslateNandPath(ReadGuestCString(address, kPathSize).c_str());
}

bool HasInput(const IosScalarRequest& request, u32 size) {
  return request.input != 0 && request.inputLength >= size;
}

s32 HostAnswer(bool succeeded, IosResult failure) { return succeeded ? kIosOk : failure; }

// A game that asks with too short a buffer is told of success all the same, as on the console.
template <size_t kCount>
s32 AnswerWords(const IosScalarRequest& request, const u32 (&words)[kCount]) {
  if (request.outputLength < sizeof words || !IsGuestBuffer(request.output, sizeof words)) {
    return kIosOk;
  }
  for (u32 i = 0; i < kCount; ++i) Memory::Write32(request.output + i * 4, words[i]);
  return kIosOk;
}

s32 GetAttributes(const IosScalarRequest& request) {
  if (request.input == 0 || request.output == 0) return kIosInvalid;
  const fs::path path = PathAt(request.input);
  if (!PathExists(path)) return kIosNotFound;
  u8 attributes[kAttributesSize] = {};
  attributes[70] = attributes[71] = attributes[73] = 3;  // everybody may read and write
  attributes[72] = IsDirectory(path) ? 2 : 1;
  if (request.outputLength < sizeof attributes ||
      !IsGuestBuffer(request.output, request.outputLength)) {
    return kIosOk;
  }
  std::fill_n(Memory::GetPointer(request.output, request.outputLength), request.outputLength,
              u8{0});
  WriteGuestBytes(request.output, request.outputLength, attributes, sizeof attributes);
  return kIosOk;
}

s32 RunScalar(const IosScalarRequest& request) {
  switch (request.code) {
    case kGetStatistics: return AnswerWords(request, {0x200000, 0x100000, 0, 0, 0, 0x20, 0});
    case kReadFolder: return AnswerWords(request, {0});
    case kGetUsage: return AnswerWords(request, {100, 10000});
    case kSetAttributes: return kIosOk;
    case kGetAttributes: return GetAttributes(request);
    case kCreateFolder:
      if (!HasInput(request, kAttributesSize)) return kIosInvalid;
      return HostAnswer(CreateDirectoryPath(PathAt(request.input + kAttributesPath)),
                        kIosHostFailed);
    case kCreateFile:
      if (!HasInput(request, kAttributesSize)) return kIosInvalid;
      return HostAnswer(CreateEmptyFile(PathAt(request.input + kAttributesPath)), kIosHostFailed);
    case kDelete:
      if (!HasInput(request, kPathSize)) return kIosInvalid;
      return HostAnswer(NandRemove(PathAt(request.input)), kIosNotFound);
    case kRename:
      if (!HasInput(request, 2 * kPathSize)) return kIosInvalid;
      return HostAnswer(NandRename(PathAt(request.input), PathAt(request.input + kPathSize)),
                        kIosHostFailed);
    case kGetFileStatistics:
      LogNandWarning("IOS_Ioctl", "GETFILESTATS on ISFS device - unexpected");
      return kIosInvalid;
    default: LogNandWarning("IOS_Ioctl", "unknown ISFS cmd=%u", request.code); return kIosOk;
  }
}

// The names that the game can see, in ascending byte order whatever the host's own order is.
std::vector<std::string> ListFolder(const fs::path& folder) {
  std::vector<std::string> names;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error); !error && entry != fs::directory_iterator();
       entry.increment(error)) {
    const fs::path name = entry->path().filename();
    if (FitsConsoleName(name)) names.push_back(HostPathText(name));
  }
  std::ranges::sort(names);
  return names;
}

// Each name ends with a zero, and the next one follows at once. The number of names written.
u32 WriteNames(const std::vector<std::string>& names, u32 most, const IoVector& buffer) {
  constexpr u32 kNameField = 13;  // must be free, however short the name
  u32 written = 0;
  for (u32 offset = 0; written < names.size() && written < most; ++written) {
    if (buffer.length - offset < kNameField) break;
    const std::string& name = names[written];
    char field[kNameField] = {};
    name.copy(field, kNameField - 1);
    WriteGuestBytes(buffer.address + offset, kNameField, field, kNameField);
    offset += static_cast<u32>(name.size()) + 1;
  }
  return written;
}

bool IsWord(const IoVector& vector) {
  return vector.length >= 4 && IsGuestBuffer(vector.address, 4);
}

s32 HandleIsfsReadDir(const IosVectorRequest& request) {
  const bool countOnly = request.HasShape(1, 1);
  if (!countOnly && !request.HasShape(2, 2)) {
    LogNandWarning("IOS_Ioctlv", "READDIR unsupported vector shape numIn=%u numOut=%u",
                   request.inputs, request.outputs);
    return kIosInvalid;
  }
  const std::string path = ReadGuestCString(request[0].address, kPathSize);
  if (path.empty()) return kIosInvalid;
  const fs::path folder = TranslateNandPath(path.c_str());
  if (!IsDirectory(folder)) return kIosNotFound;
  const std::vector<std::string> names = ListFolder(folder);

  if (countOnly) {
    if (!IsWord(request[1])) return kIosInvalid;
    Memory::Write32(request[1].address, static_cast<u32>(names.size()));
    return kIosOk;
  }
  const IoVector most = request[1], buffer = request[2], count = request[3];
  if (!IsWord(most) || !IsWord(count) ||
      (buffer.length != 0 && !IsGuestBuffer(buffer.address, buffer.length))) {
    return kIosInvalid;
  }
  Memory::Write32(count.address, WriteNames(names, Memory::Read32(most.address), buffer));
  return kIosOk;
}

s32 HandleIsfsGetUsage(const IosVectorRequest& request) {
  static TraceBudget rejections(8);
  if (!request.HasShape(1, 2)) {
    if (rejections.Take()) {
      std::fprintf(stderr, "[nand] [isfs-usage-rejected] in=%u out=%u vectors=0x%x\n",
                   request.inputs, request.outputs, request.array);
    }
    return kIosInvalid;
  }
  const IoVector pathField = request[0], clusters = request[1], inodes = request[2];
  if (pathField.length != kPathSize || !IsGuestBuffer(pathField.address, kPathSize) ||
      clusters.length != 4 || !IsWord(clusters) || inodes.length != 4 || !IsWord(inodes)) {
    if (rejections.Take()) {
      std::fprintf(stderr,
                   "[nand] [isfs-usage-rejected] vectors=0x%x path=0x%x:0x%x clusters=0x%x:0x%x "
                   "inodes=0x%x:0x%x\n",
                   request.array, pathField.address, pathField.length, clusters.address,
                   clusters.length, inodes.address, inodes.length);
    }
    return kIosInvalid;
  }
  const std::string path = ReadGuestCString(pathField.address, kPathSize);
  if (path.empty() || path.size() == kPathSize) {
    if (rejections.Take()) {
      std::fprintf(stderr,
                   "[nand] [isfs-usage-rejected] path_length=%zu vectors=0x%x path=0x%x first=0x%x "
                   "clusters=0x%x inodes=0x%x\n",
                   path.size(), request.array, pathField.address, Memory::Read32(pathField.address),
                   clusters.address, inodes.address);
    }
    return kIosInvalid;
  }

  using NandDirectoryUsage::Status;
  const auto usage = NandDirectoryUsage::Measure(TranslateNandPath(path.c_str()));
  s32 result = kIosHostFailed;
  if (usage.status == Status::NotFound) result = kIosNotFound;
  if (usage.status == Status::Invalid) result = kIosInvalid;
  if (usage.status == Status::Success) {
    Memory::Write32(clusters.address, usage.clusters);
    Memory::Write32(inodes.address, usage.inodes);
    result = kIosOk;
  }
  static TraceBudget answers(128);
  if (answers.Take()) {
    std::fprintf(stderr, "[nand] [isfs-usage] path=%s clusters=%u inodes=%u result=%d\n",
                 path.c_str(), usage.clusters, usage.inodes, result);
  }
  return result;
}

class Device final : public IosDevice {
 public:
  std::optional<s32> Open(std::string_view path) override {
    return path == "/dev/fs" ? std::optional(kDescriptor) : std::nullopt;
  }
  bool Owns(s32 fd) const override { return fd == kDescriptor; }
  void Close(s32) override {}
  s32 Ioctl(s32, const IosScalarRequest& request) override { return RunScalar(request); }
  s32 Ioctlv(s32, const IosVectorRequest& request) override {
    if (!request.ArrayIsMapped()) return kIosInvalid;
    if (request.code == kReadFolder) return HandleIsfsReadDir(request);
    if (request.code == kGetUsage) return HandleIsfsGetUsage(request);
    LogNandWarning("IOS_Ioctlv", "unsupported /dev/fs cmd=%u", request.code);
    return kIosInvalid;
  }
};

}  // namespace

IosDevice& FileSystemDevice() {
  static auto& device = *new Device;
  return device;
}

s32 NandFileIoctl(FileHandle& file, const IosScalarRequest& request) {
  if (request.code != kGetFileStatistics) return kIosOk;
  if (request.outputLength < 8 || !IsGuestBuffer(request.output, 8)) return kIosInvalid;
  const FileHandle::Extent extent = file.NandProbeFileExtent();
  return AnswerWords(request, {extent.length, extent.position});
}
