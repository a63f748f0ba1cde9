// The sound processor as the game sees it: two mailboxes and the control register.
//
// No processor code runs. The boot protocol is played far enough that the game uploads its program;
// when that is the known one, the host mixer takes over the mailboxes until the next reset.
//
// Threads: the game's accesses come from the main thread; the mix worker and the audio DMA report
// in through the functions below. All state is under g_kelvaneDspMutex, which is taken before any
// lock of the mixer. Only the interrupt test reads without it.
#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>

#include "platform/types.h"

// Bits of the control register. Each interrupt has its enable bit right above it.
inline constexpr u16 kDspReset = 0x0001;
inline constexpr u16 kDspHalt = 0x0004;
inline constexpr u16 kDspAudioDmaInterrupt = 0x0008;
inline constexpr u16 kDspAramInterrupt = 0x0020;
inline constexpr u16 kDspMailInterrupt = 0x0080;
inline constexpr u16 kDspAramBusy = 0x0200;
inline constexpr u16 kDspBusy = 0x0400;
inline constexpr u16 kDspHold = 0x0800;

class KelvaneDspBootRegisters {
 public:
  enum class Effect { None, Reset, Released };  // what a write asks of the processor

  u16 Read(u64 nowNanos);
  Effect Write(u16 value, u64 nowNanos);
  void Raise(u16 interrupts) { value_.fetch_or(interrupts, std::memory_order_relaxed); }
  void FinishAramDma();
  void Reset();

  // The value as it stands, without the lock. Only the busy bit can be out of date, while `Busy`.
  u16 Peek() const { return value_.load(std::memory_order_relaxed); }
  bool Busy() const { return busyUntil_.load(std::memory_order_relaxed) != 0; }

 private:
  std::atomic<u16> value_{0};
  std::atomic<u64> busyUntil_{0};  // 0: not busy
};

struct KelvaneDspRomState {
  bool mixing = false;  // the host mixer owns the mailboxes
  u32 cpuMail = 0;      // bit 31: the processor hasn't taken it yet
  u32 pendingParameter = 0;
  u32 uploadSource = 0;
  u32 uploadLength = 0;
  u32 uploadImem = 0;
  u32 uploadDmem = 0;
  u32 uploadEntry = 0;
  u32 latchedMail = 0;  // the last one the game took
  std::deque<u32> outgoing{0x8071FEED};
};

extern KelvaneDspRomState g_kelvaneDspRom;
extern KelvaneDspBootRegisters g_kelvaneDspControl;
extern std::mutex g_kelvaneDspMutex;

// 0xCC005000 to 0xCC00500A. Nothing, or false: no such register.
std::optional<u16> ReadKelvaneDspMail16(u32 address, u64 nowNanos);
bool WriteKelvaneDspMail16(u32 address, u16 value, u64 nowNanos);
void ResetKelvaneDsp();

// One mail from the game, and all replies of the mixer to the game. Call with the mutex held.
void KelvaneDspSendMail(u32 mail);
void KelvaneDspCollectAxMails();

// The mixer's completion hook, on its own thread.
void KelvaneDspMixCompleted();
// The audio DMA finished a block. Any thread.
void MemoryKelvaneDspRaiseAIDInterrupt();
// The control register for interrupt tests.
u16 MemoryKelvaneDspPollControl();

// Tells versions of the sound program apart, by their bytes.
u32 KelvaneDspProgramFingerprint(u32 address, u32 length);
