// Motors, lights, sensors and facts of the controllers on the ports, and the names of their parts.
#include <algorithm>
#include <bit>

#include "ochre/input/game_controller.h"

using namespace ochre::input;

namespace {

// A negative port becomes a huge u32 in the cast (-1 turns into 4294967295), so it reaches the
// lookup as a number that is no port. The result is null when nobody sits there, and each caller
// has to check for that.
GameController* OnPort(s32 port) { return get_controller_for_player(static_cast<u32>(port)); }

// The adapter only knows on and off.
GameController* WithRumbleIntensity(s32 port) {
  // Null stands for two cases here: an empty port, and a controller whose strength cannot be
  // chosen. The functions that set, get and query the intensity share this test, so they agree on
  // which controllers qualify.
  GameController* controller = OnPort(port);
  const bool fits =
      controller != nullptr && !controller->isGameCubeAdapter && controller->hasRumble;
  return fits ? controller : nullptr;
}

}  // namespace

// ---- Motors

void PADControlMotor(s32 port, u32 command) {
  const GameController* controller = OnPort(port);
  if (controller == nullptr) return;
  const u32 id = controller->instanceId;
  const bool isAdapter = controller->isGameCubeAdapter;
  switch (command) {
    // For an ordinary controller the two stops differ in the last argument, 1 here and 0 for
    // PAD_MOTOR_STOP_HARD. For an adapter both come down to the same call.
    case PAD_MOTOR_STOP: controller_rumble(id, 0, 0, isAdapter ? 0 : 1); break;
    // An adapter gets 1 and 1, meaning on. Other controllers get the pair kept in rumbleLow and
    // rumbleHigh, which PADSetRumbleIntensity changes.
    case PAD_MOTOR_RUMBLE:
      controller_rumble(id, isAdapter ? 1 : controller->rumbleLow,
                        isAdapter ? 1 : controller->rumbleHigh, 0);
      break;
    case PAD_MOTOR_STOP_HARD: controller_rumble(id, 0, 0, 0); break;
    default: break;
  }
}

// The array must hold kPadPorts commands, one for each port in order. The entry of an empty port
// is read too, but has no effect.
void PADControlAllMotors(const u32* commands) {
  for (u32 port = 0; port < kPadPorts; ++port) {
    PADControlMotor(static_cast<s32>(port), commands[port]);
  }
}

bool PADSupportsRumbleIntensity(s32 port) { return WithRumbleIntensity(port) != nullptr; }

bool PADSetRumbleIntensity(s32 port, u16 low, u16 high) {
  GameController* controller = WithRumbleIntensity(port);
  if (controller == nullptr) return false;
  // The strength is only stored. A motor that is already running is not touched; the next
  // PAD_MOTOR_RUMBLE picks up the new pair.
  controller->rumbleLow = low;
  controller->rumbleHigh = high;
  return true;
}

// Both targets are written even on failure, with 0, so neither pointer may be null.
bool PADGetRumbleIntensity(s32 port, u16* low, u16* high) {
  const GameController* controller = WithRumbleIntensity(port);
  *low = controller != nullptr ? controller->rumbleLow : 0;
  *high = controller != nullptr ? controller->rumbleHigh : 0;
  return controller != nullptr;
}

// ---- Lights and sensors

bool PADSetColor(s32 port, u8 red, u8 green, u8 blue) {
  GameController* controller = OnPort(port);
  if (controller == nullptr) return false;
  controller->ledColor[0] = red;
  controller->ledColor[1] = green;
  controller->ledColor[2] = blue;
  // Nothing is sent to the light here. ReadFromController sends the colour during a later PADRead
  // and takes the mark back, so several changes between two reads cost one SDL call.
  controller->ledColorPending = true;
  return true;
}

bool PADGetColor(s32 port, u8* red, u8* green, u8* blue) {
  const GameController* controller = OnPort(port);
  // Unlike the getter for the intensity, this one leaves the targets as they were when the port is
  // empty. Otherwise it gives the colour last stored, which may still be waiting to be sent.
  if (controller == nullptr) return false;
  *red = controller->ledColor[0];
  *green = controller->ledColor[1];
  *blue = controller->ledColor[2];
  return true;
}

bool PADSetSensorEnabled(s32 port, s32 sensor, bool enabled) {
  const GameController* controller = OnPort(port);
  return controller != nullptr &&
         SDL_SetGamepadSensorEnabled(controller->gamepad, static_cast<SDL_SensorType>(sensor),
                                     enabled);
}

bool PADHasSensor(s32 port, s32 sensor) {
  const GameController* controller = OnPort(port);
  return controller != nullptr &&
         SDL_GamepadHasSensor(controller->gamepad, static_cast<SDL_SensorType>(sensor));
}

// The caller's array must have room for count floats. False means an empty port or a refusal by
// SDL.
bool PADGetSensorData(s32 port, s32 sensor, f32* data, s32 count) {
  const GameController* controller = OnPort(port);
  return controller != nullptr &&
         SDL_GetGamepadSensorData(controller->gamepad, static_cast<SDL_SensorType>(sensor), data,
                                  count);
}

// ---- Facts

s32 PADGetBatteryState(s32 port, f32* fraction) {
  const GameController* controller = OnPort(port);
  // The fraction is not written in this case, so callers must look at the result first.
  if (controller == nullptr) return -1;
  // SDL reports an unknown charge as -1. It is passed on as -1.0 and not scaled to -0.01, while 85
  // percent becomes 0.85.
  int percent = -1;
  const SDL_PowerState state = SDL_GetGamepadPowerInfo(controller->gamepad, &percent);
  *fraction = percent == -1 ? -1.0f : static_cast<f32>(percent) * 0.01f;
  return state;
}

u32 PADGetControllerType(s32 port) {
  const GameController* controller = OnPort(port);
  // An empty port gives 0, which is also SDL's value for an unknown type.
  return controller != nullptr ? static_cast<u32>(SDL_GetGamepadType(controller->gamepad)) : 0;
}

u32 PADGetControllerTypeForIndex(u32 index) {
  const GameController* controller = __PADGetControllerForIndex(index);
  if (controller == nullptr) return 0;
  // This test comes before SDL's answer, so such a pad is reported as 12 whatever SDL takes it
  // for.
  return is_later_gamecube_pad(*controller)
             ? 12
             : static_cast<u32>(SDL_GetGamepadType(controller->gamepad));
}

void PADGetVidPid(s32 port, u32* vendor, u32* product) {
  const GameController* controller = OnPort(port);
  *vendor = controller != nullptr ? controller->vendorId : 0;
  *product = controller != nullptr ? controller->productId : 0;
}

bool PADIsGCAdapter(s32 port) {
  const GameController* controller = OnPort(port);
  return controller != nullptr && controller->isGameCubeAdapter;
}

// ---- Names

const char* PADGetButtonName(u16 padButton) {
  // By bit.
  constexpr const char* kNames[16] = {"Left",  "Right", "Down", "Up", "Z", "R",    "L",
                                      nullptr, "A",     "B",    "X",  "Y", "Start"};
  // The name is looked up by the position of the one set bit: 0x0100 has eight zeros below it and
  // gives "A". Zero and combinations of buttons have no name, nor do bit 7 and bits 13 to 15.
  return std::has_single_bit(padButton) ? kNames[std::countr_zero(padButton)] : nullptr;
}

namespace {
struct AxisTexts {
  const char* name;
  const char* direction;
};
// Indexed directly by the axis number, so the rows must stay in the order of the PadAxis values.
constexpr AxisTexts kAxisTexts[kPadAxisSlots] = {
    {"Left X+", "Right"},  {"Left X-", "Left"},  {"Left Y+", "Up"},  {"Left Y-", "Down"},
    {"Right X+", "Right"}, {"Right X-", "Left"}, {"Right Y+", "Up"}, {"Right Y-", "Down"},
    {"Trigger L", "N/A"},  {"Trigger R", "N/A"}};
}  // namespace

const char* PADGetAxisName(u16 padAxis) {
  return padAxis < kPadAxisSlots ? kAxisTexts[padAxis].name : nullptr;
}
const char* PADGetAxisDirectionLabel(u16 padAxis) {
  return padAxis < kPadAxisSlots ? kAxisTexts[padAxis].direction : nullptr;
}
const char* PADGetNativeButtonName(s32 button) {
  return SDL_GetGamepadStringForButton(static_cast<SDL_GamepadButton>(button));
}
const char* PADGetNativeAxisName(s32 axis) {
  return SDL_GetGamepadStringForAxis(static_cast<SDL_GamepadAxis>(axis));
}

// ---- What is being pressed

s32 PADGetNativeButtonPressed(s32 port) {
  const GameController* controller = OnPort(port);
  if (controller == nullptr) return -1;
  // When several buttons are down, the one with the lowest SDL number wins.
  for (s32 button = 0; button < SDL_GAMEPAD_BUTTON_COUNT; ++button) {
    if (SDL_GetGamepadButton(controller->gamepad, static_cast<SDL_GamepadButton>(button))) {
      return button;
    }
  }
  return -1;
}

PADNativeAxis PADGetNativeAxisPulled(s32 port) {
  // Half of the full deflection of 32767, so that a stick slightly off its centre does not count
  // as pulled.
  constexpr s32 kPulled = 16384;
  const GameController* controller = OnPort(port);
  for (s32 axis = 0; controller != nullptr && axis < SDL_GAMEPAD_AXIS_COUNT; ++axis) {
    const s32 value = SDL_GetGamepadAxis(controller->gamepad, static_cast<SDL_GamepadAxis>(axis));
    if (value >= kPulled) return {axis, 1};
    if (value <= -kPulled) return {axis, -1};  // only sticks go there
  }
  // The axis -1 tells that nothing is pulled or nobody is there; the sign means nothing then.
  return {-1, 1};
}
