// The music: 512 steps, about a minute, for eight tracks. A step holds {note, volume} for each
// track; note 0 lets the last one go on, 0xFF ends it, anything else is a pitch (69 = 440 Hz) or,
// on the drum tracks, a drum + 1.
#include <span>

#include "sample/guest/instrument_table.h"
#include "tool/art/art.h"

namespace {

constexpr u32 kStepsInBar = 16;
constexpr u32 kBarsInPart = 8;
constexpr u32 kParts = 4;
constexpr u32 kSteps = kParts * kBarsInPart * kStepsInBar;
static_assert(kSteps == Instrument::kSongSteps);
constexpr u8 kOff = 0xFF;

// The order is the layout of a step in the song. WriteHarmony also counts on kLow, kMiddle and
// kHigh following each other.
enum Track { kBass, kLow, kMiddle, kHigh, kArpeggio, kMelody, kBeat, kShaker };
// Starts at 1 because note 0 already means that nothing changes.
enum Drum : u8 { kKick = 1, kSnare, kHat, kBrush };

struct Chord {
  // The fifth may lie below the bass note, as 43 does under 48.
  u8 bass, fifth;
  u8 tones[3];
};
// F major 7, G 6, E minor 7, A minor 7, D minor 7, G 7, C, C 7: each part leads into the next.
constexpr Chord kChords[kBarsInPart] = {
    {41, 48, {57, 60, 64}}, {43, 50, {59, 62, 64}}, {40, 47, {59, 62, 67}}, {45, 52, {60, 64, 67}},
    {38, 45, {57, 60, 65}}, {43, 50, {59, 62, 65}}, {48, 43, {60, 64, 67}}, {48, 43, {58, 64, 67}}};

struct Note {
  // Bar counts from the start of the part and step from the start of the bar, so a tune can be
  // placed in any part.
  u8 bar, step, pitch, volume;
};
constexpr Note kOpening[] = {{2, 0, 83, 44}, {2, 6, 79, 36},  {3, 0, 76, 44}, {6, 0, 79, 46},
                             {6, 6, 76, 38}, {6, 12, 74, 38}, {7, 0, 72, 46}, {7, 12, 74, 44}};
constexpr Note kTune[] = {{0, 0, 76, 68}, {0, 4, 79, 58},  {0, 6, 81, 66},  {0, 12, 79, 54},
                          {1, 0, 74, 66}, {1, 4, 76, 56},  {1, 6, 79, 62},  {1, 12, 76, 52},
                          {2, 0, 74, 66}, {2, 4, 71, 54},  {2, 6, 74, 58},  {2, 8, 76, 64},
                          {3, 0, 72, 66}, {3, 6, 71, 54},  {3, 8, 69, 62},  {4, 0, 69, 60},
                          {4, 4, 72, 56}, {4, 6, 74, 60},  {4, 8, 77, 68},  {4, 12, 76, 56},
                          {5, 0, 74, 66}, {5, 6, 76, 54},  {5, 8, 74, 58},  {5, 12, 71, 52},
                          {6, 0, 72, 66}, {6, 8, 76, 56},  {6, 10, 74, 52}, {7, 0, 67, 62},
                          {7, 8, 70, 54}, {7, 12, 72, 56}, {7, 14, 74, 58}};
constexpr Note kHighTune[] = {{0, 0, 84, 66}, {0, 6, 83, 56}, {0, 8, 81, 62},  {0, 12, 79, 54},
                              {1, 0, 83, 64}, {1, 6, 81, 54}, {1, 8, 79, 60},  {1, 12, 74, 54},
                              {2, 0, 79, 64}, {2, 4, 81, 56}, {2, 6, 83, 62},  {2, 12, 79, 54},
                              {3, 0, 76, 66}, {3, 8, 79, 56}, {3, 12, 81, 58}, {4, 0, 81, 66},
                              {4, 4, 79, 56}, {4, 6, 77, 60}, {4, 8, 76, 60},  {4, 12, 74, 54},
                              {5, 0, 76, 64}, {5, 4, 74, 54}, {5, 6, 71, 56},  {5, 8, 74, 60},
                              {6, 0, 76, 66}, {6, 8, 79, 56}, {6, 12, 76, 52}, {7, 0, 72, 62}};
constexpr Note kQuietTune[] = {{0, 0, 76, 52}, {0, 6, 72, 44}, {1, 0, 74, 52}, {1, 6, 71, 44},
                               {2, 0, 74, 52}, {2, 8, 79, 46}, {3, 0, 72, 52}, {4, 0, 77, 52},
                               {4, 6, 74, 44}, {5, 0, 71, 50}, {5, 8, 74, 46}, {6, 0, 71, 52},
                               {6, 8, 67, 46}, {7, 0, 70, 50}, {7, 12, 72, 50}};

struct Part {
  std::span<const Note> tune;
  // Bars before this one get chords and arpeggio but no bass; 4 keeps it out of the first half of
  // the opening.
  u32 firstBassBar;
  // The kick brings the snare with it. The other flag adds the shaker track and makes that snare
  // louder, but has no beat of its own.
  bool kick, drums;
};
constexpr Part kSong[kParts] = {{kOpening, 4, false, false},
                                {kTune, 0, true, false},
                                {kHighTune, 0, true, true},
                                {kQuietTune, 0, false, false}};

// The chord's tones in the arpeggio, eight a bar; 3 is the lowest an octave up.
constexpr u8 kRise[8] = {0, 1, 2, 3, 2, 1, 2, 3};

// Starts out as zeros, so a step that nobody writes lets the last note go on. A second Put to the
// same step and track replaces the first.
class Sheet {
 public:
  void Put(u32 step, Track track, u32 note, u32 volume) {
    // All tracks of a step lie side by side, two bytes each: step 1 of the melody, track 5 of
    // eight, is at (8 + 5) * 2 = 26.
    const u32 at = (step * Instrument::kTracks + track) * 2;
    bytes_[at] = static_cast<u8>(note);
    bytes_[at + 1] = static_cast<u8>(volume);
  }
  const std::vector<u8>& Bytes() const { return bytes_; }

 private:
  std::vector<u8> bytes_ = std::vector<u8>(kSteps * Instrument::kTracks * 2);
};

void WriteHarmony(Sheet& sheet, u32 first, const Chord& chord, bool bass) {
  for (u32 i = 0; i < 3; ++i) sheet.Put(first, static_cast<Track>(kLow + i), chord.tones[i], 74);
  for (u32 i = 0; i < 8; ++i) {
    // The arpeggio plays an octave above the chord. Tones 57, 60, 64 become 69, 72, 76, 81, 76,
    // 72, 76, 81.
    const u32 tone = kRise[i] == 3 ? chord.tones[0] + 12u : chord.tones[kRise[i]];
    // Accents the first and fifth notes; the volumes run 78, 61, 66, 56, 78, 66, 56, 61.
    sheet.Put(first + i * 2, kArpeggio, tone + 12, i % 4 == 0 ? 78 : 56 + i % 3 * 5);
  }
  if (!bass) return;
  sheet.Put(first, kBass, chord.bass, 104);
  // Ends the first bass note one step before the second, so that the repeated pitch is heard as a
  // new note. The end mark on step 15 leaves the same gap before the next bar.
  sheet.Put(first + 7, kBass, kOff, 0);
  sheet.Put(first + 8, kBass, chord.bass, 82);
  sheet.Put(first + 11, kBass, chord.fifth, 76);
  sheet.Put(first + 15, kBass, kOff, 0);
}

void WriteDrums(Sheet& sheet, u32 first, const Part& part, bool lastBar) {
  if (part.kick) {
    sheet.Put(first, kBeat, kKick, 96);
    sheet.Put(first + 10, kBeat, kKick, 70);
    // Kick and snare share one track, which holds a single note per step, so they have to stay on
    // different steps: 0 and 10 against 8 and 14.
    sheet.Put(first + 8, kBeat, kSnare, part.drums ? 58 : 40);
    if (lastBar) sheet.Put(first + 14, kBeat, kSnare, 34);
  }
  // The hat falls on steps 0, 4, 8 and 12 and the brush halfway between them. Without drums the
  // loop doesn't run at all.
  for (u32 step = 2; step < kStepsInBar && part.drums; step += 4) {
    sheet.Put(first + step - 2, kShaker, kHat, 30);
    sheet.Put(first + step, kShaker, kBrush, 44);
  }
}

}  // namespace

void AddSong(AssetPack& pack) {
  Sheet sheet;
  for (u32 i = 0; i < kParts; ++i) {
    const Part& part = kSong[i];
    const u32 firstStep = i * kBarsInPart * kStepsInBar;
    for (u32 bar = 0; bar < kBarsInPart; ++bar) {
      const u32 first = firstStep + bar * kStepsInBar;
      // Harmony, drums and tune write to separate tracks, so none overwrites another and their
      // order doesn't matter.
      WriteHarmony(sheet, first, kChords[bar], bar >= part.firstBassBar);
      WriteDrums(sheet, first, part, bar + 1 == kBarsInPart);
    }
    // A note in bar 3, step 8 of the third part lands on step 256 + 48 + 8 = 312. The tunes hold
    // no end marks, so a note goes on until the next one, even across parts.
    for (const Note& note : part.tune)
      sheet.Put(firstStep + note.bar * kStepsInBar + note.step, kMelody, note.pitch, note.volume);
  }
  pack.Add("Song", sheet.Bytes());
}
