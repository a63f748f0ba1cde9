/*
 * Carries out a command list on mix buses that keep their samples between lists.
 * ExecuteCommandList walks the words and gives each command to Execute, which unpacks its
 * arguments for one bus operation: filling the buses, mixing voices, trading sends and returns
 * with the game's effects, or writing results to guest memory. Commands change the buses in place,
 * so their order in the list decides the sound. Ramped volumes, the compressor's count and the
 * voice layout also carry over to later lists.
 */
#include "audio/ax_mixer.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdio>

#include "audio/mix_memory.h"
#include "platform/big_endian.h"

namespace AxDspHle {

namespace {

constexpr u32 kBufferBytes = kFrameSamples * 4;
constexpr u32 kMostVoices = 256;  // a chain that leads back into itself ends here

using Buffer = std::array<s32, kFrameSamples>;
using Gains = std::array<s32, kFrameSamples>;

Buffer ReadBuffer(u32 address) {
  Buffer buffer;
  ReadGuestS32Buffer(address, buffer.data(), kFrameSamples);
  return buffer;
}

// Volumes from the last one to the new one, sample by sample. The sums are grouped as the console's
// program groups them and rounded after each step, or single samples would differ by one.
Gains RampGains(u16& remembered, u16 volume) {
  // The difference is spread over 96 samples: 0.010416667 is 1/96, 0.16666667 is 16/96. The first
  // sample already takes one step and the last one reaches the new volume: from 0 to 9600, the
  // gains run from about 100 to about 9600.
  const f32 difference = static_cast<f32>(volume - remembered);
  const f32 step = difference * 0.010416667f;
  const f32 step16 = difference * 0.16666667f;
  std::array<f32, 80> base;
  for (u32 i = 0; i < 16; ++i) {
    base[i] = std::fma(step, static_cast<f32>(i), static_cast<f32>(remembered));
  }
  for (u32 i = 16; i < 80; ++i) base[i] = base[i - 16] + step16;
  Gains gains;
  for (u32 i = 0; i < kFrameSamples; ++i) {
    // Only 80 values are prepared. The last 16 samples go back one block and add both steps at
    // once: sample 95 is base[79] plus 17/96 of the difference.
    const f32 gain = i < 80 ? base[i] + step : base[i - 16] + (step16 + step);
    gains[i] = std::clamp(static_cast<s32>(gain), 0, 65535);
  }
  remembered = volume;
  return gains;
}

// Gains are fixed point with 0x8000 as one: 1000 at 0x4000 gives 500. The product can need more
// than 32 bits. The shift rounds down, so -1 at 0x4000 stays -1.
s32 ApplyGain(s32 sample, s32 gain) { return static_cast<s32>(s64{sample} * gain >> 15); }

// Sums wrap, as the console's do.
void Add(s32& to, s32 value) {
  to = static_cast<s32>(static_cast<u32>(to) + static_cast<u32>(value));
}
void Subtract(s32& from, s32 value) {
  from = static_cast<s32>(static_cast<u32>(from) - static_cast<u32>(value));
}

s32 Clamp16(s32 value) { return std::clamp(value, -32768, 32767); }

void ReportUnknownCommand(u16 word, u32 index) {
  // One report for the whole run, or a game that sends the same list every frame would flood the
  // log.
  static std::atomic<bool> reported{false};
  if (reported.exchange(true)) return;
  std::fprintf(stderr,
               "[audio] unknown AX command 0x%04X at word %u; abandoning the command list\n", word,
               index);
  std::fflush(stderr);
}

// Only some versions of the program have the biquad and the remotes' filters.
bool HasFilters(u32 fingerprint, AXCommandLayout layout) {
  if (fingerprint == 0) return layout != AXCommandLayout::kSeparateVoiceAddress;
  return fingerprint == 0x347112BA || fingerprint == 0x4CC52064;
}

// Nothing for an unknown version.
std::optional<PBLayout> PBLayoutOf(u32 fingerprint) {
  switch (fingerprint) {
    case 0x347112BA:
    case 0x4CC52064: return PBLayout::kWithoutUpdates;
    case 0xADBC06BD:
    case 0xD9C4BF34: return PBLayout::kWithoutUpdatesAndBiquadEnd;
    case 0xFA450138:
    case 0x7699AF32: return PBLayout::kAll;
    default: return std::nullopt;
  }
}

}  // namespace

void AXWii::Restart(u32 fingerprint) {
  fingerprint_ = fingerprint;
  // An unknown program beside the mixer's own changes nothing about its voices.
  const std::optional<PBLayout> layout = PBLayoutOf(fingerprint);
  // Fingerprint 0 clears the layout, so that ProcessPBList works it out from the voices it meets.
  if (layout || fingerprint == 0) voiceLayout_ = layout;
  compressorFrames_ = 0;
}

void AXWii::ExecuteCommandList(const AXCommandList& list) {
  // Otherwise a third-layout list that names no address would mix the voices of the list before.
  // With 0, ProcessPBList does nothing.
  voiceAddress_ = 0;
  for (u32 at = 0; at < list.length;) {
    const AXCommand command = DecodeCommand(list.words[at], list.layout);
    if (command == AXCommand::kEnd) return;
    // The length of an unknown command isn't known either, so the next one can't be found. What
    // earlier commands did to the buses stays.
    if (command == AXCommand::kUnknown) return ReportUnknownCommand(list.words[at], at);
    Execute(command, list, at + 1);
    at += 1 + ArgumentWords(command, list.layout);
  }
}

void AXWii::Execute(AXCommand command, const AXCommandList& list, u32 arguments) {
  const u32 address = list.Address(arguments);
  switch (command) {
    case AXCommand::kSetUpBuses: SetUpBuses(address); break;
    case AXCommand::kAddToMain:
    case AXCommand::kSubtractFromMain:
      AddBuffer(kLeft, address, command == AXCommand::kSubtractFromMain);
      AddBuffer(kRight, address, command == AXCommand::kSubtractFromMain);
      break;
    case AXCommand::kAddLeftSubtractRight:
      AddBuffer(kLeft, address, false);
      AddBuffer(kRight, address + kBufferBytes, true);
      break;
    case AXCommand::kSetVoiceAddress: voiceAddress_ = address; break;
    case AXCommand::kProcessVoices: {
      // In the third layout this command has no arguments: `address` then holds words of whatever
      // follows it.
      const bool separate = list.layout == AXCommandLayout::kSeparateVoiceAddress;
      ProcessPBList(separate ? voiceAddress_ : address, list.layout);
      break;
    }
    case AXCommand::kAuxA: AuxSendAndReturn(0, list, arguments); break;
    case AXCommand::kAuxB: AuxSendAndReturn(1, list, arguments); break;
    case AXCommand::kAuxC: AuxSendAndReturn(2, list, arguments); break;
    case AXCommand::kFourChannelAuxA: FourChannelAux(0, list, arguments); break;
    case AXCommand::kFourChannelAuxB: FourChannelAux(1, list, arguments); break;
    case AXCommand::kCompressor:
      Compress(list.Word(arguments), list.Word(arguments + 1), list.Address(arguments + 2));
      break;
    case AXCommand::kOutput:
    case AXCommand::kFourChannelOutput: {
      // A volume word moves both addresses along by one. Without it, 0x8000 leaves the loudness
      // unchanged.
      const bool hasVolume = list.layout == AXCommandLayout::kOutputHasVolume;
      const u32 addresses = arguments + (hasVolume ? 1 : 0);
      Output(hasVolume ? list.Word(arguments) : 0x8000, list.Address(addresses),
             list.Address(addresses + 2), command == AXCommand::kFourChannelOutput);
      break;
    }
    case AXCommand::kRemoteOutputs: OutputRemotes(list, arguments); break;
    case AXCommand::kEnd:
    case AXCommand::kUnknown: break;
  }
}

// Each bus has six bytes in guest memory: a 32-bit start and a signed 16-bit step. A start of 1000
// with a step of -2 gives 1000, 998, 996. A start of zero silences the bus whatever its step. The
// lambda moves `address` along, so the order of the buses must match the game's table.
void AXWii::SetUpBuses(u32 address) {
  const auto setUp = [&](s32* bus, u32 samples) {
    const u32 first = u32{MixRead16(address)} << 16 | MixRead16(address + 2);
    const u32 step = static_cast<u32>(static_cast<s16>(MixRead16(address + 4)));
    for (u32 i = 0; i < samples; ++i) bus[i] = first == 0 ? 0 : static_cast<s32>(first + step * i);
    address += 6;
  };
  for (auto& bus : main_) setUp(bus, kFrameSamples);
  for (auto& bus : remote_) setUp(bus, kRemoteFrameSamples);
}

void AXWii::AddBuffer(u32 bus, u32 address, bool subtract) {
  const Buffer buffer = ReadBuffer(address);
  for (u32 i = 0; i < kFrameSamples; ++i) {
    subtract ? Subtract(main_[bus][i], buffer[i]) : Add(main_[bus][i], buffer[i]);
  }
}

// ---- Voices

MixTarget AXWii::TargetOf(u32 firstSample, u32 samples) {
  MixTarget target{.main = {},
                   .remote = {},
                   .samples = samples,
                   .remoteSamples = samples * kRemoteFrameSamples / kFrameSamples};
  for (u32 i = 0; i < kMainBuses; ++i) target.main[i] = main_[i] + firstSample;
  for (u32 i = 0; i < kRemoteBuses; ++i) {
    target.remote[i] = remote_[i] + firstSample * kRemoteFrameSamples / kFrameSamples;
  }
  return target;
}

// Follows the linked voices up to a zero address. Each parameter block is copied, mixed into the
// buses and written back, so that the voice goes on from there in the next frame.
void AXWii::ProcessPBList(u32 address, AXCommandLayout commands) {
  const VoiceOptions options{coefficients_, HasFilters(fingerprint_, commands)};
  for (u32 i = 0; i < kMostVoices && address != 0; ++i) {
    // Tried again for each voice until one shows the layout. Meanwhile blocks are read as
    // kWithoutUpdates but not written back, as a wrong guess would put words in the wrong places
    // of guest memory.
    if (!voiceLayout_) voiceLayout_ = RecognizeLayout(address);
    AXPBWii voice;
    ReadParameterBlock(address, voiceLayout_.value_or(PBLayout::kWithoutUpdates), voice);
    const u32 mixControl = AXMixControl(Join(voice.mixerControlHigh, voice.mixerControlLow));
    const u16* const counts = voice.updateCounts;
    if (commands == AXCommandLayout::kSeparateVoiceAddress &&
        (counts[0] | counts[1] | counts[2]) != 0) {
      RenderInThirds(voice, mixControl, options);
    } else {
      ProcessVoice(voice, TargetOf(0, kFrameSamples), mixControl, options);
    }
    if (voiceLayout_) WriteParameterBlock(address, *voiceLayout_, voice);
    address = Join(voice.nextHigh, voice.nextLow);
  }
}

// The game may change words of a voice before each third of the frame.
void AXWii::RenderInThirds(AXPBWii& voice, u32 mixControl, const VoiceOptions& options) {
  constexpr u32 kMostUpdates = 32;
  constexpr u32 kThird = kFrameSamples / 3;
  struct Update {
    u16 word, value;
  };
  Update updates[kMostUpdates] = {};
  const u32 list = Join(voice.updatesHigh, voice.updatesLow);
  for (u32 i = 0; i < kMostUpdates && list != 0; ++i) {
    updates[i] = {MixRead16(list + i * 4), MixRead16(list + i * 4 + 2)};
  }
  // Updates and counts are both taken before the first third, so that words overwritten on the way
  // can't change which updates apply.
  const u32 counts[3] = {voice.updateCounts[0], voice.updateCounts[1], voice.updateCounts[2]};
  u32 at = 0, end = 0;
  for (u32 third = 0; third < 3; ++third) {
    // A running total: counts of 2, 0 and 3 apply updates 0 and 1 before the first third, none
    // before the second, and 2 to 4 before the last. A changed word stays changed for the later
    // thirds.
    end += counts[third];
    for (; at < std::min(end, kMostUpdates); ++at) {
      // The index comes from guest memory, and a larger one would write outside the voice.
      if (updates[at].word < kParameterWords) voice.Words()[updates[at].word] = updates[at].value;
    }
    ProcessVoice(voice, TargetOf(third * kThird, kThird), mixControl, options);
  }
}

// ---- Effects: the game takes the aux buses, and gives back what it made of them.

void AXWii::AuxSendAndReturn(u32 aux, const AXCommandList& list, u32 arguments) {
  const Gains gains = RampGains(auxReturnVolume_[aux], list.Word(arguments));
  const u32 send = list.Address(arguments + 1);
  const u32 back = list.Address(arguments + 3);
  // The send is written before the return is read, so if both name the same memory, the main mix
  // gets this frame's send. A send address of zero skips only the writing.
  for (u32 i = 0; i < 3 && send != 0; ++i) {
    WriteGuestS32Buffer(send + i * kBufferBytes, main_[kAux + aux * 3 + i], kFrameSamples);
  }
  for (u32 i = 0; i < 3; ++i) {
    const Buffer buffer = ReadBuffer(back + i * kBufferBytes);
    for (u32 k = 0; k < kFrameSamples; ++k) Add(main_[i][k], ApplyGain(buffer[k], gains[k]));
  }
}

void AXWii::FourChannelAux(u32 aux, const AXCommandList& list, u32 arguments) {
  const Gains gains = RampGains(auxReturnVolume_[aux], list.Word(arguments));
  const u32 send = list.Address(arguments + 1);
  for (u32 i = 0; i < 3 && send != 0; ++i) {
    WriteGuestS32Buffer(send + i * kBufferBytes, main_[kAux + aux * 3 + i], kFrameSamples);
  }
  // Aux C's buses carry the fourth channels: of the main mix, of aux A and of aux B.
  WriteGuestS32Buffer(list.Address(arguments + 3), main_[kFourth + 1 + aux], kFrameSamples);
  constexpr u32 kReturnsTo[4] = {kLeft, kRight, kSurround, kFourth};
  for (u32 i = 0; i < 4; ++i) {
    const Buffer buffer = ReadBuffer(list.Address(arguments + 5 + i * 2));
    s32* const bus = main_[kReturnsTo[i]];
    for (u32 k = 0; k < kFrameSamples; ++k) Add(bus[k], ApplyGain(buffer[k], gains[k]));
  }
}

// Turns the whole frame down when it is too loud anywhere, then up again over the next frames. The
// game's table holds a gain for each sample of each such frame.
void AXWii::Compress(u32 threshold, u32 frames, u32 table) {
  constexpr u32 kTableFrameBytes = kFrameSamples * 2;
  constexpr u32 kReleaseBytes = 10 * kTableFrameBytes;
  const auto tooLoud = [&](s32 sample) {
    // Negated as unsigned, because the lowest s32 has no positive counterpart.
    return (sample < 0 ? 0 - static_cast<u32>(sample) : static_cast<u32>(sample)) > threshold;
  };
  // The row of gains follows from the count before this frame changes it. With `frames` at 3, a
  // first loud frame takes row 0 and a loud one right after it row 3; quiet frames then take rows
  // 13, 12 and 11, and later ones pass unchanged.
  u32 gains = table + compressorFrames_ * kTableFrameBytes;
  if (std::any_of(main_[kLeft], main_[kLeft] + kFrameSamples, tooLoud) ||
      std::any_of(main_[kRight], main_[kRight] + kFrameSamples, tooLoud)) {
    compressorFrames_ = frames;
  } else if (compressorFrames_ != 0) {
    gains += kReleaseBytes;
    --compressorFrames_;
  } else {
    return;
  }
  for (u32 i = 0; i < kFrameSamples; ++i) {
    const u16 gain = MixRead16(gains + i * 2);
    main_[kLeft][i] = ApplyGain(main_[kLeft][i], gain);
    main_[kRight][i] = ApplyGain(main_[kRight][i], gain);
  }
}

// ---- Results

void AXWii::Output(u32 volume, u32 surround, u32 frame, bool fourth) {
  // Surround and the fourth channel leave as 32-bit samples, without the main volume or clamping.
  // Left and right are scaled and clamped in the buses themselves, so later commands work on the
  // changed samples.
  WriteGuestS32Buffer(surround, main_[kSurround], kFrameSamples);
  if (fourth && surround != 0) {
    WriteGuestS32Buffer(surround + kBufferBytes, main_[kFourth], kFrameSamples);
  }
  const Gains gains = RampGains(mainVolume_, static_cast<u16>(volume));
  for (u32 i = 0; i < kFrameSamples; ++i) {
    main_[kLeft][i] = Clamp16(ApplyGain(main_[kLeft][i], gains[i]));
    main_[kRight][i] = Clamp16(ApplyGain(main_[kRight][i], gains[i]));
  }
  // The console's sound output takes the right channel first.
  u8* const host = MixHost(frame, kBufferBytes);
  for (u32 i = 0; i < kFrameSamples; ++i) {
    const u16 right = static_cast<u16>(main_[kRight][i]);
    const u16 left = static_cast<u16>(main_[kLeft][i]);
    if (host) {
      // One store gives the same bytes as the two 16-bit writes below, which serve when there is
      // no host pointer for the range.
      StoreBigEndian(host + i * 4, Join(right, left));
    } else {
      MixWrite16(frame + i * 4, right);
      MixWrite16(frame + i * 4 + 2, left);
    }
  }
}

void AXWii::OutputRemotes(const AXCommandList& list, u32 arguments) {
  for (u32 speaker = 0; speaker < 4; ++speaker) {
    const u32 address = list.Address(arguments + speaker * 2);
    const s32* const bus = remote_[speaker * 2];  // between them lie the speakers' aux buses
    for (u32 i = 0; i < kRemoteFrameSamples; ++i) {
      // Clamped only on the way out: unlike the main buses in Output, these keep their samples.
      MixWrite16(address + i * 2, static_cast<u16>(Clamp16(bus[i])));
    }
  }
}

}  // namespace AxDspHle
