// What the sample game counts about its own run, in guest memory. The end of a run prints it word
// by word, and a test that holds the process reads it from there.
#pragma once

#include "platform/types.h"

namespace Result {

inline constexpr u32 kBlock = 0x80620000;
inline constexpr u32 kWords = 22;
inline constexpr u32 kMagic = 0x4C474152;  // "LGAR"

enum Word : u32 {
  kMagicWord = kBlock,
  kStage = kBlock + 0x04,
  kChecksRun = kBlock + 0x08,
  kChecksFailed = kBlock + 0x0C,
  kFirstFailed = kBlock + 0x10,
  kFirstFailedValue = kBlock + 0x14,
  kFrames = kBlock + 0x18,
  kRetraces = kBlock + 0x1C,
  kThreadSwitches = kBlock + 0x20,
  kAlarms = kBlock + 0x24,
  kIpcReplies = kBlock + 0x28,
  kSoundMails = kBlock + 0x2C,
  kSoundBuffers = kBlock + 0x30,
  kGraphicsInterrupts = kBlock + 0x34,
  kRemoteSamples = kBlock + 0x38,
  kRemoteCallbacks = kBlock + 0x3C,
  kDiscBytes = kBlock + 0x40,
  kModuleBinds = kBlock + 0x44,
  kLightAverage = kBlock + 0x48,
  kScore = kBlock + 0x4C,
  kBestScore = kBlock + 0x50,
  kSaveState = kBlock + 0x54,  // 0 none, 1 read, 2 written, 3 refused
};

}  // namespace Result
