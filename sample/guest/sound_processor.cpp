// The sound processor: its start, the mails to and from it, and its interrupts.
#include "guest_system.h"
#include "result_block.h"
#include "sample_calls.h"
#include "sound_memory.h"

namespace {

constexpr u32 kMailOut = 0xCC005000;
constexpr u32 kMailIn = 0xCC005004;
constexpr u32 kControl = 0xCC00500A;
constexpr u32 kBufferStart = 0xCC005030;  // high half, then low half
constexpr u32 kBufferControl = 0xCC005036;

// Bits of the control register; writing an interrupt's bit clears it.
constexpr u32 kReset = 0x0001;
constexpr u32 kBufferInterrupt = 0x0008;
constexpr u32 kMailInterrupt = 0x0080;
constexpr u32 kInterruptBits = 0x00A8;
constexpr u32 kInterruptsEnabled = 0x0110;
constexpr u32 kHold = 0x0800;

constexpr u32 kProgram = 0x80575F80;
constexpr u32 kProgramSize = 0x20;

bool MailWaits() { return (lhz(kMailIn) & 0x8000) != 0; }
u32 TakeMail() {
  const u32 high = lhz(kMailIn);
  return high << 16 | lhz(kMailIn + 2);
}

void Acknowledge(u32 interrupt) { sth(kControl, (lhz(kControl) & ~kInterruptBits) | interrupt); }

void SendMail(CpuContext* c, u32 mail) {
  r(3) = mail;
  CALL(80012300);
}

void SetOutput(u32 number) {
  const u32 address = (Sound::kOutputs + number * Sound::kOutputSpacing) & 0x1FFFFFFF;
  sth(kBufferStart, address >> 16);
  sth(kBufferStart + 2, address);
}

}  // namespace

// Sends mail r3.
G(80012300) {
  sth(kMailOut, r(3) >> 16);
  sth(kMailOut + 2, r(3));
}

// Uploads the program, and lets the processor play the first output frame again and again.
G(804DF620) {
  const Frame frame(c, 0x20);
  const InterruptsOff off(c);
  sw(kHandlerTable + 5 * 4, 0x804BEAB0);
  sw(kHandlerTable + 7 * 4, 0x804C5514);
  sth(kControl, kHold);
  sth(kControl, 0);
  while (!MailWaits()) continue;
  Check(c, 0x501, TakeMail(), 0x80544348);

  constexpr u32 kUpload[][2] = {{0x80F3A001, kProgram},
                                {0x80F3C002, 0},
                                {0x80F3A002, kProgramSize},
                                {0x80F3B002, 0},
                                {0x80F3D001, 0x10}};
  for (const auto& [parameter, value] : kUpload) {
    SendMail(c, parameter);
    SendMail(c, value);
  }
  sth(kControl, kInterruptsEnabled);
  SetOutput(0);
  sth(kBufferControl, 0x8000 | Sound::kFrameBytes / 32);
}

G(804DF7E8) {
  sth(kBufferControl, 0);
  sth(kControl, kReset);
}

// The processor has sent mails: it is ready, or has mixed a frame.
G(804C5514) {
  Acknowledge(kMailInterrupt);
  while (MailWaits()) {
    TakeMail();
    sw(Result::kSoundMails, lw(Result::kSoundMails) + 1);
  }
}

// An output frame has begun to play: the other one is due next. Nothing is being mixed now, so
// this is the moment to change voices.
G(804BEAB0) {
  const Frame frame(c, 0x20);
  Acknowledge(kBufferInterrupt);
  sw(Result::kSoundBuffers, lw(Result::kSoundBuffers) + 1);

  const u32 next = lw(Sound::kNextList) ^ 1;
  sw(Sound::kNextList, next);
  SetOutput(next);
  CALL(80012340);
  CALL(80012348);
  CALL(80012320);
  CALL(80012328);
  const u32 list = Sound::kCommandLists + next * Sound::kCommandListSize;
  SendMail(c,
           0xBABE0000 | lhz(list + Sound::kCommandListSize - 2));  // its length stands at its end
  SendMail(c, list);
}
