/*
 * Numbers the game's opens from one counter, so a device and a front-end file never share a
 * descriptor. Each number goes into one of two tables, where requests look it up. A close clears
 * the entry but doesn't give the number back.
 */
#include "ios/ipc_descriptors.h"

#include <unordered_map>

namespace {

// Has to match the number of enumerators in IpcDevice, as they index the array.
constexpr u32 kDeviceCount = 3;

struct KelvaneIpcDescriptors {
  u32 next = 0;
  std::unordered_map<u32, s32> backends;
  std::optional<u32> devices[kDeviceCount];  // by IpcDevice
};

KelvaneIpcDescriptors& Descriptors() {
  static auto& descriptors = *new KelvaneIpcDescriptors;
  return descriptors;
}

}  // namespace

u32 AllocateKelvaneIpcDeviceFd(IpcDevice device) {
  const u32 fd = Descriptors().next++;
  Descriptors().devices[static_cast<u32>(device)] = fd;
  return fd;
}

u32 AllocateKelvaneIpcBackendFd(s32 backendFd) {
  const u32 fd = Descriptors().next++;
  Descriptors().backends.emplace(fd, backendFd);
  return fd;
}

std::optional<IpcDevice> KelvaneIpcDeviceOf(u32 fd) {
  for (u32 i = 0; i < kDeviceCount; ++i) {
    // An empty slot equals no number, so a device that isn't open can't match.
    if (Descriptors().devices[i] == fd) return static_cast<IpcDevice>(i);
  }
  return std::nullopt;
}

bool IsKelvaneIpcDiDescriptor(u32 fd) { return KelvaneIpcDeviceOf(fd) == IpcDevice::DiscDrive; }

std::optional<s32> ResolveKelvaneIpcBackendFd(u32 fd) {
  const auto found = Descriptors().backends.find(fd);
  if (found == Descriptors().backends.end()) return std::nullopt;
  return found->second;
}

void CloseKelvaneIpcDescriptor(u32 fd) {
  Descriptors().backends.erase(fd);
  for (auto& device : Descriptors().devices) {
    if (device == fd) device.reset();
  }
}
