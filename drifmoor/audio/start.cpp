// How the game's start-up code switches sound on, and off at the end.
#include "drifmoor/audio/start.h"

#include <cstdio>

#include "audio/audio_backend.h"
#include "drifmoor/audio/audio_interface.h"
#include "drifmoor/audio/functions.h"
#include "drifmoor/audio/task_mails.h"

// Asks for two channels. Failure is only reported, and the start-up functions below carry on in
// silence.
bool OpenSoundOutput(const char* caller, u32 rate) {
  if (AudioBackend::Instance().Init(rate, 2)) return true;
  std::fprintf(stderr, "[audio] %s: audio backend init failed\n", caller);
  std::fflush(stderr);
  return false;
}

void AIClockInit_801A1138() { OpenSoundOutput("__AIClockInit", InterfaceSampleRate()); }

void OSInitAudioSystem_801A1358() {
  // Opens the output at the interface's rate; the call at the end then asks for 32000.
  AIClockInit_801A1138();
  TaskMails::Start();
  OpenSoundOutput("__OSInitAudioSystem", 32000);
}

void OSStopAudioSystem_801A1520() {
  // Once stopped, the interface's ticks return early and no longer call the game.
  StopInterface();
  TaskMails::Stop();
}
