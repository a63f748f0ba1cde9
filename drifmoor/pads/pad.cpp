// Pads with a cable, played by gamepads and keys.
#include "pad.h"

#include <SDL3/SDL_gamepad.h>

#include <array>

#include "config/game_services.h"
#include "drifmoor/pads/functions.h"
#include "guest_memory.h"
#include "input/input_blocked.h"
#include "input/pad_bindings.h"
#include "input/pad_rumble.h"
#include "input/wii_remote_input.h"

namespace {

// Initialised at program start for the sake of the call; nothing reads the value.
[[maybe_unused]] const bool kUsed = GameServices::Use(GameService::Controllers);

// Two bytes of buttons, four of sticks, two triggers, two analog buttons, the error and a zero.
constexpr u32 kRecordBytes = 12;

void PullTriggers(PADStatus& status, SDL_Gamepad* gamepad, const PADButtonMapping* mappings,
                  u32 count) {
  // Goes through all mappings, since several buttons may pull the same trigger. The range of the
  // native button is tested before SDL is asked for it.
  for (u32 i = 0; i < count; ++i) {
    const auto [native, button] = mappings[i];
    if ((button != PAD_TRIGGER_L && button != PAD_TRIGGER_R) ||
        native >= SDL_GAMEPAD_BUTTON_COUNT ||
        !SDL_GetGamepadButton(gamepad, static_cast<SDL_GamepadButton>(native))) {
      continue;
    }
    (button == PAD_TRIGGER_L ? status.leftTrigger : status.rightTrigger) = 255;
  }
}

// A trigger that clicks is pulled all the way, whatever its axis says. Other pads read so anyway.
void PullTriggersOfButtons(PADStatus* statuses) {
  for (s32 port = 0; port < static_cast<s32>(kPadPorts); ++port) {
    const s32 index = PADGetIndexForPort(port);
    // Ports with an error or without a gamepad keep what PADRead gave them.
    if (statuses[port].err != 0 || index < 0) continue;
    SDL_Gamepad* const gamepad = PADGetSDLGamepadForIndex(static_cast<u32>(index));
    if (!gamepad) continue;
    for (const auto mappingsOf : {PADGetButtonMappings, PADGetAltButtonMappings}) {
      u32 count = 0;
      const PADButtonMapping* const mappings = mappingsOf(port, &count);
      if (mappings) PullTriggers(statuses[port], gamepad, mappings, count);
    }
  }
}

// The address moves on with each byte, so the order of both lists is the guest's layout. Port 2
// starts 24 bytes after the first record.
void WriteRecord(u32 address, const PADStatus& status) {
  Memory::Write16(address, status.buttonBits);
  address += 2;
  for (const s8 stick : {status.mainStickX, status.mainStickY, status.cStickX, status.cStickY}) {
    Memory::Write8(address++, static_cast<u8>(stick));
  }
  for (const u8 value : {status.leftTrigger, status.rightTrigger, status.analogA, status.analogB,
                         static_cast<u8>(status.err), u8{0}}) {
    Memory::Write8(address++, value);
  }
}

}  // namespace

u32 PAD__Init_HLE() { return PADInit() != 0; }
u32 PAD__Reset_HLE(u32 channels) { return PADReset(channels) != 0; }
u32 PAD__Recalibrate_HLE(u32 channels) { return PADRecalibrate(channels) != 0; }

u32 PAD__Read_HLE(u32 records) {
  if (records == 0) return 0;
  std::array<PADStatus, kPadPorts> statuses{};
  // The steps edit one array, so their order counts: polling precedes hiding, triggers are pulled
  // in what hiding left, and the bindings come last before the records are written.
  WiiRemoteInput::Poll();
  const u32 result = PADRead(statuses.data());
  WiiRemoteInput::HideRemotesFromPad(statuses.data(), kPadPorts);
  // This reads the gamepad directly, so without the test a held button would reach the game while
  // input is blocked.
  if (!InputBindings::InputBlocked()) PullTriggersOfButtons(statuses.data());
  InputBindings::Apply(statuses.data());
  for (u32 port = 0; port < kPadPorts; ++port) {
    WriteRecord(records + port * kRecordBytes, statuses[port]);
  }
  return result;
}

u32 PAD__ControlMotor_HLE(u32 channel, u32 command) {
  // Turned into a stop instead of being dropped, so that a motor that is already running comes to
  // rest when rumble is switched off.
  if (command == PAD_MOTOR_RUMBLE && !PAD_HLE_RumbleEnabled()) command = PAD_MOTOR_STOP;
  PADControlMotor(static_cast<s32>(channel), command);
  return 0;
}
