// The descriptors that the game sees: 0, 1, 2 and so on in the order of its opens. Main thread.
#pragma once

#include <optional>

#include "platform/types.h"

// Devices that are answered where the request arrives. Opening one again replaces its descriptor,
// and the game can't use the old one any more.
enum class IpcDevice { DiscDrive, StateImmediate, StateEventHook };

u32 AllocateKelvaneIpcDeviceFd(IpcDevice device);
// For everything else: `backendFd` is the descriptor of the device front end.
u32 AllocateKelvaneIpcBackendFd(s32 backendFd);

std::optional<IpcDevice> KelvaneIpcDeviceOf(u32 fd);
bool IsKelvaneIpcDiDescriptor(u32 fd);
std::optional<s32> ResolveKelvaneIpcBackendFd(u32 fd);

void CloseKelvaneIpcDescriptor(u32 fd);
