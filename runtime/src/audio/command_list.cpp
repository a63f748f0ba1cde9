/*
 * Splits a command list into commands and checks it before it is mixed. DecodeCommand turns a
 * layout's numbering into the common one, and ArgumentWords gives the distance to the next
 * command; the scan and the mixer must both step by these two, or they would disagree about where
 * commands begin.
 */
#include "audio/command_list.h"

namespace AxDspHle {

AXCommand DecodeCommand(u16 word, AXCommandLayout layout) {
  u32 command = word;
  // The third layout inserts its own command at 4 and moves the later ones up by one: word 5 is
  // kProcessVoices, word 15 is kEnd.
  if (layout == AXCommandLayout::kSeparateVoiceAddress && word >= 4) {
    if (word == 4) return AXCommand::kSetVoiceAddress;
    --command;
  }
  return command <= static_cast<u32>(AXCommand::kEnd) ? static_cast<AXCommand>(command)
                                                      : AXCommand::kUnknown;
}

u32 ArgumentWords(AXCommand command, AXCommandLayout layout) {
  switch (command) {
    case AXCommand::kSetUpBuses:
    case AXCommand::kAddToMain:
    case AXCommand::kSubtractFromMain:
    case AXCommand::kAddLeftSubtractRight:
    case AXCommand::kSetVoiceAddress: return 2;
    case AXCommand::kProcessVoices: return layout == AXCommandLayout::kSeparateVoiceAddress ? 0 : 2;
    case AXCommand::kAuxA:
    case AXCommand::kAuxB:
    case AXCommand::kAuxC: return 5;
    case AXCommand::kFourChannelAuxA:
    case AXCommand::kFourChannelAuxB: return 13;
    case AXCommand::kCompressor: return 4;
    case AXCommand::kOutput:
    case AXCommand::kFourChannelOutput: return layout == AXCommandLayout::kOutputHasVolume ? 5 : 4;
    case AXCommand::kRemoteOutputs: return 8;
    case AXCommand::kEnd:
    case AXCommand::kUnknown: break;
  }
  return 0;
}

std::optional<CommandListScan> ScanCommandList(const AXCommandList& list) {
  CommandListScan scan;
  for (u32 at = 0; at < list.length;) {
    const AXCommand command = DecodeCommand(list.words[at], list.layout);
    const u32 arguments = ArgumentWords(command, list.layout);
    // `at` is below the length here, so the subtraction can't wrap.
    if (command == AXCommand::kUnknown || list.length - at - 1 < arguments) return std::nullopt;
    if (command == AXCommand::kEnd) return scan;
    // With a volume word there are 5 arguments: for a command at word 10, the frame's address lies
    // in words 14 and 15.
    if (command == AXCommand::kOutput || command == AXCommand::kFourChannelOutput) {
      // The frame's address comes last.
      if (scan.outputs < 4) scan.outputAddresses[scan.outputs] = list.Address(at + arguments - 1);
      ++scan.outputs;
    }
    at += 1 + arguments;
  }
  return std::nullopt;
}

}  // namespace AxDspHle
