// The game's orders for one frame of sound: a run of 16-bit words, each command followed by its
// arguments. Versions of the sound program number the commands differently.
#pragma once

#include <array>
#include <optional>

#include "platform/types.h"

namespace AxDspHle {

enum class AXCommandLayout : u32 {
  kOutputHasVolume = 1,  // the game's
  kOutputWithoutVolume = 2,
  kSeparateVoiceAddress = 3,  // a command of its own names the voices to be processed later
};

enum class AXCommand : u32 {
  kSetUpBuses,
  kAddToMain,
  kSubtractFromMain,
  kAddLeftSubtractRight,
  kProcessVoices,
  kAuxA,
  kAuxB,
  kAuxC,
  kFourChannelAuxA,
  kFourChannelAuxB,
  kCompressor,
  kOutput,
  kFourChannelOutput,
  kRemoteOutputs,
  kEnd,
  kSetVoiceAddress,  // only in the third layout
  kUnknown,
};

inline constexpr u32 kMostCommandWords = 512;

struct AXCommandList {
  AXCommandLayout layout = AXCommandLayout::kOutputHasVolume;
  u32 length = 0;  // in words
  std::array<u16, kMostCommandWords> words{};

  u16 Word(u32 index) const { return index < length ? words[index] : u16{0}; }
  u32 Address(u32 index) const { return u32{Word(index)} << 16 | Word(index + 1); }
};

AXCommand DecodeCommand(u16 word, AXCommandLayout layout);
u32 ArgumentWords(AXCommand command, AXCommandLayout layout);

struct CommandListScan {
  u32 outputs = 0;              // output commands: each is answered by a mail
  u32 outputAddresses[4] = {};  // of the first four
};

// Nothing: the list has an unknown command, or ends before its end command.
std::optional<CommandListScan> ScanCommandList(const AXCommandList& list);

}  // namespace AxDspHle
