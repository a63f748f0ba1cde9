// What the music is played on: single cycles that loop, drums, and one compressed bell.
#include <algorithm>
#include <array>
#include <numbers>

#include "sample/guest/instrument_table.h"
#include "tool/art/art.h"
#include "tool/art/image.h"

namespace {

constexpr f64 kTurn = 2 * std::numbers::pi;
constexpr u32 kSamplesInCycle = Instrument::kCycleLength;
constexpr u32 kSamplesInDrum = Instrument::kDrumLength;
constexpr f64 kRate = 32000;

std::vector<u8> Samples(const std::vector<f64>& wave) {
  BigEndianBytes bytes;
  // Full volume becomes 32000, which stays inside 16 bits; louder values are clamped before the
  // conversion.
  for (const f64 value : wave)
    bytes.Put(static_cast<s16>(std::lround(std::clamp(value, -1.0, 1.0) * 32000)));
  return bytes.Bytes();
}

// One cycle as the strengths of its overtones.
std::vector<f64> Cycle(std::initializer_list<f64> overtones) {
  std::vector<f64> wave(kSamplesInCycle);
  f64 loudest = 0;
  for (u32 i = 0; i < kSamplesInCycle; ++i) {
    f64 number = 0;
    // The number of the harmonic goes up before it is used, so the first strength is the
    // fundamental and a zero skips one: {1, 0, 0.3} has harmonics 1 and 3. Whole harmonics fit the
    // cycle exactly, so it loops without a jump.
    for (const f64 strength : overtones)
      wave[i] += strength * std::sin(kTurn * ++number * i / kSamplesInCycle);
    loudest = std::max(loudest, std::abs(wave[i]));
  }
  // Brings the highest peak to 1, however many overtones were added.
  for (f64& value : wave) value /= loudest;
  return wave;
}

// A linear congruential generator with a fixed start, so each build gets the same noise. The low
// eight bits, the least random ones, are dropped, and the rest is scaled to -1 up to just below 1.
class Hiss {
 public:
  f64 Next() {
    state_ = state_ * 1664525 + 1013904223;
    return static_cast<f64>(state_ >> 8) / 8388608.0 - 1;
  }

 private:
  u32 state_ = 7;
};

// The last samples fade out, so that a drum ends without a click.
template <typename Sound>
std::vector<f64> Drum(Sound sound) {
  std::vector<f64> wave(kSamplesInDrum);
  // The sound is called once per sample in order of time, which sounds that keep state between
  // calls rely on. The fade covers the last 256 samples and reaches zero on the last one.
  for (u32 i = 0; i < kSamplesInDrum; ++i)
    wave[i] = sound(i / kRate) * std::min(1.0, (kSamplesInDrum - 1 - i) / 256.0);
  return wave;
}

// ---- The bell, in the console's compressed form: frames of 14 samples, four bits each, as errors
// against a prediction from the two samples before. A frame's first byte names the pair of
// coefficients and the errors' scale.

constexpr std::array<std::array<s32, 2>, 8> kCoefficients = {{{0, 0},
                                                              {2048, 0},
                                                              {3400, -1500},
                                                              {3800, -1850},
                                                              {3950, -1960},
                                                              {4040, -2020},
                                                              {3000, -1100},
                                                              {2600, -700}}};

// One encoded frame with the two decoded samples that the next frame predicts from, and the sum of
// squared errors by which CompressedBell compares candidates.
struct Frame {
  u8 bytes[8];
  s32 last, beforeLast;
  f64 error;
};

// Encodes 14 samples with one choice of coefficients and scale. It decodes each sample as it goes
// and predicts from the decoded values, not the originals, so errors are corrected by later
// samples instead of piling up.
Frame Compress(const s16* samples, u32 pair, u32 scale, s32 last, s32 beforeLast) {
  Frame frame{{static_cast<u8>(pair << 4 | scale)}, last, beforeLast, 0};
  for (u32 i = 0; i < 14; ++i) {
    const s32 predicted =
        kCoefficients[pair][0] * frame.last + kCoefficients[pair][1] * frame.beforeLast;
    // The coefficients count 2048 as one, so the sample is scaled to match. With pair 1, scale 1,
    // a last value of 100 and a sample of 110, wanted is 20480 and the step 4096, which gives code
    // 5 and decodes to 110.
    const s32 wanted = samples[i] * 2048 - predicted;
    const s32 step = 2048 << scale;
    const s32 code =
        std::clamp(static_cast<s32>(std::lround(static_cast<f64>(wanted) / step)), -8, 7);
    // Adding 1024, half of 2048, rounds the shift to the nearest value.
    const s32 value = std::clamp((code * step + 1024 + predicted) >> 11, -32768, 32767);
    frame.error += static_cast<f64>(samples[i] - value) * (samples[i] - value);
    frame.beforeLast = frame.last;
    frame.last = value;
    // Even samples go into the high four bits and odd ones into the low four. The mask keeps a
    // negative code in its place: -1 is stored as 15.
    frame.bytes[1 + i / 2] =
        static_cast<u8>(frame.bytes[1 + i / 2] | (code & 15) << (i % 2 ? 0 : 4));
  }
  return frame;
}

std::vector<u8> CompressedBell() {
  constexpr u32 kFrames = Instrument::kBellFrames;
  std::vector<s16> bell(kFrames * 14);
  const auto partial = [](f64 time, f64 frequency, f64 decay) {
    return std::sin(kTurn * frequency * time) * std::exp(-decay * time);
  };
  for (u32 i = 0; i < bell.size(); ++i) {
    const f64 time = i / kRate;
    const f64 tone = partial(time, 440, 4.2) + 0.1 * partial(time, 880, 5) +
                     0.2 * partial(time, 1760, 11) + 0.1 * partial(time, 2376, 24);
    const f64 end = std::min(1.0, static_cast<f64>(bell.size() - i) / 4000);
    // The rise over the first 60 samples avoids a click at the start. The partials add up to at
    // most 1.4, so the peak stays below 30800 and fits 16 bits.
    bell[i] = static_cast<s16>(tone * end * std::min(1.0, i / 60.0) * 22000);
  }
  std::vector<u8> bytes;
  s32 last = 0, beforeLast = 0;
  for (u32 i = 0; i < kFrames; ++i) {
    // The starting error is larger than a frame can reach, so the first candidate always replaces
    // it.
    Frame best{.bytes = {}, .last = 0, .beforeLast = 0, .error = 1e30};
    for (u32 pair = 0; pair < kCoefficients.size(); ++pair) {
      for (u32 scale = 0; scale < 12; ++scale) {
        const Frame frame = Compress(&bell[i * 14], pair, scale, last, beforeLast);
        if (frame.error < best.error) best = frame;
      }
    }
    bytes.insert(bytes.end(), best.bytes, best.bytes + 8);
    // The next frame has to start from what the chosen frame decodes to, since a decoder has
    // nothing else to predict from.
    last = best.last;
    beforeLast = best.beforeLast;
  }
  return bytes;
}

// ---- The voices

struct Voice {
  Instrument::Sound sound;
  u16 cycle;
  f64 attack, decay, sustain, release;  // seconds; the sustained part of the volume
  f64 brightness;                       // Hz above which it gets dull
  f64 place;                            // -1 left, 1 right
  f64 loudness, reverb, echo, vibrato;
};
using namespace Instrument;
constexpr Voice kVoiceSounds[kVoices] = {
    {kCycleSound, 1, 0.008, 0.5, 0.55, 0.06, 700, 0, 0.40, 0.02, 0, 0},        // bass
    {kCycleSound, 2, 0.30, 1.5, 0.8, 0.45, 900, -0.7, 0.14, 0.13, 0, 0.0022},  // pad
    {kCycleSound, 2, 0.34, 1.5, 0.8, 0.45, 950, 0.1, 0.13, 0.13, 0, 0.0026},
    {kCycleSound, 2, 0.38, 1.5, 0.8, 0.45, 1000, 0.7, 0.12, 0.13, 0, 0.0024},
    {kCycleSound, 3, 0.004, 0.16, 0.0, 0.08, 1800, 0.35, 0.20, 0.10, 0.12, 0},  // arpeggio
    {kBellSound, 0, 0, 0, 1, 0, 12000, -0.15, 0.66, 0.14, 0.14, 0},             // melody
    {kBellSound, 0, 0, 0, 1, 0, 12000, -0.05, 0.66, 0.14, 0.14, 0},
    {kBellSound, 0, 0, 0, 1, 0, 12000, 0.05, 0.66, 0.14, 0.14, 0},
    {kBellSound, 0, 0, 0, 1, 0, 12000, 0.15, 0.66, 0.14, 0.14, 0},
    {kDrumSound, 0, 0, 0, 1, 0, 9000, 0, 0.50, 0.05, 0, 0},         // beat
    {kDrumSound, 0, 0, 0, 1, 0, 9000, -0.4, 0.75, 0.04, 0.03, 0},   // shaker
    {kBellSound, 0, 0, 0, 1, 0, 12000, -0.3, 0.70, 0.20, 0.20, 0},  // the game's notes
    {kBellSound, 0, 0, 0, 1, 0, 12000, 0.3, 0.70, 0.20, 0.20, 0}};

constexpr f64 kFrameSeconds = 0.003;

std::vector<u8> VoiceRecords() {
  BigEndianBytes bytes;
  // Fixed point with 0x8000 as one; values outside 0..1 are clamped.
  const auto fraction = [](f64 value) {
    return static_cast<u16>(std::lround(std::clamp(value, 0.0, 1.0) * 0x8000));
  };
  // What a value that fades with this time constant keeps after a frame.
  const auto kept = [](f64 seconds) {
    // A release of 0.06 seconds keeps 62338 of 65535 per frame. Zero seconds is handled apart to
    // avoid the division, and keeps nothing.
    return static_cast<u16>(seconds > 0 ? 65535 * std::exp(-kFrameSeconds / seconds) : 0);
  };
  for (u32 i = 0; i < kVoices; ++i) {
    const Voice& voice = kVoiceSounds[i];
    const u32 record = i * Instrument::kSize;
    // Maps -1..1 to a quarter turn. Cosine for the left and sine for the right keep the total
    // power equal at every place: the middle gets about 0.71 of the loudness on both sides.
    const f64 angle = (voice.place + 1) * kTurn / 8;
    bytes.PutAt<u16>(record + kSound, voice.sound);
    bytes.PutAt<u16>(record + kCycle, voice.cycle);
    // The share of full volume gained per frame: 0.30 seconds gives 0.01, and an attack of zero
    // gives the whole at once.
    bytes.PutAt<u16>(record + kAttack,
                     fraction(voice.attack > 0 ? kFrameSeconds / voice.attack : 1));
    bytes.PutAt<u16>(record + kDecay, kept(voice.decay));
    bytes.PutAt<u16>(record + kSustain, fraction(voice.sustain));
    bytes.PutAt<u16>(record + kRelease, kept(voice.release));
    // The feedback of a one-pole low-pass filter: 700 Hz gives about 0.87, and a higher limit
    // gives less smoothing.
    bytes.PutAt<u16>(record + kLowPass, fraction(std::exp(-kTurn * voice.brightness / kRate)));
    bytes.PutAt<u16>(record + kLeft, fraction(voice.loudness * std::cos(angle)));
    bytes.PutAt<u16>(record + kRight, fraction(voice.loudness * std::sin(angle)));
    bytes.PutAt<u16>(record + kReverb, fraction(voice.reverb));
    bytes.PutAt<u16>(record + kEcho, fraction(voice.echo));
    bytes.PutAt<u16>(record + kVibrato, static_cast<u16>(voice.vibrato * 65536));
  }
  return bytes.Bytes();
}

}  // namespace

void AddInstruments(AssetPack& pack) {
  std::vector<u8> cycles;
  for (const auto& wave :
       {Cycle({1}), Cycle({1, 0, -0.11, 0, 0.04, 0, -0.02}),
        Cycle({1, 0.45, 0.28, 0.18, 0.1, 0.06}), Cycle({1, 0, 0.3, 0, 0.15, 0, 0.07}),
        Cycle({1, 0.6, 0, 0.35, 0, 0, 0, 0.12}), Cycle({1, 0.1, 0.5, 0.05, 0.2})}) {
    const std::vector<u8> bytes = Samples(wave);
    cycles.insert(cycles.end(), bytes.begin(), bytes.end());
  }
  pack.Add("Cycles", cycles);

  Hiss hiss;
  f64 before = 0;
  // Halving the difference keeps it within -1..1. Both sounds that use this share the previous
  // value and the generator.
  const auto bright = [&] {  // noise without its low part
    const f64 now = hiss.Next(), difference = (now - before) / 2;
    before = now;
    return difference;
  };
  std::vector<u8> drums;
  // The list is evaluated from first to last and the noisy drums draw on the same generator, so
  // changing their order or number changes the noise of those that follow.
  for (const auto& wave :
       {Drum([](f64 t) {
          // The pitch falls: the derivative of the phase is 48 + 165 * exp(-30t), from 213 Hz at
          // the start towards 48 Hz.
          return std::sin(kTurn * (48 * t + 5.5 * (1 - std::exp(-30 * t)))) * std::exp(-22 * t);
        }),
        Drum([&](f64 t) {
          return 0.6 * hiss.Next() * std::exp(-38 * t) +
                 0.5 * std::sin(kTurn * 185 * t) * std::exp(-30 * t);
        }),
        Drum([&](f64 t) { return bright() * std::exp(-95 * t); }),
        Drum([&](f64 t) { return 0.6 * bright() * std::exp(-28 * t) * std::min(1.0, t * 60); })}) {
    const std::vector<u8> bytes = Samples(wave);
    drums.insert(drums.end(), bytes.begin(), bytes.end());
  }
  pack.Add("Drums", drums);

  pack.Add("Voices", VoiceRecords());
  pack.Add("Bell", CompressedBell());
  BigEndianBytes coefficients;
  // The pair number in a frame's first byte refers to this order, so the table has to be packed
  // from the same array that the encoder used.
  for (const auto& pair : kCoefficients) {
    coefficients.Put(static_cast<s16>(pair[0]));
    coefficients.Put(static_cast<s16>(pair[1]));
  }
  pack.Add("BellCoefficients", coefficients.Bytes());
}
