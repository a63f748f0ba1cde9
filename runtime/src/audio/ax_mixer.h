// The host mixer: carries out command lists in place of the console's sound processor.
//
// It works on guest memory and on mix buses of its own, which keep their contents from list to
// list. No locks: whoever runs a list sees to it that nobody else touches the mixer meanwhile.
#pragma once

#include "audio/command_list.h"
#include "audio/voice.h"

namespace AxDspHle {

class AXWii {
 public:
  // A new start of the sound program. Buses and volumes stay as they are.
  void Restart(u32 fingerprint);
  // 4 tables of 128 x 4 taps, which must outlive the mixer's use.
  void SetCoefficients(const s16* coefficients) { coefficients_ = coefficients; }

  void ExecuteCommandList(const AXCommandList& list);

 private:
  // What a main bus holds.
  enum MainBus { kLeft, kRight, kSurround, kAux, kFourth = 9 };  // each aux has three of its own

  void Execute(AXCommand command, const AXCommandList& list, u32 arguments);
  void SetUpBuses(u32 address);
  void AddBuffer(u32 bus, u32 address, bool subtract);
  void ProcessPBList(u32 address, AXCommandLayout commands);
  void RenderInThirds(AXPBWii& voice, u32 mixControl, const VoiceOptions& options);
  void AuxSendAndReturn(u32 aux, const AXCommandList& list, u32 arguments);
  void FourChannelAux(u32 aux, const AXCommandList& list, u32 arguments);
  void Compress(u32 threshold, u32 frames, u32 table);
  void Output(u32 volume, u32 surround, u32 frame, bool fourth);
  void OutputRemotes(const AXCommandList& list, u32 arguments);

  MixTarget TargetOf(u32 firstSample, u32 samples);

  s32 main_[kMainBuses][kFrameSamples] = {};
  s32 remote_[kRemoteBuses][kRemoteFrameSamples] = {};
  u16 mainVolume_ = 0x8000;
  u16 auxReturnVolume_[3] = {0x8000, 0x8000, 0x8000};
  u32 compressorFrames_ = 0;  // until the compressor lets go
  u32 voiceAddress_ = 0;      // third layout, within a list
  u32 fingerprint_ = 0;
  std::optional<PBLayout> voiceLayout_;  // nothing: no voice has shown it yet
  const s16* coefficients_ = nullptr;
};

}  // namespace AxDspHle
