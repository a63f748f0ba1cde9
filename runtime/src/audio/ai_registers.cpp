/*
 * Keeps a sample counter on host time without a timer: each register access first calls Advance,
 * which adds the samples due since the last one and may raise the interrupt bit. Time before a
 * control write therefore counts at the old rate.
 */
#include "audio/ai_registers.h"

KelvaneAiRegisters g_kelvaneAi;
std::mutex g_kelvaneAiMutex;

namespace {

constexpr u32 kPlaying = 0x01;
constexpr u32 k48kHz = 0x02;  // else 32 kHz
constexpr u32 kInterrupt = 0x08;
constexpr u32 kInterruptOff = 0x10;
constexpr u32 kResetCounter = 0x20;
constexpr u32 kStored = 0x57;

constexpr u64 kNanosPerSecond = 1'000'000'000;

}  // namespace

void KelvaneAiRegisters::Advance(u64 nowNanos) {
  const u64 elapsed = nowNanos - lastUpdate_;
  const bool backwards = nowNanos < lastUpdate_;
  lastUpdate_ = nowNanos;
  if (backwards || (control_ & kPlaying) == 0) return;

  const u64 rate = (control_ & k48kHz) != 0 ? 48000 : 32000;
  const u64 accumulated = rate * elapsed + remainder_;
  const u32 step = static_cast<u32>(accumulated / kNanosPerSecond);
  // Keeping the fraction lets frequent reads lose nothing: 10,000 ns at 48 kHz is 0.48 samples.
  remainder_ = accumulated % kNanosPerSecond;
  // With before 100 and step 5, a timing of 101 to 105 gives 0 to 4 and is reached; 100 wraps to
  // 0xFFFFFFFF and isn't.
  const u32 before = sampleCounter_;
  sampleCounter_ += step;
  // The counter has passed the timing value or stands on it, also across its wrap.
  const bool reached = interruptTiming_ - before - 1 < step;
  if (reached && (control_ & kInterruptOff) == 0) control_ |= kInterrupt;
}

u32 KelvaneAiRegisters::Read(u32 offset, u64 nowNanos) {
  Advance(nowNanos);
  switch (offset) {
    case 0x0: return control_;
    case 0x4: return volume_;
    case 0x8: return sampleCounter_;
    default: return interruptTiming_;
  }
}

void KelvaneAiRegisters::Write(u32 offset, u32 value, u64 nowNanos) {
  Advance(nowNanos);
  switch (offset) {
    case 0x0:
      // Writing 1 to the interrupt bit clears it, writing 0 keeps it.
      control_ = (value & kStored) | (control_ & ~value & kInterrupt);
      if ((value & kResetCounter) != 0) sampleCounter_ = 0, remainder_ = 0;
      break;
    case 0x4: volume_ = value; break;
    case 0x8: sampleCounter_ = value, remainder_ = 0; break;
    case 0xC: interruptTiming_ = value; break;
    default: break;
  }
}

void KelvaneAiRegisters::Reset(u64 nowNanos) {
  *this = KelvaneAiRegisters();
  lastUpdate_ = nowNanos;
}
