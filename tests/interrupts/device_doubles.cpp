/*
 * Answers for the I/O processor, the graphics consumer and frame presentation out of one global,
 * g_devices, and records there much of what reaches them. Tests set the answers, and assign a
 * fresh object to start over. A reply moves from the count in ipcReplies to the control register
 * only when the control is polled, and the next one follows only after a write has acknowledged
 * the last. Stores to the gather pipe, whatever their width, end up in one list of bytes.
 */
#include "device_doubles.h"

#include <bit>
#include <cstring>

#include "bridge/guest_write_generations.h"
#include "bridge/gx_fifo.h"
#include "bridge/gx_gpu_thread.h"
#include "graphics_hooks.h"
#include "ios/ipc_registers.h"
#include "ochre.h"
#include "video/frame_presentation.h"

DeviceDoubles g_devices;

// ---- I/O processor

namespace {

constexpr u32 kReplyReady = 0x04;

// While bit 0x04 is still set, further replies stay in the count, so two of them can't merge into
// one interrupt.
void PublishReply() {
  if (g_devices.ipcReplies == 0 || (g_devices.ipcControl & kReplyReady) != 0) return;
  --g_devices.ipcReplies;
  g_devices.ipcControl |= kReplyReady;
}

// Counts the bytes down, so the highest goes first as in guest memory: 0x0102 with two bytes
// appends 0x01, then 0x02.
void Append(u32 value, int bytes) {
  while (bytes-- > 0) g_devices.pipe.push_back(static_cast<u8>(value >> (bytes * 8)));
}

}  // namespace

std::optional<u32> ReadKelvaneIpcRegister(u32 address) {
  if (address == 0xCD000004) return g_devices.ipcControl;
  return std::nullopt;
}
bool WriteKelvaneIpcRegister(u32 address, u32 value) {
  if (address != 0xCD000004) return false;
  // Bits 0x02 and 0x04 clear where a 1 is written, while 0x10 and 0x20 take the new value. With
  // 0x34 in the register, writing 0x34 leaves 0x30.
  g_devices.ipcControl = (g_devices.ipcControl & ~value & 0x06) | (value & 0x30);
  return true;
}
// Publishes first, so a waiting reply shows in the very poll that asks; a plain register read
// moves nothing.
u32 MemoryKelvaneIpcPollControl() {
  PublishReply();
  return g_devices.ipcControl;
}
bool KelvaneIpcWorkInFlight() { return g_devices.ipcWorkInFlight; }

// ---- Graphics

void GX_HLE_FIFO_Write8(u32 value) { Append(value, 1); }
void GX_HLE_FIFO_Write16(u32 value) { Append(value, 2); }
void GX_HLE_FIFO_Write32(u32 value) { Append(value, 4); }
void GX_HLE_FIFO_WriteFloat(f32 value) { Append(std::bit_cast<u32>(value), 4); }
void GX_HLE_FIFO_WriteBurst(const u8* bytes, u32 length) {
  g_devices.pipe.insert(g_devices.pipe.end(), bytes, bytes + length);
}
void GX_HLE_KelvaneDrawDone(CpuContext*) {}
bool GX_HLE_KelvaneFifoAtBoundary() { return g_devices.atPacketBoundary; }
void GX_HLE_KelvaneResumeFifo() { ++g_devices.fifoResumes; }
void GX_HLE_KelvaneResetFifo() { ++g_devices.fifoResets; }
void GxNotifyGuestRamDmaWrite(u32 address, u32 length) {
  g_devices.rewritten.push_back({address, length});
}

bool GxGpuThread::Enabled() { return g_devices.consumerThread; }
bool GxGpuThread::OnGpuThread() { return false; }
bool GxGpuThread::Idle() { return g_devices.consumerIdle; }
void GxGpuThread::SubmitBurst(const u8* burst) {
  std::memcpy(g_devices.bursts.emplace_back().data(), burst, 32);
}
void GxGpuThread::NoteBreakpointReported() { ++g_devices.breakpointReports; }
void GxGpuThread::Shutdown() {}
GxGpuThread::Lock::Lock() {}
GxGpuThread::Lock::~Lock() {}
GxGpuThread::Sync::Sync() {}
GxGpuThread::Sync::~Sync() {}
void ochre_stream_flush() { ++g_devices.streamFlushes; }

void PrepareFrameAtRetrace() {}
void PresentAtRetrace(u32 frameBuffer, bool blank, bool ready) {
  g_devices.presented.push_back({frameBuffer, blank, ready});
}
void PresentNotedCopy() {}
bool PresentSequenceActive() { return false; }
