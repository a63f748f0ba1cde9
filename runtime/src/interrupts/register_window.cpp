// Decides every guest access that the fast paths leave over: the write-gather pipe, the hardware
// registers, or checked RAM.
//
// A register that is not modelled is refused, never answered with a made-up value: the report names
// the gap, where a wrong value would only show much later.
#include <fmt/format.h>

#include <bit>
#include <cstdio>

#include "audio/ai_registers.h"
#include "audio/aram_dma.h"
#include "audio/dsp_registers.h"
#include "bridge/cp_registers.h"
#include "bridge/cpu_fifo_capture.h"
#include "bridge/gx_gpu_thread.h"
#include "cpu_context_scope.h"
#include "diagnostics/trace_budget.h"
#include "graphics_hooks.h"
#include "guest_memory.h"
#include "interrupts/audio_dma.h"
#include "ios/ipc_registers.h"
#include "memory/executable_ranges.h"
#include "memory/system_registers.h"
#include "ochre.h"
#include "platform/precise_sleep.h"

namespace {

using MemoryInline::IsGatherPipe;
using MemoryInline::IsRegisterWindow;

constexpr u32 kCommandProcessor = 0xCC000000;
constexpr u32 kPixelEngineToken = 0xCC00100E;
constexpr u32 kPiFifo = 0xCC00300C;
constexpr u32 kPiFifoReset = 0xCC003018;
constexpr u32 kAudioDma = 0xCC005030;

u64 Now() { return static_cast<u64>(platform::SteadyNanos()); }

// Whether the address is that of one of `count` registers of this size from `first` on.
bool IsOneOf(u32 address, u32 first, u32 count, u32 size) {
  return (address - first) / size < count && address % size == 0;
}
bool IsCommandProcessor(u32 address) { return IsOneOf(address, kCommandProcessor, 64, 2); }
bool IsAudioDma(u32 address) { return IsOneOf(address, kAudioDma, 6, 2); }
bool IsAudioInterface(u32 address) { return IsOneOf(address, KelvaneAiRegisters::kBase, 4, 4); }
bool IsPiFifo(u32 address) { return IsOneOf(address, kPiFifo, 3, 4); }
PiFifoRegister PiFifoAt(u32 address) {
  return static_cast<PiFifoRegister>((address - kPiFifo) / 4);
}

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

[[noreturn]] void ThrowMmioWriteBlocked(u32 address, u64 size) {
  throw Memory::AccessViolation(address, size, "MMIO write blocked (non-GPU)");
}

std::optional<u16> ReadRegister16(u32 address) {
  if (IsCommandProcessor(address)) return ReadKelvaneCp(address - kCommandProcessor);
  if (IsAudioDma(address)) return Audio_HLE_KelvaneDspDmaRead(address);
  if (const auto value = ReadKelvaneDspMail16(address, Now())) return value;
  if (const auto value = ReadKelvaneAram16(address)) return value;
  // The token arrives with the commands; without a consumer thread they may still be on their way.
  if (address == kPixelEngineToken && !GxGpuThread::Enabled()) ochre_stream_flush();
  return ReadKelvaneSystem16(address);
}

bool WriteRegister16(u32 address, u16 value) {
  if (IsCommandProcessor(address)) {
    WriteKelvaneCp(address - kCommandProcessor, value);
    return true;
  }
  if (IsAudioDma(address)) {
    Audio_HLE_KelvaneDspDmaWrite(address, value);
    return true;
  }
  return WriteKelvaneDspMail16(address, value, Now()) || WriteKelvaneAram16(address, value) ||
         WriteKelvaneSystem16(address, value);
}

u32 ReadAudioInterface(u32 offset) {
  const std::lock_guard lock(g_kelvaneAiMutex);
  return g_kelvaneAi.Read(offset, Now());
}

void WriteAudioInterface(u32 offset, u32 value) {
  const std::lock_guard lock(g_kelvaneAiMutex);
  const u64 now = Now();
  g_kelvaneAi.Write(offset, value, now);
  static TraceBudget trace(32);
  if (trace.Take()) {
    std::fprintf(stderr, "[os] [kelvane-ai-write] reg=0x%x value=0x%x control=0x%x\n",
                 KelvaneAiRegisters::kBase + offset, value, g_kelvaneAi.Read(0, now));
  }
}

std::optional<u32> ReadRegister32(u32 address) {
  if (IsAudioInterface(address)) return ReadAudioInterface(address - KelvaneAiRegisters::kBase);
  if (IsPiFifo(address)) return KelvanePiFifo(PiFifoAt(address));
  if (const auto value = ReadKelvaneIpcRegister(address)) return value;
  if (const auto value = ReadKelvaneAram32(address)) return value;
  return ReadKelvaneSystem32(address);
}

bool WriteRegister32(u32 address, u32 value) {
  if (IsAudioInterface(address)) {
    WriteAudioInterface(address - KelvaneAiRegisters::kBase, value);
    return true;
  }
  if (IsPiFifo(address)) {
    SetKelvanePiFifo(PiFifoAt(address), value);
    return true;
  }
  if (address == kPiFifoReset) {
    if ((value & 1) != 0) ResetKelvanePiFifo();
    return true;
  }
  return WriteKelvaneIpcRegister(address, value) || WriteKelvaneAram32(address, value) ||
         WriteKelvaneSystem32(address, value);
}

// Registers have 16 or 32 bits; the other sizes reach nothing but RAM.
template <typename T>
T ReadRamOnly(u32 address) {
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
  const auto value = ReadRegister16(address);
  if (!value) ThrowMmioReadBlocked(address, 2);
  return *value;
}

u32 Read32Slow(u32 address) {
  if (!IsRegisterWindow(address)) return ReadCheckedRam<u32>(address);
  const auto value = ReadRegister32(address);
  if (!value) ThrowMmioReadBlocked(address, 4);
  return *value;
}

u64 Read64Slow(u32 address) { return ReadRamOnly<u64>(address); }
f32 ReadFloat32Slow(u32 address) { return std::bit_cast<f32>(ReadRamOnly<u32>(address)); }
f64 ReadFloat64Slow(u32 address) { return std::bit_cast<f64>(ReadRamOnly<u64>(address)); }

void Write8Slow(u32 address, u8 value) {
  if (IsGatherPipe(address)) return GX_HLE_FIFO_Write8(value);
  WriteRamOnly<u8>(address, value);
}

void Write16Slow(u32 address, u16 value) {
  if (IsGatherPipe(address)) return GX_HLE_FIFO_Write16(value);
  if (!IsRegisterWindow(address)) return WriteCheckedRam<u16>(address, value);
  if (!WriteRegister16(address, value)) ThrowMmioWriteBlocked(address, 2);
}

void Write32Slow(u32 address, u32 value) {
  if (IsGatherPipe(address)) return GX_HLE_FIFO_Write32(value);
  if (!IsRegisterWindow(address)) return WriteCheckedRam<u32>(address, value);
  if (!WriteRegister32(address, value)) ThrowMmioWriteBlocked(address, 4);
}

void Write64Slow(u32 address, u64 value) {
  if (IsGatherPipe(address)) {
    GX_HLE_FIFO_Write32(static_cast<u32>(value >> 32));
    GX_HLE_FIFO_Write32(static_cast<u32>(value));
    return;
  }
  WriteRamOnly<u64>(address, value);
}

void WriteFloat32Slow(u32 address, f64 value) {
  const u32 bits = SingleStoreBits(value);
  if (IsGatherPipe(address)) return GX_HLE_FIFO_WriteFloat(std::bit_cast<f32>(bits));
  WriteRamOnly<u32>(address, bits);
}

void WriteFloat64Slow(u32 address, f64 value) { Write64Slow(address, std::bit_cast<u64>(value)); }

void ResetHardwareRegisters() {
  ResetKelvaneSystemRegisters();
  ResetKelvaneDsp();
  ResetKelvaneAram();
  ClearKelvaneCpuFifoCapture();
  Audio_HLE_KelvaneDspDmaReset();
  const std::lock_guard lock(g_kelvaneAiMutex);
  g_kelvaneAi.Reset(Now());
}

}  // namespace MemoryInline
