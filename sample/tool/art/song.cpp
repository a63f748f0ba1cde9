// The music: 128 steps for eight voices. A step holds {note, volume} for each voice; note 0 lets the
// voice go on, 0xFF ends it, anything else is a pitch (69 = 440 Hz) or, on the drum voices, a drum + 1.
#include "tool/art/art.h"

namespace {

constexpr u32 kSteps = 128;
constexpr u32 kStepsInBar = 16;
constexpr u32 kVoices = 8;
constexpr u8 kOff = 0xFF;

enum Voice { kBass, kLow, kMiddle, kHigh, kArpeggio, kMelody, kBeat, kShaker };

struct Chord {
  u8 bass;
  u8 tones[3];
};
// A minor 9, F major 7, C major, G 6; then with a warmer end.
constexpr Chord kBars[8] = {{45, {60, 64, 71}}, {41, {60, 64, 69}}, {48, {55, 64, 67}}, {43, {59, 62, 64}},
                            {45, {60, 64, 71}}, {50, {57, 60, 65}}, {41, {57, 60, 64}}, {43, {59, 62, 67}}};

struct Note {
  u8 step, pitch, volume;
};
constexpr Note kTune[] = {{0, 76, 70},  {6, 74, 60},  {8, 71, 64},  {16, 72, 70}, {22, 69, 58}, {28, 67, 50},
                          {32, 67, 66}, {36, 69, 58}, {40, 72, 68}, {48, 71, 70}, {54, 67, 56}, {60, 69, 52},
                          {64, 76, 72}, {70, 79, 66}, {72, 77, 66}, {76, 76, 58}, {80, 74, 70}, {86, 72, 58},
                          {88, 69, 62}, {96, 72, 68}, {100, 71, 56}, {104, 69, 62}, {112, 67, 66}, {118, 69, 54}, {124, 71, 58}};
constexpr u8 kRise[8] = {0, 1, 2, 1, 0, 2, 1, 2};  // the chord's tones in the arpeggio

}  // namespace

void AddSong(AssetPack& pack) {
  std::vector<u8> song(kSteps * kVoices * 2);
  const auto put = [&](u32 step, u32 voice, u8 note, u8 volume) {
    song[(step * kVoices + voice) * 2] = note;
    song[(step * kVoices + voice) * 2 + 1] = volume;
  };
  for (u32 step = 0; step < kSteps; ++step) {
    const Chord& chord = kBars[step / kStepsInBar];
    const u32 beat = step % kStepsInBar;
    if (beat == 0) {
      for (u32 i = 0; i < 3; ++i) put(step, kLow + i, chord.tones[i], 34);
    }
    if (beat == 0 || beat == 10) put(step, kBass, chord.bass, beat == 0 ? 88 : 66);
    if (beat == 8 || beat == 15) put(step, kBass, kOff, 0);
    if (step % 2 == 0) put(step, kArpeggio, static_cast<u8>(chord.tones[kRise[step / 2 % 8]] + 12), beat == 0 ? 44 : 32);
    if (beat == 0 || beat == 7) put(step, kBeat, 1, beat == 0 ? 80 : 56);
    if (beat == 4 || beat == 12) put(step, kBeat, 2, 40);
    if (step % 2 == 0) put(step, kShaker, step % 4 == 2 ? 3 : 4, step % 4 == 2 ? 30 : 18);
  }
  for (const Note& note : kTune) put(note.step, kMelody, note.pitch, note.volume);
  pack.Add("Song", song);
}
