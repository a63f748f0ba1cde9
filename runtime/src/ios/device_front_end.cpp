#include "ios/device_front_end.h"

#include <algorithm>
#include <vector>

#include "disc/guest_copy.h"
#include "guest_memory.h"
#include "ios/bluetooth_adapter.h"
#include "ios/es_device.h"
#include "ios/face_library.h"
#include "ios/file_system_device.h"
#include "ios/nand_files.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "ios/nand_save.h"
#include "ios/save_backup.h"
#include "ios/sha_device.h"

namespace {

constexpr u32 kLongestPath = 1024;

// Every device that is there. Their paths and descriptors never overlap.
std::vector<IosDevice*>& Devices() {
  static auto& devices = *new std::vector<IosDevice*>{&FileSystemDevice(), &EsDevice(),
                                                      &ShaDevice(), &BluetoothAdapter()};
  return devices;
}

IosDevice* DeviceOf(s32 fd) {
  for (IosDevice* const device : Devices()) {
    if (device->Owns(fd)) return device;
  }
  return nullptr;
}

s32 OpenDevice(const std::string& path, u32 mode) {
  for (IosDevice* const device : Devices()) {
    if (const auto fd = device->Open(path)) return *fd;
  }
  LogNandWarning("IOS_Open", "unknown device '%s' mode=%u", path.c_str(), mode);
  return kIosNotFound;
}

s32 OpenFile(const std::string& consolePath, u32 mode) {
  const std::filesystem::path path = TranslateNandPath(consolePath.c_str());
  if (const auto refusal = NandCheckSystemSaveRead("IOS_Open", path, mode)) return *refusal;
  if (IsFaceLibResourcePath(consolePath) && !PathExists(path)) SeedFaceLibResource(path);

  const bool writes = mode == 2 || mode == 3;
  const std::string name = HostPathText(path);
  if (writes && !PathExists(path)) {
    LogNandWarning("IOS_Open", "'%s' does not exist; open mode %u never creates it", name.c_str(),
                   mode);
    return kIosNotFound;
  }
  std::FILE* const stream = NandFopen(path, writes ? "r+b" : "rb");
  if (!stream) {
    LogNandError("IOS_Open", "FAILED to open '%s'", name.c_str());
    return kIosNotFound;
  }
  if (!writes) SaveBackup::CheckInterrupted(path);
  return AllocateFd(FileHandle(stream, path));
}

s32 RefuseDescriptor(const char* tag, s32 fd) {
  LogNandError(tag, "invalid fd=%d", fd);
  return kIosInvalid;
}

s32 RefuseBuffer(const char* tag, u32 buffer) {
  LogNandError(tag, "invalid buffer ptr 0x%08X", buffer);
  return kIosInvalid;
}

}  // namespace

void AttachIosDevice(IosDevice& device) {
  if (std::ranges::find(Devices(), &device) == Devices().end()) Devices().push_back(&device);
}

s32 NAND_IOS_Open_HLE(u32 pathAddress, u32 mode) {
  if (pathAddress == 0) {
    LogNandError("IOS_Open", "null path");
    return kIosInvalid;
  }
  const std::string path = ReadGuestCString(pathAddress, kLongestPath);
  return path.starts_with("/dev/") ? OpenDevice(path, mode) : OpenFile(path, mode);
}

s32 NAND_IOS_Close_HLE(s32 fd) {
  if (IosDevice* const device = DeviceOf(fd)) {
    device->Close(fd);
    return kIosOk;
  }
  if (!GetHandle(fd)) return RefuseDescriptor("IOS_Close", fd);
  return CloseFd(fd) ? kIosOk : kIosHostFailed;
}

s32 NAND_IOS_Read_HLE(s32 fd, u32 buffer, u32 length) {
  FileHandle* const file = GetHandle(fd);
  if (!file) return RefuseDescriptor("IOS_Read", fd);
  if (buffer == 0 || length == 0) return 0;
  if (!Memory::Contains(buffer, length)) return RefuseBuffer("IOS_Read", buffer);

  // In pieces, so that the copy can tell the renderer's caches what it has overwritten.
  u8 piece[0x8000];
  u32 total = 0;
  while (total < length) {
    const u32 wanted = std::min<u32>(length - total, sizeof piece);
    const u32 count = file->Read(piece, wanted);
    CopyToGuestAsDma(buffer + total, piece, count);
    total += count;
    if (count < wanted) break;
  }
  return static_cast<s32>(total);
}

s32 NAND_IOS_Write_HLE(s32 fd, u32 buffer, u32 length) {
  FileHandle* const file = GetHandle(fd);
  if (!file) return RefuseDescriptor("IOS_Write", fd);
  if (buffer == 0 || length == 0) return 0;
  if (!Memory::Contains(buffer, length)) return RefuseBuffer("IOS_Write", buffer);
  if (file->Write(Memory::GetPointer(buffer, length), length)) return static_cast<s32>(length);
  LogNandError("IOS_Write", "fd=%d length=%u FAILED", fd, length);
  return kIosHostFailed;
}

s32 NAND_IOS_Seek_HLE(s32 fd, u32 offset, s32 whence) {
  FileHandle* const file = GetHandle(fd);
  if (!file) return RefuseDescriptor("IOS_Seek", fd);
  if (const auto position = file->Seek(static_cast<s32>(offset), whence)) {
    return static_cast<s32>(*position);
  }
  LogNandError("IOS_Seek", "fd=%d offset=%d whence=%d FAILED", fd, static_cast<s32>(offset),
               whence);
  return kIosHostFailed;
}

// What nobody answers succeeds without effect, as the console's game libraries expect.
s32 NAND_IOS_Ioctl_HLE(s32 fd, u32 code, u32 input, u32 inputLength, u32 output, u32 outputLength) {
  const IosScalarRequest request{code, input, inputLength, output, outputLength};
  if (IosDevice* const device = DeviceOf(fd)) return device->Ioctl(fd, request);
  if (FileHandle* const file = GetHandle(fd)) return NandFileIoctl(*file, request);
  return kIosOk;
}

s32 NAND_IOS_Ioctlv_HLE(s32 fd, u32 code, u32 inputs, u32 outputs, u32 array) {
  IosDevice* const device = DeviceOf(fd);
  return device ? device->Ioctlv(fd, {code, inputs, outputs, array}) : s32{kIosOk};
}
