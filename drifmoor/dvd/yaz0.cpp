/*
 * Decodes items announced by flag bytes, top bit first: 1 is a plain byte, 0 a copy of earlier
 * output. The size of the output alone says when it is over, and input is checked before each
 * fetch.
 */
#include "drifmoor/dvd/yaz0.h"

Yaz0Result DecodeYaz0(std::span<const u8> input, std::span<u8> output) {
  const u8* in = input.data();
  const u8* const end = in + input.size();
  size_t done = 0;
  u32 flags = 0, flagsLeft = 0;
  while (done < output.size()) {
    if (flagsLeft == 0) {
      if (in == end) return Yaz0Result::kInputEnds;
      flags = *in++;
      flagsLeft = 8;
    }
    --flagsLeft;
    if ((flags >> flagsLeft & 1) != 0) {
      if (in == end) return Yaz0Result::kInputEnds;
      output[done++] = *in++;
      continue;
    }
    if (end - in < 2) return Yaz0Result::kInputEnds;
    const size_t distance = (in[0] & 0x0Fu) << 8 | in[1];  // less one
    size_t length = (in[0] >> 4) + 2u;
    in += 2;
    // 0x12 0x34 copies 3 bytes from 0x235 back. A top digit of 0 takes a third byte, for 18 to
    // 273.
    if (length == 2) {
      if (in == end) return Yaz0Result::kInputEnds;
      length = *in++ + 18u;
    }
    if (distance >= done) return Yaz0Result::kReferenceBeforeOutput;
    for (; length != 0; --length, ++done) {
      if (done == output.size()) return Yaz0Result::kOutputOverrun;
      output[done] = output[done - distance - 1];  // may lie in what this copy makes
    }
  }
  return Yaz0Result::kDone;
}
