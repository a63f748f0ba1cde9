// Guest memory for tests of the mixer.
#pragma once

#include "audio/mix_memory.h"
#include "guest_memory.h"

inline void ClearMixerMemory() {
  Memory::Init(Memory::Config::WiiDefaults());
  AxDspHle::RefreshMixMemoryMap();
}
