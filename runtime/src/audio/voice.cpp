/*
 * Carries one voice through a frame: fetches and resamples its input, shapes it with envelope and
 * filters, then adds it to the main buses and perhaps to the remote ones. The stages change one
 * local buffer in place, so their order matters. Positions, histories and volumes are updated in
 * the block, from where the next frame continues. AXMixControl turns a mixer word into the two
 * bits per bus that MixMain expects.
 */
#include "audio/voice.h"

#include <algorithm>

#include "audio/sample_accelerator.h"

namespace AxDspHle {

namespace {

constexpr s16 Clamp16(s64 value) { return static_cast<s16>(std::clamp<s64>(value, -32768, 32767)); }

// ---- Volumes

s32 Scale(s16 sample, u16 volume) { return std::clamp(sample * volume >> 15, -32768, 32767); }

// The volume wraps at 16 bits, also in the middle of a frame.
u16 VolumeAt(RampedVolume volume, u32 sample) {
  return static_cast<u16>(volume.volume + volume.step * static_cast<s32>(sample));
}

void ApplyEnvelope(s16* samples, u32 count, RampedVolume& envelope) {
  const RampedVolume before = envelope;
  for (u32 i = 0; i < count; ++i) {
    samples[i] = static_cast<s16>(Scale(samples[i], VolumeAt(before, i)));
  }
  envelope.volume = VolumeAt(before, count);
}

// Returns what the last sample added.
s16 MixInto(s32* bus, const s16* samples, u32 count, RampedVolume& volume, bool moves) {
  // A zero step holds the volume for the frame, while the block keeps its own step.
  const RampedVolume before{volume.volume, moves ? volume.step : s16{0}};
  for (u32 i = 0; i < count; ++i) {
    // Adds unsigned, so a sum beyond 32 bits wraps; signed overflow would be undefined.
    bus[i] = static_cast<s32>(static_cast<u32>(bus[i]) +
                              static_cast<u32>(Scale(samples[i], VolumeAt(before, i))));
  }
  volume.volume = VolumeAt(before, count);
  // Needs at least one sample.
  return static_cast<s16>(Scale(samples[count - 1], VolumeAt(before, count - 1)));
}

// ---- Filters

void Filter(s16* samples, u32 count, OnePoleFilter& filter) {
  for (u32 i = 0; i < count; ++i) {
    // The two products can exceed 32 bits together, hence s64. The clamped result is both output
    // and feedback.
    filter.yn1 = Clamp16((s64{samples[i]} * filter.a0 + s64{filter.yn1} * filter.b0) >> 15);
    samples[i] = filter.yn1;
  }
}

// Halves go to the even neighbour.
s64 DivideBy2To14(s64 value) {
  // The shift rounds down and the rest is never negative, so negative values need no case of their
  // own. 0x6000 is 1.5 and gives 2, 0xA000 is 2.5 and gives 2 as well, -0x2000 gives 0.
  const s64 whole = value >> 14;
  const s64 rest = value & 0x3FFF;
  return whole + (rest > 0x2000 || (rest == 0x2000 && (whole & 1) != 0));
}

void Filter(s16* samples, u32 count, BiquadFilter& filter) {
  for (u32 i = 0; i < count; ++i) {
    const s16 x = samples[i];
    const s64 sum = s64{x} * filter.b0 + s64{filter.xn1} * filter.b1 + s64{filter.xn2} * filter.b2 +
                    s64{filter.yn1} * filter.a1 + s64{filter.yn2} * filter.a2;
    // The older value moves first, or both would end up the same.
    filter.xn2 = filter.xn1;
    filter.xn1 = x;
    filter.yn2 = filter.yn1;
    filter.yn1 = Clamp16(DivideBy2To14(sum));
    samples[i] = filter.yn1;
  }
}

// ---- Resampling

void Push(s16 (&history)[4], s16 sample) {
  history[0] = history[1];
  history[1] = history[2];
  history[2] = history[3];
  history[3] = sample;
}

s16 InterpolateLinear(const ResamplerState& state) {
  const s32 fraction = state.fraction;
  if (fraction == 0) return state.history[0];
  // Blends the two oldest samples: 100 and 200 at fraction 0x8000 give 150.
  return static_cast<s16>((state.history[0] * (0x10000 - fraction) + state.history[1] * fraction) >>
                          16);
}

s16 InterpolateFourTaps(const ResamplerState& state, const s16* table) {
  // The upper 7 bits pick one of 128 rows of four taps: 0x8000 picks row 64.
  const s16* const taps = table + (state.fraction >> 9) * 4;
  s64 sum = 0;
  for (u32 i = 0; i < 4; ++i) sum += taps[i] * state.history[i];
  return Clamp16(sum >> 15);
}

// `next` supplies the input. Without a table the interpolation is linear.
template <typename Next>
void Resample(ResamplerState& state, u32 ratio, const s16* table, s16* out, u32 count, Next next) {
  for (u32 i = 0; i < count; ++i) {
    const u64 position = u64{state.fraction} + ratio;  // the ratio alone may fill 32 bits
    // Whole steps consume input and the remainder is kept: fraction 0xC000 and ratio 0x18000 make
    // 0x24000, so two samples are taken and 0x4000 stays for the next output.
    for (u64 taken = 0; taken < position >> 16; ++taken) Push(state.history, next());
    state.fraction = static_cast<u16>(position);
    out[i] = table ? InterpolateFourTaps(state, table) : InterpolateLinear(state);
  }
}

void ReadSamples(AXPBWii& voice, const s16* coefficients, s16* out, u32 count) {
  Accelerator accelerator(voice);
  const auto next = [&] { return static_cast<s16>(accelerator.ReadSample()); };
  if (voice.conversion >= 2) {
    for (u32 i = 0; i < count; ++i) out[i] = next();
    // The resampler doesn't run here, but its history is kept up to date for a voice that changes
    // its conversion later. Needs at least four samples.
    std::copy_n(out + count - 4, 4, voice.resampler.history);
    return;
  }
  const bool fourTaps = voice.conversion == 0 && voice.coefficientTable < 4 && coefficients;
  Resample(voice.resampler, Join(voice.ratioHigh, voice.ratioLow),
           fourTaps ? coefficients + voice.coefficientTable * 512 : nullptr, out, count, next);
}

// ---- Buses. The block lists volumes and last values in two orders of its own.

constexpr u8 kVolumeOfBus[kMainBuses] = {0, 1, 8, 2, 3, 9, 4, 5, 10, 6, 7, 11};
constexpr u8 kLastValueOfBus[kMainBuses] = {0, 4, 8, 1, 5, 9, 2, 6, 10, 3, 7, 11};
constexpr u8 kLastValueOfRemoteBus[kRemoteBuses] = {0, 4, 1, 5, 2, 6, 3, 7};

void MixMain(AXPBWii& voice, const s16* samples, const MixTarget& target, u32 mixControl) {
  for (u32 bus = 0; bus < kMainBuses; ++bus) {
    // The lower bit of a bus mixes, the upper moves the volume; bus 3 has bits 6 and 7. A bus that
    // isn't mixed keeps its volume and last value.
    const u32 control = mixControl >> bus * 2;
    if ((control & 1) == 0) continue;
    voice.lastMain[kLastValueOfBus[bus]] =
        MixInto(target.main[bus], samples, target.samples, voice.main[kVolumeOfBus[bus]],
                (control & 2) != 0);
  }
}

void MixRemote(AXPBWii& voice, s16* samples, const MixTarget& target, const VoiceOptions& options) {
  if (options.filters && voice.remoteFilterType == 2) {
    Filter(samples, target.samples, voice.remoteFilter.biquad);
  } else if (options.filters && voice.remoteFilterType != 0) {
    Filter(samples, target.samples, voice.remoteFilter.onePole);
  }

  constexpr u32 kRatio = 0x55555;  // 32 kHz to 6 kHz
  s16 slow[kRemoteFrameSamples];
  // Counts the input; the last sample repeats if the resampler asks for more than the frame holds.
  u32 taken = 0;
  Resample(voice.remoteResampler, kRatio, options.coefficients, slow, target.remoteSamples,
           [&] { return samples[std::min(taken++, target.samples - 1)]; });
  for (u32 bus = 0; bus < kRemoteBuses; ++bus) {
    const u32 control = voice.remoteControl >> bus * 2 & 3;
    // Unlike a main bus, a remote bus mixes with either bit set.
    if (control == 0) continue;
    voice.lastRemote[kLastValueOfRemoteBus[bus]] = MixInto(
        target.remote[bus], slow, target.remoteSamples, voice.remote[bus], (control & 2) != 0);
  }
}

}  // namespace

u32 AXMixControl(u32 mixerControl) {
  struct Rule {
    u8 bit;
    u32 buses;
  };
  constexpr Rule kRules[] = {{0, 0x1},       {1, 0x4},       {2, 0xF},       {3, 0x10},
                             {4, 0x30},      {16, 0x40},     {17, 0x100},    {18, 0x3C0},
                             {19, 0x400},    {20, 0xC00},    {21, 0x1000},   {22, 0x4000},
                             {23, 0xF000},   {24, 0x10000},  {25, 0x30000},  {26, 0x40000},
                             {27, 0x100000}, {28, 0x3C0000}, {29, 0x400000}, {30, 0xC00000}};
  u32 control = 0;
  for (const Rule& rule : kRules) {
    // Rules add up: bits 0 and 2 give 0x1 | 0xF = 0xF, buses 0 and 1 with moving volumes.
    if ((mixerControl >> rule.bit & 1) != 0) control |= rule.buses;
  }
  return control;
}

void ProcessVoice(AXPBWii& voice, const MixTarget& target, u32 mixControl,
                  const VoiceOptions& options) {
  if (voice.state != 1) return;
  s16 samples[kFrameSamples];
  // The voice may stop in here; the rest of its input is then 0, and the stages below still run,
  // so the filters can ring out.
  ReadSamples(voice, options.coefficients, samples, target.samples);
  ApplyEnvelope(samples, target.samples, voice.envelope);
  if (voice.lowPassOn != 0) Filter(samples, target.samples, voice.lowPass);
  if (options.filters && voice.biquadOn != 0) Filter(samples, target.samples, voice.biquad);
  MixMain(voice, samples, target, mixControl);
  // Comes last, since its filter changes the samples that the main buses need.
  if (voice.remoteOn != 0) MixRemote(voice, samples, target, options);
}

}  // namespace AxDspHle
