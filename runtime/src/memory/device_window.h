// The hardware registers as guest memory needs them: functions that answer in the register window.
//
// Memory knows where the window lies, but not the devices, which stand above it. They install
// themselves at start (interrupts/register_window.h). What nobody installed is refused.
#pragma once

#include <optional>

#include "platform/types.h"

namespace Memory {

// Registers have 16 or 32 bits. Nothing, or false: there is none at this address.
struct DeviceWindow {
  std::optional<u16> (*read16)(u32 address) = [](u32) { return std::optional<u16>(); };
  std::optional<u32> (*read32)(u32 address) = [](u32) { return std::optional<u32>(); };
  bool (*write16)(u32 address, u16 value) = [](u32, u16) { return false; };
  bool (*write32)(u32 address, u32 value) = [](u32, u32) { return false; };
  // Stores to the write-gather pipe.
  void (*pipe8)(u32 value) = [](u32) {};
  void (*pipe16)(u32 value) = [](u32) {};
  void (*pipe32)(u32 value) = [](u32) {};
  void (*pipeFloat)(f32 value) = [](f32) {};
  // Puts all of them into their state after power-on.
  void (*reset)() = [] {};
};

// Main thread, before guest memory is laid out.
void InstallDevices(const DeviceWindow& devices);
void ResetDevices();

}  // namespace Memory
