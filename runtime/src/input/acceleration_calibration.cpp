/*
 * Writes a neutral calibration into the remote's and the nunchuk's record in guest memory, but
 * only where all six halfwords of a record are zero, so values that are already there stay.
 */
#include "input/acceleration_calibration.h"

#include <algorithm>
#include <iostream>

#include "input/game_memory.h"

namespace {

constexpr u32 kAxes = 3;
constexpr u16 kAtRest = 512;  // what a sensor reads at 0 g
constexpr u16 kAtOne = 612;   // and at 1 g

bool IsEmpty(u32 record) {
  for (u32 i = 0; i < 2 * kAxes; ++i) {
    if (Memory::Read16(record + 2 * i) != 0) return false;
  }
  return true;
}

void Fill(u32 record, const char* name) {
  if (!IsEmpty(record)) return;
  // The 0 g values of the three axes lie at offsets 0, 2 and 4, those for 1 g at 6, 8 and 10.
  for (u32 i = 0; i < kAxes; ++i) {
    Memory::Write16(record + 2 * i, kAtRest);
    Memory::Write16(record + 2 * (kAxes + i), kAtOne);
  }
  std::cerr << "[runtime] [kelvane-wpad-calibration] filled " << name << " 0g=" << kAtRest
            << " 1g=" << kAtOne << std::endl;
}

}  // namespace

void EnsureVirtualAccCalibration() {
  const u32 block = kGame.remoteControlBlock.Read();
  if (block == 0) return;
  Memory::GetPointer(block, RemoteControlBlock::kExtensionCallback);  // throws unless it is there
  Fill(block + RemoteControlBlock::kRemoteCalibration, "remote");
  Fill(block + RemoteControlBlock::kNunchukCalibration, "nunchuk");
}
