// What the fast paths leave over: the register window, lazily produced ranges, guest code, and
// addresses without memory.
//
// A register that is not modelled is refused, never answered with a made-up value: the report names
// the gap, where a wrong value would only show much later.
#include <fmt/format.h>

#include <bit>

#include "cpu_context_scope.h"
#include "guest_memory.h"
#include "memory/device_window.h"
#include "memory/executable_ranges.h"

namespace Memory {
namespace {

// Initialised at compile time, so it is ready before any static initialiser runs.
constinit DeviceWindow g_devices;

}  // namespace

// Must come after Memory::Init, which calls ResetDevices and would drop what was installed before.
// Neither function takes a lock, so call them while no guest code runs.
void InstallDevices(const DeviceWindow& devices) { g_devices = devices; }
void ResetDevices() { g_devices.reset(); }

}  // namespace Memory

namespace {

using Memory::g_devices;
using MemoryInline::IsGatherPipe;
using MemoryInline::IsRegisterWindow;

// Names the translated function that was running, and adds lr and r1 if a guest context is
// current, so that the load can be traced from the message alone.
[[noreturn]] void ThrowMmioReadBlocked(u32 address, u64 size) {
  std::string reason =
      fmt::format("{}; add HLE for this device instead of answering zero (active=0x{:X})",
                  IsGatherPipe(address) ? "GPU FIFO read blocked (the gather pipe is write-only)"
                                        : "MMIO read blocked (non-GPU)",
                  RecompMod::CurrentTranslatedExecutionAddress());
  if (g_currentCpuContext) {
    reason +=
        fmt::format(" lr=0x{:x} r1=0x{:x}", g_currentCpuContext->lr, g_currentCpuContext->gpr[1]);
  }
  throw Memory::AccessViolation(address, size, std::move(reason));
}

// Not reached for the gather pipe: the stores below test for it before they come here.
[[noreturn]] void ThrowMmioWriteBlocked(u32 address, u64 size) {
  throw Memory::AccessViolation(address, size, "MMIO write blocked (non-GPU)");
}

// Registers have 16 or 32 bits; the other sizes reach nothing but RAM.
template <typename T>
T ReadRamOnly(u32 address) {
  // Must precede the RAM access, so that a register address gets the message about the missing
  // device and not one about missing memory.
  if (IsRegisterWindow(address)) ThrowMmioReadBlocked(address, sizeof(T));
  return MemoryInline::ReadCheckedRam<T>(address);
}

template <typename T>
void WriteRamOnly(u32 address, T value) {
  if (IsRegisterWindow(address)) ThrowMmioWriteBlocked(address, sizeof(T));
  MemoryInline::WriteCheckedRam<T>(address, value);
}

}  // namespace

namespace MemoryInline {

u8 Read8Slow(u32 address) { return ReadRamOnly<u8>(address); }

u16 Read16Slow(u32 address) {
  if (!IsRegisterWindow(address)) return ReadCheckedRam<u16>(address);
  const auto value = g_devices.read16(address);
  // Tests whether the device gave an answer, not what it is: a modelled register that holds 0
  // returns 0.
  if (!value) ThrowMmioReadBlocked(address, 2);
  return *value;
}

u32 Read32Slow(u32 address) {
  if (!IsRegisterWindow(address)) return ReadCheckedRam<u32>(address);
  const auto value = g_devices.read32(address);
  if (!value) ThrowMmioReadBlocked(address, 4);
  return *value;
}

u64 Read64Slow(u32 address) { return ReadRamOnly<u64>(address); }
// The bits are read as an integer and reinterpreted, never converted, so NaN payloads and the sign
// of zero survive.
f32 ReadFloat32Slow(u32 address) { return std::bit_cast<f32>(ReadRamOnly<u32>(address)); }
f64 ReadFloat64Slow(u32 address) { return std::bit_cast<f64>(ReadRamOnly<u64>(address)); }

void Write8Slow(u32 address, u8 value) {
  // A byte may go to the pipe, though a byte store to any other register is refused.
  if (IsGatherPipe(address)) return g_devices.pipe8(value);
  WriteRamOnly<u8>(address, value);
}

void Write16Slow(u32 address, u16 value) {
  // The pipe comes before the register window in each store, so its data never goes to write16 or
  // write32.
  if (IsGatherPipe(address)) return g_devices.pipe16(value);
  if (!IsRegisterWindow(address)) return WriteCheckedRam<u16>(address, value);
  // The device returns false for a register it doesn't model, and the store is then refused rather
  // than dropped.
  if (!g_devices.write16(address, value)) ThrowMmioWriteBlocked(address, 2);
}

void Write32Slow(u32 address, u32 value) {
  if (IsGatherPipe(address)) return g_devices.pipe32(value);
  if (!IsRegisterWindow(address)) return WriteCheckedRam<u32>(address, value);
  if (!g_devices.write32(address, value)) ThrowMmioWriteBlocked(address, 4);
}

void Write64Slow(u32 address, u64 value) {
  if (IsGatherPipe(address)) {
    // The high word goes first, in the byte order of guest memory: 0x1122334455667788 is sent as
    // 0x11223344, then 0x55667788.
    g_devices.pipe32(static_cast<u32>(value >> 32));
    g_devices.pipe32(static_cast<u32>(value));
    return;
  }
  WriteRamOnly<u64>(address, value);
}

void WriteFloat32Slow(u32 address, f64 value) {
  // The register holds a double. It is reduced to single bits once, before the target is chosen,
  // so that pipe and RAM receive the same pattern.
  const u32 bits = SingleStoreBits(value);
  if (IsGatherPipe(address)) return g_devices.pipeFloat(std::bit_cast<f32>(bits));
  // A float store to a register other than the pipe is refused, even where write32 would accept
  // the same bits.
  WriteRamOnly<u32>(address, bits);
}

// Going through Write64Slow gives doubles the same treatment at the pipe: two words, high one
// first.
void WriteFloat64Slow(u32 address, f64 value) { Write64Slow(address, std::bit_cast<u64>(value)); }

}  // namespace MemoryInline
