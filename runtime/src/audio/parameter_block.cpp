/*
 * Copies voices between big-endian guest memory and the host record, following run tables that say
 * which words a layout has. Reading and writing walk the same runs, so a word goes back to where
 * it came from. RecognizeLayout reads a block by two layouts and keeps the one whose fields look
 * more like a playing voice.
 */
#include "audio/parameter_block.h"

#include <span>

#include "audio/mix_memory.h"
#include "guest_memory.h"
#include "platform/big_endian.h"

namespace AxDspHle {

namespace {

// Words that follow each other in guest memory and in our record.
struct Run {
  u32 guestWord, word, count;
};
// Record words 106 to 111 are skipped even here: guest word 106 goes to word 112, remoteOn.
constexpr Run kAllRuns[] = {{0, 0, 106}, {106, 112, 43}};
constexpr Run kWithoutUpdatesAndBiquadEndRuns[] = {{0, 0, 53}, {53, 58, 48}, {106, 112, 43}};
// Guest word 53 is the envelope's volume, word 58 of the record; the five update words before it
// are skipped.
constexpr Run kWithoutUpdatesRuns[] = {{0, 0, 53}, {53, 58, 97}};

std::span<const Run> RunsOf(PBLayout layout) {
  switch (layout) {
    case PBLayout::kAll: return kAllRuns;
    case PBLayout::kWithoutUpdatesAndBiquadEnd: return kWithoutUpdatesAndBiquadEndRuns;
    case PBLayout::kWithoutUpdates: break;
  }
  return kWithoutUpdatesRuns;
}

bool IsMemory(u32 address) {
  constexpr u32 kSize = 16;
  return MixHost(address, kSize) || (!t_onMixWorker && Memory::Contains(address, kSize));
}

// How much these words look like those of a voice that plays.
s32 Likeness(u32 address, const AXPBWii& voice) {
  const u32 next = Join(voice.nextHigh, voice.nextLow), self = Join(voice.selfHigh, voice.selfLow);
  const u16 format = voice.format;
  // A sign that is present adds its first number, else the second, so a full match sums to 80. The
  // ratio is tested after subtracting 1: 0 wraps to a huge number and fails, while 1 to 0x40000
  // pass.
  const struct {
    bool present;
    s32 points, otherwise;
  } signs[] = {
      {next == 0 || IsMemory(next), 8, -16},
      {self == address, 12, self == 0 || IsMemory(self) ? 2 : -8},
      {format == 0x00 || format == 0x0A || format == 0x19, 14, -12},
      {Join(voice.ratioHigh, voice.ratioLow) - 1 < 0x40000, 12, -12},
      {voice.loopHigh < 0x400, 5, -5},
      {voice.endHigh < 0x400, 5, -5},
      {(voice.currentHigh & 0x4000) == 0, 5, -5},
      {Join(voice.endHigh, voice.endLow) >= Join(voice.loopHigh, voice.loopLow), 8, 0},
      {voice.type < 2, 3, -4},
      {voice.conversion < 3, 8, -10},
  };
  s32 sum = 0;
  for (const auto& sign : signs) sum += sign.present ? sign.points : sign.otherwise;
  return sum;
}

}  // namespace

std::optional<PBLayout> RecognizeLayout(u32 address) {
  s32 most = 19;  // less is no voice
  std::optional<PBLayout> found;
  for (const PBLayout layout : {PBLayout::kWithoutUpdates, PBLayout::kAll}) {
    AXPBWii voice;
    ReadParameterBlock(address, layout, voice);
    const s32 likeness = Likeness(address, voice);
    // On equal points the layout tried first stays, as only a higher sum replaces it.
    if (voice.state != 1 || likeness <= most) continue;
    most = likeness;
    found = layout;
  }
  return found;
}

void ReadParameterBlock(u32 address, PBLayout layout, AXPBWii& block) {
  block = {};
  u16* const words = block.Words();
  for (const Run& run : RunsOf(layout)) {
    const u32 first = address + run.guestWord * 2;
    const u8* host = MixHost(first, run.count * 2);
    for (u32 i = 0; i < run.count; ++i) {
      words[run.word + i] = host ? LoadBigEndian<u16>(host + i * 2) : MixRead16(first + i * 2);
    }
  }
}

void WriteParameterBlock(u32 address, PBLayout layout, const AXPBWii& block) {
  const u16* const words = block.Words();
  for (const Run& run : RunsOf(layout)) {
    const u32 first = address + run.guestWord * 2;
    // Null when the run isn't wholly in one main memory; then each word takes MixWrite16's own
    // path.
    u8* host = MixHost(first, run.count * 2);
    for (u32 i = 0; i < run.count; ++i) {
      if (host) {
        StoreBigEndian(host + i * 2, words[run.word + i]);
      } else {
        MixWrite16(first + i * 2, words[run.word + i]);
      }
    }
  }
}

}  // namespace AxDspHle
