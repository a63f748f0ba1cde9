// Converts the game's stereo sound to the playback device's rate.
//
// Raising the rate by `up`, a sharp low-pass and keeping every `down`-th sample are one step here:
// a bank of `up` filters of 128 taps, of which each output sample needs one. Blocks of any size
// follow each other without a seam. The output lags by about 64 input frames.
#pragma once

#include <vector>

#include "platform/types.h"

class AudioResampler {
 public:
  // Starts anew, after silence. False: the rates have no ratio that is small enough.
  bool SetUp(u32 inputRate, u32 outputRate);

  // Appends to `output`. Frames are left, right, left, right.
  void Process(const f32* input, u64 frames, std::vector<f32>& output);

 private:
  void BuildFilter(u32 inputRate, u32 outputRate);

  u32 up_ = 1, down_ = 1;
  u32 phase_ = 0;                  // the filter for the next output frame
  u64 position_ = 0;               // of the newest input frame that it uses, in `work_`
  std::vector<f32> coefficients_;  // the oldest input frame first
  std::vector<f32> work_[2];       // a channel each: the last 128 frames, then the new ones
};
