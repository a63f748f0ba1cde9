// Listens to what a program played: the recording that record_sound made.
#pragma once

#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "platform/types.h"
#include "tests/support/temporary_folder.h"

inline constexpr u32 kRate = 44100;

// The left side of a recording.
inline std::vector<f32> ReadSound(const std::filesystem::path& file) {
  constexpr size_t kHeader = 44, kFrame = 8;
  const std::string bytes = ReadFile(file);
  std::vector<f32> sound;
  for (size_t at = kHeader; at + kFrame <= bytes.size(); at += kFrame) {
    std::memcpy(&sound.emplace_back(), &bytes[at], sizeof(f32));
  }
  return sound;
}

// Of a part, from 0 to 1.
inline f64 Level(const std::vector<f32>& sound, size_t first, size_t count) {
  f64 energy = 0;
  for (size_t i = first; i < first + count; ++i) energy += f64{sound[i]} * sound[i];
  return std::sqrt(energy / static_cast<f64>(count));
}

// How much of a frequency is in it.
inline f64 Strength(const std::vector<f32>& sound, size_t first, size_t count, f64 frequency) {
  f64 real = 0, imaginary = 0;
  for (size_t i = 0; i < count; ++i) {
    const f64 turn = 2 * std::numbers::pi * static_cast<f64>(i);
    const f64 sample = sound[first + i] * (0.5 - 0.5 * std::cos(turn / static_cast<f64>(count)));
    real += sample * std::cos(turn * frequency / kRate);
    imaginary += sample * std::sin(turn * frequency / kRate);
  }
  return std::hypot(real, imaginary) / static_cast<f64>(count);
}
