// Stands in for the mixer behind the sound processor's mailboxes.
#pragma once

#include <deque>
#include <vector>

#include "platform/types.h"

struct MixerDouble {
  u32 program = 0;  // fingerprint that it was started with
  std::vector<u32> taken;
  std::deque<u32> replies;
  int stops = 0;
};
extern MixerDouble g_mixer;
// What the mixer would call after a command list; installed when memory is laid out.
extern void (*g_mixCompletionHook)();
