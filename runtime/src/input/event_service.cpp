/*
 * Plays the arrival of a virtual remote and its extension to the game through the callbacks in the
 * game's remote record. Each pass compares the installed callbacks with those last told and calls
 * the ones that changed, after the calibration is filled in.
 */
#include "input/event_service.h"

#include <iostream>

#include "config/user_config.h"
#include "input/acceleration_calibration.h"
#include "input/game_memory.h"
#include "input/guest_callback.h"
#include "platform/scoped_flag.h"

namespace {

// One event of the virtual remote, told once to each callback that the game installs for it.
struct DeviceEvent {
  const char* kind;
  u32 callbackOffset;
  u32 value;
  u32 notified = 0;  // the callback that knows
};
DeviceEvent g_events[] = {{"connected", RemoteControlBlock::kConnectCallback, 0},
                          {"nunchuk", RemoteControlBlock::kExtensionCallback, 1}};

// Set while a guest callback runs; if that leads back into the service, the inner call returns at
// once.
bool delivering = false;

void Deliver(DeviceEvent& event, u32 block) {
  const u32 callback = Memory::Read32(block + event.callbackOffset);
  if (callback == event.notified) return;
  // Noted also when it is 0, so a callback that is seen removed and then installed again is told
  // anew.
  event.notified = callback;
  if (callback == 0) return;
  std::cerr << "[runtime] [kelvane-keyboard-device-event] kind=" << event.kind << " callback=0x"
            << std::hex << callback << std::dec << " channel=0 value=" << event.value << std::endl;
  const ScopedFlag calling(delivering);
  RunRemoteCallback(callback, 0, event.value, "Kelvane input callback is not translated");
}

}  // namespace

void KelvaneInputServiceEvents() {
  if (!RuntimeConfigFile::KelvaneKeyboardMouseMode() || delivering) return;
  const u32 block = kGame.remoteControlBlock.Read();
  if (block == 0) return;
  EnsureVirtualAccCalibration();
  Memory::GetPointer(block, RemoteControlBlock::kSize);  // throws unless it is there
  for (DeviceEvent& event : g_events) Deliver(event, block);
}
