// What the music is played on: single cycles that loop, drums, and one compressed bell.
#include <array>
#include <numbers>

#include "tool/art/art.h"
#include "tool/art/image.h"

namespace {

constexpr f64 kTurn = 2 * std::numbers::pi;
constexpr u32 kCycle = 64;
constexpr u32 kDrum = 4096;
constexpr f64 kRate = 32000;

std::vector<u8> Samples(const std::vector<f64>& wave) {
  BigEndianBytes bytes;
  for (const f64 value : wave) bytes.Put(static_cast<s16>(std::lround(std::clamp(value, -1.0, 1.0) * 32000)));
  return bytes.Bytes();
}

// One cycle as the strengths of its overtones.
std::vector<f64> Cycle(std::initializer_list<f64> overtones) {
  std::vector<f64> wave(kCycle);
  f64 loudest = 0;
  for (u32 i = 0; i < kCycle; ++i) {
    f64 number = 0;
    for (const f64 strength : overtones) wave[i] += strength * std::sin(kTurn * ++number * i / kCycle);
    loudest = std::max(loudest, std::abs(wave[i]));
  }
  for (f64& value : wave) value /= loudest;
  return wave;
}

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
  std::vector<f64> wave(kDrum);
  for (u32 i = 0; i < kDrum; ++i) wave[i] = sound(i / kRate) * std::min(1.0, (kDrum - 1 - i) / 256.0);
  return wave;
}

// ---- The bell, in the console's compressed form: frames of 14 samples, four bits each, as errors
// against a prediction from the two samples before. A frame's first byte names the pair of
// coefficients and the errors' scale.

constexpr std::array<std::array<s32, 2>, 8> kCoefficients = {
    {{0, 0}, {2048, 0}, {3400, -1500}, {3800, -1850}, {3950, -1960}, {4040, -2020}, {3000, -1100}, {2600, -700}}};

struct Frame {
  u8 bytes[8];
  s32 last, beforeLast;
  f64 error;
};

Frame Compress(const s16* samples, u32 pair, u32 scale, s32 last, s32 beforeLast) {
  Frame frame{{static_cast<u8>(pair << 4 | scale)}, last, beforeLast, 0};
  for (u32 i = 0; i < 14; ++i) {
    const s32 predicted = kCoefficients[pair][0] * frame.last + kCoefficients[pair][1] * frame.beforeLast;
    const s32 wanted = samples[i] * 2048 - predicted;
    const s32 step = 2048 << scale;
    const s32 code = std::clamp(static_cast<s32>(std::lround(static_cast<f64>(wanted) / step)), -8, 7);
    const s32 value = std::clamp((code * step + 1024 + predicted) >> 11, -32768, 32767);
    frame.error += static_cast<f64>(samples[i] - value) * (samples[i] - value);
    frame.beforeLast = frame.last;
    frame.last = value;
    frame.bytes[1 + i / 2] = static_cast<u8>(frame.bytes[1 + i / 2] | (code & 15) << (i % 2 ? 0 : 4));
  }
  return frame;
}

std::vector<u8> CompressedBell() {
  constexpr u32 kFrames = 512;
  std::vector<s16> bell(kFrames * 14);
  for (u32 i = 0; i < bell.size(); ++i) {
    const f64 time = i / kRate;
    const f64 tone = std::sin(kTurn * 440 * time) * std::exp(-9 * time) + 0.45 * std::sin(kTurn * 1214 * time) * std::exp(-16 * time) +
                     0.25 * std::sin(kTurn * 2376 * time) * std::exp(-26 * time);
    const f64 end = std::min(1.0, static_cast<f64>(bell.size() - i) / 600);
    bell[i] = static_cast<s16>(tone * end * std::min(1.0, i / 40.0) * 18000);
  }
  std::vector<u8> bytes;
  s32 last = 0, beforeLast = 0;
  for (u32 i = 0; i < kFrames; ++i) {
    Frame best{.bytes = {}, .last = 0, .beforeLast = 0, .error = 1e30};
    for (u32 pair = 0; pair < kCoefficients.size(); ++pair) {
      for (u32 scale = 0; scale < 12; ++scale) {
        const Frame frame = Compress(&bell[i * 14], pair, scale, last, beforeLast);
        if (frame.error < best.error) best = frame;
      }
    }
    bytes.insert(bytes.end(), best.bytes, best.bytes + 8);
    last = best.last;
    beforeLast = best.beforeLast;
  }
  return bytes;
}

}  // namespace

void AddInstruments(AssetPack& pack) {
  std::vector<u8> cycles;
  for (const auto& wave : {Cycle({1}), Cycle({1, 0, -0.11, 0, 0.04, 0, -0.02}), Cycle({1, 0.45, 0.28, 0.18, 0.1, 0.06}),
                           Cycle({1, 0, 0.3, 0, 0.15, 0, 0.07}), Cycle({1, 0.6, 0, 0.35, 0, 0, 0, 0.12}), Cycle({1, 0.1, 0.5, 0.05, 0.2})}) {
    const std::vector<u8> bytes = Samples(wave);
    cycles.insert(cycles.end(), bytes.begin(), bytes.end());
  }
  pack.Add("Cycles", cycles);

  Hiss hiss;
  f64 before = 0;
  const auto bright = [&] {  // noise without its low part
    const f64 now = hiss.Next(), difference = (now - before) / 2;
    before = now;
    return difference;
  };
  std::vector<u8> drums;
  for (const auto& wave :
       {Drum([](f64 t) { return std::sin(kTurn * (48 * t + 5.5 * (1 - std::exp(-30 * t)))) * std::exp(-22 * t); }),
        Drum([&](f64 t) { return 0.6 * hiss.Next() * std::exp(-38 * t) + 0.5 * std::sin(kTurn * 185 * t) * std::exp(-30 * t); }),
        Drum([&](f64 t) { return bright() * std::exp(-95 * t); }),
        Drum([&](f64 t) { return 0.6 * bright() * std::exp(-28 * t) * std::min(1.0, t * 60); })}) {
    const std::vector<u8> bytes = Samples(wave);
    drums.insert(drums.end(), bytes.begin(), bytes.end());
  }
  pack.Add("Drums", drums);

  pack.Add("Bell", CompressedBell());
  BigEndianBytes coefficients;
  for (const auto& pair : kCoefficients) {
    coefficients.Put(static_cast<s16>(pair[0]));
    coefficients.Put(static_cast<s16>(pair[1]));
  }
  pack.Add("BellCoefficients", coefficients.Bytes());
}
