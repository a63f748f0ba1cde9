// The fourth stage: starts the sound processor, and checks that it keeps time.
#include "guest_system.h"
#include "result_block.h"
#include "sample_calls.h"
#include "sound_memory.h"

namespace {

constexpr u32 kCommandWords = 25;
constexpr u32 kMainVolume = 0x6800;  // leaves room for the game's own notes

// What the sound processor does for each frame.
void WriteCommandList(u32 number) {
  const u32 list = Sound::kCommandLists + number * Sound::kCommandListSize;
  u32 at = list;
  const auto word = [&](u32 value) {
    sth(at, value);
    at += 2;
  };
  const auto address = [&](u32 value) {
    word(value >> 16);
    word(value);
  };
  word(0x0000);
  address(Sound::kSilence);
  word(0x0004);
  address(Sound::kVoices);
  word(0x0005);
  word(0x8000);
  address(Sound::kReverbSend);
  address(Sound::kReverbReturn);
  word(0x0006);
  word(0x8000);
  address(Sound::kEchoSend);
  address(Sound::kEchoReturn);
  word(0x000B);
  word(kMainVolume);
  address(Sound::kSurround);
  address(Sound::kOutputs + number * Sound::kOutputSpacing);
  word(0x000E);
  sth(list + Sound::kCommandListSize - 2, kCommandWords);
}

}  // namespace

G(80012360) {
  const Frame frame(c, 0x20);
  CALL(80012330);
  for (u32 i = 0; i < 2; ++i) WriteCommandList(i);
  CALL(804DF620);
  CALL(804DF7E8);  // a game may do so between two levels
  CALL(804DF620);

  if (!IsTestRun(c)) return;
  // Half a second of sound. A busy machine may take longer, and make up for a twentieth of a
  // second.
  constexpr u32 kBuffers = 166;
  constexpr u32 kMostRetraces = 1200;
  CALL(80012100);
  const u64 start = u64{r(3)} << 32 | r(4);
  const u32 buffers = lw(Result::kSoundBuffers);
  for (u32 i = 0; i < kMostRetraces && lw(Result::kSoundBuffers) - buffers < kBuffers; ++i) {
    r(3) = kRetraceQueue;
    CALL(80012130);
  }
  const u32 played = lw(Result::kSoundBuffers) - buffers;
  CALL(80012100);
  const u64 milliseconds = ((u64{r(3)} << 32 | r(4)) - start) / kTicksPerMillisecond;
  Check(c, 0x502, played >= kBuffers && milliseconds > 400, 1);
  Check(c, 0x503, lw(Result::kSoundMails) >= played, 1);
}
