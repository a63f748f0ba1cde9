// Plays the song: steps, notes, and how the notes rise and fade. All of it between two frames of
// sound, every 3 ms.
#include <algorithm>

#include "guest_assets.h"
#include "guest_system.h"
#include "sample_calls.h"
#include "sound_memory.h"

namespace {

using namespace Sound;

constexpr u32 kHoldNote = 0;
constexpr u32 kEndNote = 0xFF;
constexpr u32 kLowestNote = 36;  // of the table of pitches

// Steps of the song last 126 ms on average; every first one of two a little longer makes it sway.
constexpr u32 kFramesInStep[2] = {44, 40};

constexpr u32 kPcm16 = 0x0A;
constexpr u32 kAdpcm = 0x00;

u32 VoiceBlock(u32 voice) { return Sound::kVoices + voice * kVoiceSize; }
u32 NoteOf(u32 voice) { return kNotes + voice * Note::kSize; }
u32 InstrumentOf(u32 voice) {
  return Assets::kEmbedded + Assets::kVoices + voice * Instrument::kSize;
}

// The sound processor counts in samples of the format: pairs of bytes, or half bytes.
u32 PcmAddress(u32 asset, u32 sample) {
  return ((Assets::kEmbedded + asset) & 0x1FFFFFFF) / 2 + sample;
}
u32 BellAddress() { return ((Assets::kEmbedded + Assets::kBell) & 0x1FFFFFFF) * 2; }

void SetPlace(u32 block, u32 first, u32 last) {
  sw(block + Voice::kLoop, first);
  sw(block + Voice::kEnd, last);
  sw(block + Voice::kCurrent, first);
}

void SetVolumes(u32 block, u32 instrument) {
  const u32 left = lhz(instrument + Instrument::kLeft);
  const u32 right = lhz(instrument + Instrument::kRight);
  const u32 reverb = lhz(instrument + Instrument::kReverb);
  const u32 echo = lhz(instrument + Instrument::kEcho);
  sth(block + Voice::kLeft, left);
  sth(block + Voice::kRight, right);
  sth(block + Voice::kReverbLeft, left * reverb >> 14);
  sth(block + Voice::kReverbRight, right * reverb >> 14);
  sth(block + Voice::kEchoLeft, left * echo >> 14);
  sth(block + Voice::kEchoRight, right * echo >> 14);
}

void PrepareVoice(u32 voice) {
  const u32 block = VoiceBlock(voice);
  const u32 instrument = InstrumentOf(voice);
  for (u32 i = 0; i < kVoiceSize; i += 4) sw(block + i, 0);
  sw(block + Voice::kNext, voice + 1 < Instrument::kVoices ? VoiceBlock(voice + 1) : 0);
  sw(block + Voice::kSelf, block);
  sw(block + Voice::kMixerControl, 0x00840004);  // left and right of the main mix, reverb and echo
  SetVolumes(block, instrument);
  sth(block + Voice::kGain, 0x800);
  sth(block + Voice::kLowPassOn, 1);
  sth(block + Voice::kLowPassInput, 0x8000 - lhz(instrument + Instrument::kLowPass));
  sth(block + Voice::kLowPassHistory, lhz(instrument + Instrument::kLowPass));
  if (lhz(instrument + Instrument::kSound) == Instrument::kBellSound) {
    for (u32 i = 0; i < 32; i += 4) {
      sw(block + Voice::kCoefficients + i, lw(Assets::kEmbedded + Assets::kBellCoefficients + i));
    }
  } else if (lhz(instrument + Instrument::kSound) == Instrument::kCycleSound) {
    // A single cycle never stops; only its volume does. New notes then begin without a click.
    const u32 first = PcmAddress(Assets::kCycles,
                                 lhz(instrument + Instrument::kCycle) * Instrument::kCycleLength);
    SetPlace(block, first, first + Instrument::kCycleLength - 1);
    sth(block + Voice::kFormat, kPcm16);
    sth(block + Voice::kLoops, 1);
    sw(block + Voice::kRatio, 0x10000);
    sth(block + Voice::kState, 1);
  }
}

u32 CycleRatio(u32 note) {
  return lw(Assets::kEmbedded + Assets::kNoteRatios + (note - kLowestNote) * 4);
}

// A recorded sound starts from its beginning, at full volume.
void StartRecording(u32 block, u32 sound, u32 note, u32 peak) {
  sth(block + Voice::kState, 0);
  if (sound == Instrument::kDrumSound) {
    const u32 first = PcmAddress(Assets::kDrums, (note - 1) * Instrument::kDrumLength);
    SetPlace(block, first, first + Instrument::kDrumLength - 1);
    sth(block + Voice::kFormat, kPcm16);
    sw(block + Voice::kRatio, 0x10000);
  } else {
    const u32 first = BellAddress();
    SetPlace(block, first + 2, first + Instrument::kBellFrames * 16 - 1);
    sth(block + Voice::kFormat, kAdpcm);
    sth(block + Voice::kPredictorScale, lbz(Assets::kEmbedded + Assets::kBell));
    sw(block + Voice::kDecoderHistory, 0);
    // The recording has 440 Hz at 32 kHz, a cycle 500 Hz.
    sw(block + Voice::kRatio, CycleRatio(note) * 25 / 22);
  }
  for (u32 i = 0; i < 10; i += 2) sth(block + Voice::kResampler + i, 0);
  sth(block + Voice::kEnvelope, peak);
  sth(block + Voice::kEnvelopeStep, 0);
  sth(block + Voice::kState, 1);
}

// The volume of a note a frame later.
s32 NextLevel(u32 note, u32 instrument, s32 level) {
  const s32 peak = static_cast<s32>(lw(note + Note::kPeak));
  const auto part = [&](u32 field) { return static_cast<s32>(lhz(instrument + field)); };
  switch (lw(note + Note::kStage)) {
    case Note::kRises: {
      const s32 next = level + std::max(1, peak * part(Instrument::kAttack) >> 15);
      if (next < peak) return next;
      sw(note + Note::kStage, Note::kHolds);
      return peak;
    }
    case Note::kHolds: {
      const s32 sustained = peak * part(Instrument::kSustain) >> 15;
      return sustained + static_cast<s32>(s64{level - sustained} * part(Instrument::kDecay) >> 16);
    }
    default: return static_cast<s32>(s64{level} * part(Instrument::kRelease) >> 16);
  }
}

void ShapeCycle(u32 voice) {
  const u32 block = VoiceBlock(voice);
  const u32 note = NoteOf(voice);
  const u32 instrument = InstrumentOf(voice);
  const s32 level = static_cast<s32>(lhz(block + Voice::kEnvelope));
  const s32 next = NextLevel(note, instrument, level);
  s32 step = (next - level) / static_cast<s32>(kFrameSamples);
  if (next < level && level < static_cast<s32>(kFrameSamples)) {
    sth(block + Voice::kEnvelope, 0);  // too quiet to hear, and too little for a step
  } else if (next < level) {
    step = std::min(step, -1);
  }
  sth(block + Voice::kEnvelopeStep, static_cast<u32>(step));

  const u32 tremble = lw(note + Note::kTremble) + 14 + voice;
  sw(note + Note::kTremble, tremble);
  const s32 sine =
      static_cast<s16>(lhz(Assets::kEmbedded + Assets::kSineTable + (tremble & 1023) * 2));
  const s64 ratio = lw(note + Note::kRatio);
  const s64 depth = lhz(instrument + Instrument::kVibrato);
  sw(block + Voice::kRatio, static_cast<u32>(ratio + (ratio * depth * sine >> 30)));
}

}  // namespace

// Starts note r4 on voice r3, as loud as r5 (0 to 127). Only between two frames: while the sound
// processor works on a voice, it would undo the change.
G(80012310) {
  const u32 voice = r(3);
  const u32 peak = r(5) * 256;
  const u32 sound = lhz(InstrumentOf(voice) + Instrument::kSound);
  if (sound != Instrument::kCycleSound) return StartRecording(VoiceBlock(voice), sound, r(4), peak);
  sw(NoteOf(voice) + Note::kRatio, CycleRatio(r(4)));
  sw(NoteOf(voice) + Note::kPeak, peak);
  sw(NoteOf(voice) + Note::kStage, Note::kRises);
}

// Plays note r4 on track r3, as loud as r5, from the next frame on. At any time. The game's own
// notes go to the track after the song's.
G(80012318) {
  const Instrument::Track track = Instrument::kTrackVoices[r(3)];
  const u32 turn = kTurns + r(3) * 4;
  const u32 voice = lw(turn) % track.voices;
  sw(turn, voice + 1);
  sw(NoteOf(track.firstVoice + voice) + Note::kRequest, 0x10000 | r(4) << 8 | r(5));
}

// One frame passes for the song; the next step begins when its time has come.
G(80012320) {
  const Frame frame(c, 0x20);
  if (lw(kSongPlays) == 0) return;
  const u32 framesLeft = lw(kFramesLeft);
  if (framesLeft != 0) {
    sw(kFramesLeft, framesLeft - 1);
    return;
  }
  const u32 step = lw(kStep);
  sw(kStep, (step + 1) % Instrument::kSongSteps);
  sw(kFramesLeft, kFramesInStep[step % 2] - 1);
  for (u32 track = 0; track < Instrument::kTracks; ++track) {
    const u32 entry = Assets::kEmbedded + Assets::kSong + (step * Instrument::kTracks + track) * 2;
    const u32 note = lbz(entry);
    if (note == kHoldNote) continue;
    if (note == kEndNote) {
      sw(NoteOf(Instrument::kTrackVoices[track].firstVoice) + Note::kStage, Note::kFades);
      continue;
    }
    r(3) = track;
    r(4) = note;
    r(5) = lbz(entry + 1);
    CALL(80012318);
  }
}

// Starts the notes that were asked for, and moves volume and pitch of the endless sounds on.
G(80012328) {
  const Frame frame(c, 0x20);
  for (u32 voice = 0; voice < Instrument::kVoices; ++voice) {
    const u32 request = lw(NoteOf(voice) + Note::kRequest);
    if (request != 0) {
      sw(NoteOf(voice) + Note::kRequest, 0);
      r(3) = voice;
      r(4) = request >> 8 & 0xFF;
      r(5) = request & 0xFF;
      CALL(80012310);
    }
    if (lhz(InstrumentOf(voice) + Instrument::kSound) == Instrument::kCycleSound) ShapeCycle(voice);
  }
}

G(80012330) {
  for (u32 voice = 0; voice < Instrument::kVoices; ++voice) PrepareVoice(voice);
  for (u32 voice = 0; voice < Instrument::kVoices; ++voice) {
    sw(NoteOf(voice) + Note::kStage, Note::kFades);
    sw(NoteOf(voice) + Note::kRatio, 0x10000);
  }
}

// Starts the song from its beginning.
G(80012350) {
  const InterruptsOff off(c);
  sw(kStep, 0);
  sw(kFramesLeft, 0);
  sw(kSongPlays, 1);
}
