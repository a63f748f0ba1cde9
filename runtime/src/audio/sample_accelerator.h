// Fetches a voice's samples from memory one by one: decodes them, follows the loop, stops at the
// end.
//
// Addresses count samples of the format's size: half bytes, bytes or pairs of bytes. Compressed
// sounds come in frames of 16 half bytes. The first two name the predictor and the scale of the
// other fourteen, so no sample ever has an address that ends in 0 or 1.
#pragma once

#include "audio/parameter_block.h"

namespace AxDspHle {

class Accelerator {
 public:
  // The block must outlive this, and holds the new position after every sample.
  explicit Accelerator(AXPBWii& block);

  int ReadSample();  // 0 from the end on; only the low 16 bits count
  u16 CurrentRawSample() const;

 private:
  struct Step {
    u32 next;
    u32 length;  // of the step, as the test for the end expects it
  };
  Step DecodeCompressed(u16 raw, int& out);
  Step DecodePcm(u16 raw, int& out);
  u32 PassEnd();

  AXPBWii& pb_;
  u32 loopAddress_, endAddress_, currentAddress_;
  u16 format_;
  s16 gain_;
  s16 yn1_, yn2_;
  u16 predictorScale_;
  bool stopped_ = false;
};

}  // namespace AxDspHle
