/*
 * Plays the sound processor's mailboxes and control register. Mails from the game first go through
 * the upload protocol, which collects parameters and then starts the host mixer; from then on they
 * go to the mixer, and its replies are queued in `outgoing` for the game to read. A reset or
 * release through the control register stops the mixer and begins the protocol again. Mail state
 * and register changes share one mutex, since replies may also arrive from the mix worker.
 */
#include "audio/dsp_registers.h"

#include <bit>
#include <cstdio>
#include <stdexcept>
#include <utility>

#include "audio/ax_dsp_hle.h"
#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "platform/precise_sleep.h"

KelvaneDspRomState g_kelvaneDspRom;
KelvaneDspBootRegisters g_kelvaneDspControl;
std::mutex g_kelvaneDspMutex;

namespace {

constexpr u16 kInterrupts = kDspAudioDmaInterrupt | kDspAramInterrupt | kDspMailInterrupt;
// The bits a write sets directly, among them halt, hold and the interrupts' enable bits. Reset
// isn't one of them, so it doesn't read back.
constexpr u16 kStored = 0x0D56;
constexpr u64 kBusyNanosAfterHold = 2140;

constexpr u32 kReleasedMail = 0x80544348;

// Parameters of the upload protocol. Each mail is followed by one with the value.
constexpr u32 kUploadSource = 0x80F3A001;
constexpr u32 kUploadLength = 0x80F3A002;
constexpr u32 kUploadDmem = 0x80F3B002;
constexpr u32 kUploadImem = 0x80F3C002;
constexpr u32 kUploadEntryAndStart = 0x80F3D001;

void StartUploadedProgram() {
  KelvaneDspRomState& rom = g_kelvaneDspRom;
  if (rom.uploadSource == 0 || rom.uploadLength == 0 ||
      !Memory::Contains(rom.uploadSource, rom.uploadLength)) {
    throw Memory::AccessViolation(rom.uploadSource, rom.uploadLength,
                                  "invalid DSP microcode upload range");
  }
  const u32 hash = KelvaneDspProgramFingerprint(rom.uploadSource, rom.uploadLength);
  std::fprintf(stderr,
               "[audio] [kelvane-dsp-ucode] source=0x%x length=0x%x imem=0x%x dmem=0x%x entry=0x%x "
               "hash=0x%x\n",
               rom.uploadSource, rom.uploadLength, rom.uploadImem, rom.uploadDmem, rom.uploadEntry,
               hash);
  if (hash != AxDspHle::kGameProgram) {
    throw std::runtime_error("Unsupported Kelvane DSP microcode fingerprint");
  }
  AxDspHle::InitKelvaneMicrocode(AxDspHle::kGameProgram);
  rom.mixing = true;
  // Mails left from the boot protocol must go before the mixer's are collected, or the game would
  // take them for the program's replies.
  rom.outgoing.clear();
  KelvaneDspCollectAxMails();
  std::fputs("[audio] [kelvane-dsp-ax-start] crc=0x347112ba raw_mailbox=1 vrk_task_globals=0\n",
             stderr);
}

void TakeUploadParameter(u32 parameter, u32 value) {
  KelvaneDspRomState& rom = g_kelvaneDspRom;
  switch (parameter) {
    case kUploadSource: rom.uploadSource = value; break;
    case kUploadLength: rom.uploadLength = value & 0xFFFF; break;
    case kUploadDmem: rom.uploadDmem = value & 0xFFFF; break;
    case kUploadImem: rom.uploadImem = value & 0xFFFF; break;
    // Must come last: it starts the program from the source and length received so far, and fails
    // if either is still zero.
    case kUploadEntryAndStart:
      rom.uploadEntry = value & 0xFFFF;
      StartUploadedProgram();
      break;
    default: throw std::runtime_error("Unsupported Kelvane DSP ROM upload parameter");
  }
}

void WriteControl(u16 value, u64 nowNanos) {
  const std::lock_guard lock(g_kelvaneDspMutex);
  const auto effect = g_kelvaneDspControl.Write(value, nowNanos);
  if (effect != KelvaneDspBootRegisters::Effect::None) {
    // Stopped before the state is replaced. A completion hook still waiting for the mutex then
    // finds `mixing` false and adds nothing to the new queue.
    if (g_kelvaneDspRom.mixing) AxDspHle::Stop();
    g_kelvaneDspRom = KelvaneDspRomState();
    if (effect == KelvaneDspBootRegisters::Effect::Released) {
      g_kelvaneDspRom.outgoing = {kReleasedMail};
    }
  }
  static TraceBudget trace(64);
  if (trace.TakeOrVerbose()) {
    std::fprintf(stderr, "[audio] [kelvane-dsp-control] write=0x%x state=0x%x\n", value,
                 g_kelvaneDspControl.Peek());
  }
}

// A halted processor neither shows a mail nor hands one over.
bool MailReadable() {
  return !g_kelvaneDspRom.outgoing.empty() && (g_kelvaneDspControl.Peek() & kDspHalt) == 0;
}

u16 ReadMailHigh() {
  if (MailReadable()) return static_cast<u16>(g_kelvaneDspRom.outgoing.front() >> 16);
  return (g_kelvaneDspRom.latchedMail >> 16) & 0x7FFF;  // the top bit says that a mail waits
}

u16 ReadMailLow() {
  KelvaneDspRomState& rom = g_kelvaneDspRom;
  if (MailReadable()) {
    // Only reading the low half takes the mail, so the game has to read the high half first.
    rom.latchedMail = rom.outgoing.front();
    rom.outgoing.pop_front();
    // One interrupt bit stands for the whole queue. Once the game has cleared it, the mails still
    // waiting need it raised again.
    if (rom.mixing && !rom.outgoing.empty()) g_kelvaneDspControl.Raise(kDspMailInterrupt);
  }
  return static_cast<u16>(rom.latchedMail);
}

}  // namespace

u32 KelvaneDspProgramFingerprint(u32 address, u32 length) {
  u32 hash = 0;
  // The bytes 1 and 2 give 8, then (8 ^ 2) rotated by 3, which is 80.
  for (u32 i = 0; i < length; ++i) hash = std::rotl(hash ^ Memory::Read8(address + i), 3);
  return hash;
}

u16 KelvaneDspBootRegisters::Read(u64 nowNanos) {
  const u64 busyUntil = busyUntil_.load(std::memory_order_relaxed);
  // No timer ends the busy time: the bit goes off at the first read after it has run out.
  if (busyUntil != 0 && nowNanos >= busyUntil) {
    value_.fetch_and(static_cast<u16>(~kDspBusy), std::memory_order_relaxed);
    busyUntil_.store(0, std::memory_order_relaxed);
  }
  return value_.load(std::memory_order_relaxed);
}

// Writing a one clears an interrupt, writing a zero leaves it: with 0x0088 pending, a write of
// 0x0080 leaves 0x0008. Needs the mutex, since an interrupt raised between the read and the store
// would be lost.
KelvaneDspBootRegisters::Effect KelvaneDspBootRegisters::Write(u16 value, u64 nowNanos) {
  const u16 old = Read(nowNanos);
  u16 next =
      static_cast<u16>((old & kDspAramBusy) | (old & kInterrupts & ~value) | (value & kStored));
  // Only a change of the hold bit from one to zero releases. It takes precedence over a reset in
  // the same write.
  const bool released = (old & ~value & kDspHold) != 0;
  if (released) {
    next |= kDspBusy;
    busyUntil_.store(nowNanos + kBusyNanosAfterHold, std::memory_order_relaxed);
  }
  value_.store(next, std::memory_order_relaxed);
  if (released) return Effect::Released;
  return (value & kDspReset) != 0 ? Effect::Reset : Effect::None;
}

void KelvaneDspBootRegisters::FinishAramDma() {
  // Busy goes off first, so that a reader without the lock can't see the interrupt while this
  // transfer still looks unfinished.
  value_.fetch_and(static_cast<u16>(~kDspAramBusy), std::memory_order_relaxed);
  Raise(kDspAramInterrupt);
}

void KelvaneDspBootRegisters::Reset() {
  value_.store(0, std::memory_order_relaxed);
  busyUntil_.store(0, std::memory_order_relaxed);
}

std::optional<u16> ReadKelvaneDspMail16(u32 address, u64 nowNanos) {
  if ((address & ~0xFu) != 0xCC005000) return std::nullopt;
  const std::lock_guard lock(g_kelvaneDspMutex);
  switch (address) {
    case 0xCC005000: return static_cast<u16>(g_kelvaneDspRom.cpuMail >> 16);
    case 0xCC005002: return static_cast<u16>(g_kelvaneDspRom.cpuMail);
    case 0xCC005004: return ReadMailHigh();
    case 0xCC005006: return ReadMailLow();
    case 0xCC00500A: return g_kelvaneDspControl.Read(nowNanos);
    default: return std::nullopt;
  }
}

bool WriteKelvaneDspMail16(u32 address, u16 value, u64 nowNanos) {
  u32& mail = g_kelvaneDspRom.cpuMail;
  switch (address) {
    case 0xCC005000: {
      const std::lock_guard lock(g_kelvaneDspMutex);
      mail = u32{value} << 16 | (mail & 0xFFFF);
      return true;
    }
    case 0xCC005002: {
      const std::lock_guard lock(g_kelvaneDspMutex);
      mail = (mail & 0xFFFF0000) | value;
      // The low half sends the mail, so the high half must be written before it. The top bit goes
      // off afterwards to show the game that the mail was taken.
      KelvaneDspSendMail(mail);
      mail &= 0x7FFFFFFF;
      return true;
    }
    // WriteControl locks the mutex itself; locking it here too would deadlock.
    case 0xCC00500A: WriteControl(value, nowNanos); return true;
    default: return false;
  }
}

void ResetKelvaneDsp() {
  const std::lock_guard lock(g_kelvaneDspMutex);
  g_kelvaneDspRom = KelvaneDspRomState();
  g_kelvaneDspControl.Reset();
  // Without the hook, replies to lists finished on the worker would wait until the game's next
  // mail.
  AxDspHle::SetMixCompletionHook(&KelvaneDspMixCompleted);
}

void KelvaneDspSendMail(u32 mail) {
  static TraceBudget trace(64);
  if (trace.TakeOrVerbose()) {
    std::fprintf(stderr, "[audio] [kelvane-dsp-rom-mail] value=0x%x\n", mail);
  }
  KelvaneDspRomState& rom = g_kelvaneDspRom;
  if (rom.mixing) {
    AxDspHle::SendMailToDSP(mail);
    KelvaneDspCollectAxMails();
  } else if (rom.pendingParameter != 0) {
    TakeUploadParameter(std::exchange(rom.pendingParameter, 0), mail);
  } else if ((mail & 0xFFFF0000) == 0x80F30000) {
    rom.pendingParameter = mail;
  } else {
    // Any other mail during boot is echoed: 0x12345678 is answered by 0xFEEE5678. No interrupt is
    // raised, so the game has to poll for it.
    rom.outgoing.push_back(0xFEEE0000 | (mail & 0xFFFF));
  }
}

void KelvaneDspCollectAxMails() {
  static TraceBudget trace(64);
  while (AxDspHle::CheckMailFromDSP()) {
    const u32 mail = AxDspHle::ReadMailFromDSP();
    g_kelvaneDspRom.outgoing.push_back(mail);
    g_kelvaneDspControl.Raise(kDspMailInterrupt);
    if (trace.TakeOrVerbose()) {
      std::fprintf(stderr, "[audio] [kelvane-dsp-ax-reply] value=0x%x\n", mail);
    }
  }
}

void KelvaneDspMixCompleted() {
  const std::lock_guard lock(g_kelvaneDspMutex);
  if (g_kelvaneDspRom.mixing) KelvaneDspCollectAxMails();
}

void MemoryKelvaneDspRaiseAIDInterrupt() {
  const std::lock_guard lock(g_kelvaneDspMutex);
  g_kelvaneDspControl.Raise(kDspAudioDmaInterrupt);
}

u16 MemoryKelvaneDspPollControl() {
  // Takes the lock only while a busy time is running, since Read may then change the register.
  if (!g_kelvaneDspControl.Busy()) return g_kelvaneDspControl.Peek();
  const std::lock_guard lock(g_kelvaneDspMutex);
  return g_kelvaneDspControl.Read(static_cast<u64>(platform::SteadyNanos()));
}
