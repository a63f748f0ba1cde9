/*
 * Turns memory into samples, one for each call of ReadSample. A call fetches the raw value,
 * decodes it with the two previous outputs, works out the next address, and lets PassEnd replace
 * it when the last sample was just read. Position and history live in members and are written back
 * to the block after each sample, so a later Accelerator continues from there.
 */
#include "audio/sample_accelerator.h"

#include <algorithm>

#include "audio/mix_memory.h"

namespace AxDspHle {

namespace {

// Fields of the format word.
constexpr u32 SampleSize(u16 format) { return format & 3; }
constexpr u32 Decoding(u16 format) { return format >> 2 & 3; }
constexpr u32 kCompressed = 0;
constexpr u32 kPcmInPlace = 1;  // reads the same address again and again
constexpr u32 GainShift(u16 format) {
  constexpr u32 kShifts[] = {11, 0, 16, 11};
  return kShifts[format >> 4 & 3];
}

}  // namespace

Accelerator::Accelerator(AXPBWii& block)
    : pb_(block),
      loopAddress_(Join(block.loopHigh & 0x3FFF, block.loopLow)),
      endAddress_(Join(block.endHigh & 0x3FFF, block.endLow)),
      currentAddress_(Join(block.currentHigh & 0xBFFF, block.currentLow)),
      format_(block.format),
      gain_(block.gain),
      yn1_(block.yn1),
      yn2_(block.yn2),
      predictorScale_(block.predictorScale & 0x7F) {}

u16 Accelerator::CurrentRawSample() const {
  switch (SampleSize(format_)) {
    case 0: {
      // Even addresses take the upper half of the byte, odd ones the lower.
      const u8 pair = ReadSoundByte(currentAddress_ >> 1);
      return (currentAddress_ & 1) != 0 ? pair & 0xF : pair >> 4;
    }
    case 1: return ReadSoundByte(currentAddress_);
    case 2: {
      const u32 address = currentAddress_ * 2;
      return static_cast<u16>(ReadSoundByte(address) << 8 | ReadSoundByte(address + 1));
    }
    default: return 0;
  }
}

Accelerator::Step Accelerator::DecodePcm(u16 raw, int& out) {
  const u32 shift = GainShift(format_);
  const s16* const factors = pb_.coefficients[predictorScale_ >> 4 & 7];
  // Three products can exceed 32 bits together; only the low 16 matter.
  out = static_cast<int>(static_cast<u32>(gain_ * static_cast<s16>(raw) >> shift) +
                         static_cast<u32>(factors[0] * yn1_ >> shift) +
                         static_cast<u32>(factors[1] * yn2_ >> shift));
  yn2_ = yn1_;
  yn1_ = static_cast<s16>(out);
  return {Decoding(format_) == kPcmInPlace ? currentAddress_ : currentAddress_ + 1, 1};
}

Accelerator::Step Accelerator::DecodeCompressed(u16 raw, int& out) {
  // Extends the sign of four bits: 7 stays 7, 8 becomes -8 and 0xF becomes -1.
  const s32 error = static_cast<s32>((raw & 0xF) ^ 8) - 8;
  // With predictorScale_ at 0x23 the factors are pair 2 and the error is multiplied by 8.
  const s16* const factors = pb_.coefficients[predictorScale_ >> 4 & 7];
  const s64 predicted = (s64{factors[0]} * yn1_ + s64{factors[1]} * yn2_ + 0x400) >> 11;
  out = static_cast<int>(
      std::clamp<s64>(error * (1 << (predictorScale_ & 0xF)) + predicted, -32767, 32767));
  yn2_ = yn1_;
  yn1_ = static_cast<s16>(out);

  const u32 next = currentAddress_ + 1;
  // An end at the first two half bytes of a frame is reached before them, since they hold no
  // sample.
  if ((endAddress_ & 0xF) == 0 && next == endAddress_) return {loopAddress_ + 1, 1};
  if ((endAddress_ & 0xF) == 1 && next == endAddress_ - 1) return {loopAddress_, 1};
  if ((next & 0xF) != 0) return {next, 1};
  // The next address starts a frame, so its header is read and stepped over: after 0x10F comes
  // 0x110, byte 0x88 gives predictor and scale, and 0x112 is the next sample. The length 3 keeps
  // the end test true for an end at 0x10F, as 0x112 is 0x10F + 3.
  predictorScale_ = ReadSoundByte(next >> 1) & 0x7F;
  return {next + 2, 3};
}

u32 Accelerator::PassEnd() {
  // Without a loop the last sample is still returned, and later ones are 0. State 0 makes later
  // calls of ProcessVoice skip the voice.
  if (pb_.loopFlag == 0) {
    stopped_ = true;
    pb_.state = 0;
    return loopAddress_;
  }
  predictorScale_ = pb_.loopPredictorScale & 0x7F;
  if (pb_.type != 1) {
    yn1_ = pb_.loopYn1;
    yn2_ = pb_.loopYn2;
  }
  return loopAddress_;
}

int Accelerator::ReadSample() {
  if (stopped_) return 0;
  int out = 0;
  const u16 raw = CurrentRawSample();
  const Step step =
      Decoding(format_) == kCompressed ? DecodeCompressed(raw, out) : DecodePcm(raw, out);
  const u32 next = step.next == endAddress_ + step.length ? PassEnd() : step.next;

  currentAddress_ = next & 0xBFFFFFFF;
  pb_.currentHigh = static_cast<u16>(currentAddress_ >> 16);
  pb_.currentLow = static_cast<u16>(currentAddress_);
  pb_.yn1 = yn1_;
  pb_.yn2 = yn2_;
  pb_.predictorScale = predictorScale_;
  return out;
}

}  // namespace AxDspHle
