/*
 * Sorts each guest access by its address and hands it to a device. A handler first tests the
 * ranges known here, then offers the address to the remaining devices one after the other: an
 * empty optional or false means that the device declines and the next is asked, with the system
 * registers last. InstallRegisterWindow gives these handlers to guest memory. The audio interface
 * is locked here around each use.
 */
#include "interrupts/register_window.h"

#include <cstdio>

#include "audio/ai_registers.h"
#include "audio/aram_dma.h"
#include "audio/dsp_registers.h"
#include "bridge/cp_registers.h"
#include "bridge/cpu_fifo_capture.h"
#include "bridge/gx_gpu_thread.h"
#include "diagnostics/trace_budget.h"
#include "graphics_hooks.h"
#include "interrupts/audio_dma.h"
#include "ios/ipc_registers.h"
#include "memory/device_window.h"
#include "memory/system_registers.h"
#include "ochre.h"
#include "platform/precise_sleep.h"

namespace {

constexpr u32 kCommandProcessor = 0xCC000000;
constexpr u32 kPixelEngineToken = 0xCC00100E;
constexpr u32 kPiFifo = 0xCC00300C;
constexpr u32 kPiFifoReset = 0xCC003018;
constexpr u32 kAudioDma = 0xCC005030;

u64 Now() { return static_cast<u64>(platform::SteadyNanos()); }

// Whether the address is that of one of `count` registers of this size from `first` on.
bool IsOneOf(u32 address, u32 first, u32 count, u32 size) {
  // An address below `first` wraps to a huge number and fails the comparison, so one test covers
  // both ends. From 0xCC00300C with 3 registers of 4 bytes, 0xCC003014 has index 2 and passes,
  // 0xCC003018 has index 3 and fails. 0xCC00300E would have index 0, but isn't aligned.
  return (address - first) / size < count && address % size == 0;
}
bool IsCommandProcessor(u32 address) { return IsOneOf(address, kCommandProcessor, 64, 2); }
bool IsAudioDma(u32 address) { return IsOneOf(address, kAudioDma, 6, 2); }
bool IsAudioInterface(u32 address) { return IsOneOf(address, KelvaneAiRegisters::kBase, 4, 4); }
bool IsPiFifo(u32 address) { return IsOneOf(address, kPiFifo, 3, 4); }
PiFifoRegister PiFifoAt(u32 address) {
  return static_cast<PiFifoRegister>((address - kPiFifo) / 4);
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
  // The first device that accepts the write ends the chain, so the later ones don't see it. False
  // means that all three declined.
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
    // Read under the same lock and with the same time as the write, so the line shows the control
    // value right after it.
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
    // Only bit 0 triggers the reset. Other values do nothing, but still count as handled.
    if ((value & 1) != 0) ResetKelvanePiFifo();
    return true;
  }
  return WriteKelvaneIpcRegister(address, value) || WriteKelvaneAram32(address, value) ||
         WriteKelvaneSystem32(address, value);
}

// The lock is taken after the other resets, so none of them runs while the audio interface is
// locked.
void ResetRegisters() {
  ResetKelvaneSystemRegisters();
  ResetKelvaneDsp();
  ResetKelvaneAram();
  ClearKelvaneCpuFifoCapture();
  Audio_HLE_KelvaneDspDmaReset();
  const std::lock_guard lock(g_kelvaneAiMutex);
  g_kelvaneAi.Reset(Now());
}

}  // namespace

void InstallRegisterWindow() {
  // The pipe entries go straight to the graphics FIFO, without the address tests above.
  Memory::InstallDevices({
      .read16 = ReadRegister16,
      .read32 = ReadRegister32,
      .write16 = WriteRegister16,
      .write32 = WriteRegister32,
      .pipe8 = GX_HLE_FIFO_Write8,
      .pipe16 = GX_HLE_FIFO_Write16,
      .pipe32 = GX_HLE_FIFO_Write32,
      .pipeFloat = GX_HLE_FIFO_WriteFloat,
      .reset = ResetRegisters,
  });
}
