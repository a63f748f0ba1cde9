// Turns what SDL knows of a remote and its extension into the console's view of them.
#include <SDL3/SDL_error.h>

#include <algorithm>
#include <cmath>
#include <iostream>

#include "input/wii_remote_device.h"

namespace WiiRemoteInput {
namespace {

// Reads a remote through SDL and fills a KpadSample with its buttons, sticks and accelerations.
// ReadKpadSample leads: it settles the kind, switches the sensors on, takes buttons and calibrated
// acceleration, and then adds the Nunchuk or Classic Controller. Buttons and sticks are read in
// different ways for SDL's driver and the system's. The last acceleration of each port is kept, so
// that a poll without a reading, or a remote that was just lost, repeats it.
constexpr f32 kGravity = 0.10197162f;  // g in one m/s^2
constexpr f32 kAxisUnit = 1.0f / 32767;

// The joystick id whose sensors are on, for each port. A new id on the port makes EnsureSensors
// switch them on again.
u32 g_sensorsEnabledFor[kPorts];
u32 g_sensorFailureLoggedFor[kPorts];  // it is tried again every frame

// What a sensor said last, for moments without a reading.
struct LastReading {
  // A remote lying flat, in the console's axes; used until the first reading.
  f32 acc[3] = {0, -1, 0};
};
LastReading g_lastAcc[kPorts];
LastReading g_lastNunchukAcc[kPorts];

struct ButtonSource {
  u32 bit;
  s32 joystickButton;  // with SDL's driver
  s32 gamepadButton;   // with the system's
};
// The numbers 15 to 25 are asked of the joystick itself, the SDL names of the gamepad.
constexpr ButtonSource kRemoteButtons[] = {
    {kLeft, 24, SDL_GAMEPAD_BUTTON_DPAD_LEFT}, {kRight, 25, SDL_GAMEPAD_BUTTON_DPAD_RIGHT},
    {kDown, 23, SDL_GAMEPAD_BUTTON_DPAD_DOWN}, {kUp, 22, SDL_GAMEPAD_BUTTON_DPAD_UP},
    {kPlus, 19, SDL_GAMEPAD_BUTTON_START},     {kTwo, 18, SDL_GAMEPAD_BUTTON_NORTH},
    {kOne, 17, SDL_GAMEPAD_BUTTON_WEST},       {kB, 16, SDL_GAMEPAD_BUTTON_SOUTH},
    {kA, 15, SDL_GAMEPAD_BUTTON_EAST},         {kMinus, 20, SDL_GAMEPAD_BUTTON_BACK},
    {kHome, 21, SDL_GAMEPAD_BUTTON_GUIDE}};

// Both drivers number these alike.
struct ClassicButton {
  u32 bit;
  s32 button;
};
constexpr ClassicButton kClassicButtons[] = {
    {0x0001, SDL_GAMEPAD_BUTTON_DPAD_UP},        {0x0002, SDL_GAMEPAD_BUTTON_DPAD_LEFT},
    {0x0008, SDL_GAMEPAD_BUTTON_NORTH},          {0x0010, SDL_GAMEPAD_BUTTON_EAST},
    {0x0020, SDL_GAMEPAD_BUTTON_WEST},           {0x0040, SDL_GAMEPAD_BUTTON_SOUTH},
    {0x0200, SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER}, {0x0400, SDL_GAMEPAD_BUTTON_START},
    {0x0800, SDL_GAMEPAD_BUTTON_GUIDE},          {0x1000, SDL_GAMEPAD_BUTTON_BACK},
    {0x2000, SDL_GAMEPAD_BUTTON_LEFT_SHOULDER},  {0x4000, SDL_GAMEPAD_BUTTON_DPAD_DOWN},
    {0x8000, SDL_GAMEPAD_BUTTON_DPAD_RIGHT}};
// ZR and ZL are missing from the table because they arrive as trigger axes, not as buttons.
constexpr u32 kClassicZr = 0x0004;
constexpr u32 kClassicZl = 0x0080;
constexpr u32 kClassicR = 0x0200;
constexpr u32 kClassicL = 0x2000;

s16 Axis(SDL_Gamepad* gamepad, SDL_GamepadAxis axis) { return SDL_GetGamepadAxis(gamepad, axis); }

bool Button(SDL_Gamepad* gamepad, s32 button) {
  return SDL_GetGamepadButton(gamepad, static_cast<SDL_GamepadButton>(button));
}

f32 Unit(s16 value, bool invert) {
  const f32 scaled = static_cast<f32>(value) * (invert ? -kAxisUnit : kAxisUnit);
  // -32768 scales to slightly less than -1, so it has to be clamped.
  return std::clamp(scaled, -1.0f, 1.0f);
}

// Takes a new reading, or falls back to the last one. The console's y axis points the other way.
bool Settle(const std::optional<Acceleration>& reading, LastReading& last, f32 (&acc)[3]) {
  // A flat remote reads y = +1 in SDL and is kept as -1.
  if (reading) last = {{reading->x, -reading->y, reading->z}};
  std::copy(std::begin(last.acc), std::end(last.acc), acc);
  // Tells whether the values are new or repeated.
  return reading.has_value();
}

std::optional<Acceleration> ReadCalibrated(SDL_Gamepad* gamepad, u32 port) {
  std::optional<Acceleration> reading = ReadRemoteAcceleration(gamepad);
  if (!reading) return reading;
  const Acceleration& offset = CalibrationFor(gamepad, port).offset;
  // With an offset of 0.05 on y, a reading of 1.05 becomes 1.
  return Acceleration{reading->x - offset.x, reading->y - offset.y, reading->z - offset.z};
}

// What a Nunchuk says before its first measurement.
std::optional<Acceleration> ReadNunchukAcceleration(SDL_Gamepad* gamepad) {
  constexpr f32 kSaturated = 2.56f, kTolerance = 0.03f;
  const auto reading = ReadRawAcceleration(gamepad, SDL_SENSOR_ACCEL_L);
  // All three axes at exactly 0 count as no measurement, so Settle keeps the last one.
  if (!reading || (reading->x == 0 && reading->y == 0 && reading->z == 0)) return std::nullopt;
  const auto near = [](f32 value, f32 target) { return std::abs(value - target) <= kTolerance; };
  // All three axes must sit within 0.03 of (2.56, -2.56, -2.56); one or two extreme axes still
  // count as a reading.
  const bool isSaturated = near(reading->x, kSaturated) && near(reading->y, -kSaturated) &&
                           near(reading->z, -kSaturated);
  return isSaturated ? std::nullopt : reading;
}

u32 ReadRemoteButtons(SDL_Gamepad* gamepad, bool kernel) {
  // This happens when the Classic Controller half is there without its remote. Its buttons belong
  // in classicHold and must not appear as the remote's.
  if (kernel && IsClassicController(gamepad)) return 0;
  SDL_Joystick* joystick = SDL_GetGamepadJoystick(gamepad);
  u32 hold = 0;
  for (const ButtonSource& source : kRemoteButtons) {
    const bool pressed = kernel ? Button(gamepad, source.gamepadButton)
                                : SDL_GetJoystickButton(joystick, source.joystickButton);
    if (pressed) hold |= source.bit;
  }
  return hold;
}

void ReadNunchuk(SDL_Gamepad* gamepad, u32 port, KpadSample& out) {
  out.nunchukPresent = true;
  // Z arrives as the left trigger's axis, C as a shoulder button.
  if (Axis(gamepad, SDL_GAMEPAD_AXIS_LEFT_TRIGGER) > 0) out.hold |= kZ;
  if (Button(gamepad, SDL_GAMEPAD_BUTTON_LEFT_SHOULDER)) out.hold |= kC;
  out.nunchukStick[0] = Unit(Axis(gamepad, SDL_GAMEPAD_AXIS_LEFTX), false);
  // SDL counts y downwards and the console upwards.
  out.nunchukStick[1] = Unit(Axis(gamepad, SDL_GAMEPAD_AXIS_LEFTY), true);
  Settle(ReadNunchukAcceleration(gamepad), g_lastNunchukAcc[port], out.nunchukAcc);
}

void ReadClassicSticks(SDL_Gamepad* gamepad, bool kernel, KpadSample& out) {
  // SDL numbers the stick axes in a row: left x, left y, right x, right y. The odd ones are y and
  // are turned round.
  for (int i = 0; i < 4; ++i) {
    const s16 value = Axis(gamepad, static_cast<SDL_GamepadAxis>(SDL_GAMEPAD_AXIS_LEFTX + i));
    const bool invert = i % 2 == 1;
    out.classicRaw[i] = static_cast<s16>(kernel ? KernelClassicStickRaw(value, invert)
                                                : ClassicStickRaw(value, invert));
    (i < 2 ? out.classicLeftStick : out.classicRightStick)[i % 2] = Unit(value, invert);
  }
  // With the system's driver the plain scaled values stand. With SDL's they are replaced by values
  // with a dead zone, worked out from the raw pairs, so classicRaw must be filled first.
  if (kernel) return;
  ClassicStickFloat(&out.classicRaw[0], out.classicLeftStick);
  ClassicStickFloat(&out.classicRaw[2], out.classicRightStick);
}

void ReadClassic(SDL_Gamepad* gamepad, bool kernel, KpadSample& out) {
  out.classicPresent = true;
  // The port may hold the remote's half, but the sticks and buttons are on the other device, so
  // everything below reads from that one.
  if (kernel && !IsClassicController(gamepad)) {
    if (SDL_Gamepad* sibling = KernelSibling(gamepad, true)) gamepad = sibling;
  }
  SDL_Joystick* joystick = SDL_GetGamepadJoystick(gamepad);
  for (const ClassicButton& source : kClassicButtons) {
    const bool pressed =
        kernel ? Button(gamepad, source.button) : SDL_GetJoystickButton(joystick, source.button);
    if (pressed) out.classicHold |= source.bit;
  }
  if (Axis(gamepad, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER) > 0) out.classicHold |= kClassicZr;
  if (Axis(gamepad, SDL_GAMEPAD_AXIS_LEFT_TRIGGER) > 0) out.classicHold |= kClassicZl;
  // L and R have no analog reading here: they are either 0 or 255, taken from the shoulder bits
  // that the loop above has set.
  out.classicTriggerL = (out.classicHold & kClassicL) != 0 ? 255 : 0;
  out.classicTriggerR = (out.classicHold & kClassicR) != 0 ? 255 : 0;
  ReadClassicSticks(gamepad, kernel, out);
}

}  // namespace

void EnsureSensors(SDL_Gamepad* gamepad, u32 port) {
  const u32 joystick = SDL_GetGamepadID(gamepad);
  if (g_sensorsEnabledFor[port] == joystick) return;
  bool enabled = true;
  // Read before the loop, so the first attempt can report both sensors and later attempts stay
  // silent.
  const bool isLogged = g_sensorFailureLoggedFor[port] == joystick;
  for (const SDL_SensorType sensor : {SDL_SENSOR_ACCEL, SDL_SENSOR_ACCEL_L}) {
    // A sensor that the gamepad lacks is no failure; a remote alone need not have the second one.
    if (!SDL_GamepadHasSensor(gamepad, sensor)) continue;
    if (SDL_SetGamepadSensorEnabled(gamepad, sensor, true)) continue;
    enabled = false;
    g_sensorFailureLoggedFor[port] = joystick;
    if (isLogged) continue;
    std::cerr << "[runtime-config] Wii Remote on port " << port + 1
              << ": could not enable an accelerometer: " << SDL_GetError() << std::endl;
  }
  // Noted only when nothing failed; otherwise the next call tries again.
  if (enabled) g_sensorsEnabledFor[port] = joystick;
}

std::optional<Acceleration> ReadRawAcceleration(SDL_Gamepad* gamepad, SDL_SensorType sensor) {
  f32 data[3] = {};
  // A sensor that is still off gives no reading, so EnsureSensors has to come first.
  if (!SDL_GamepadSensorEnabled(gamepad, sensor) ||
      !SDL_GetGamepadSensorData(gamepad, sensor, data, 3)) {
    return std::nullopt;
  }
  // SDL gives m/s^2; 9.80665 becomes 1 g.
  return Acceleration{data[0] * kGravity, data[1] * kGravity, data[2] * kGravity};
}

std::optional<Acceleration> ReadRemoteAcceleration(SDL_Gamepad* gamepad) {
  const auto reading = ReadRawAcceleration(gamepad, SDL_SENSOR_ACCEL);
  if (!reading || (reading->x == 0 && reading->y == 0 && reading->z == 0)) return std::nullopt;
  // All three axes beyond 4 g in just these directions are no real reading. Rejecting them here
  // keeps them out of calibration as well.
  const bool isSaturated = reading->x > 4 && reading->y < -4 && reading->z < -4;
  return isSaturated ? std::nullopt : reading;
}

int ClassicStickRaw(s16 value, bool invert) {
  // Widened to int first, since the negative of -32768 doesn't fit in an s16.
  const int directed = invert ? -int{value} : int{value};
  // 16000 becomes 250. 32767 rounds to 512 and is clamped to 511, the top of the range.
  return std::clamp(static_cast<int>(std::lround(directed / 64.0)), -512, 511);
}

int KernelClassicStickRaw(s16 value, bool invert) {
  // Scales by way of Unit, so 16384 becomes 256 and full deflection 512, clamped to 511.
  return std::clamp(static_cast<int>(std::lround(512 * Unit(value, invert))), -512, 511);
}

void ClassicStickFloat(const s16* raw, f32 (&out)[2]) {
  constexpr f32 kDeadZone = 60, kRange = 248;
  for (int i = 0; i < 2; ++i) {
    // A raw value of 60 or less gives 0, 184 gives 0.5, and 308 or more gives 1. The sign is put
    // back afterwards.
    const f32 size = (std::abs(static_cast<f32>(raw[i])) - kDeadZone) / kRange;
    out[i] = std::copysign(std::clamp(size, 0.0f, 1.0f), static_cast<f32>(raw[i]));
  }
  const f32 length = std::sqrt(out[0] * out[0] + out[1] * out[1]);
  // Leaves a centred stick alone too, which avoids dividing by 0. Both axes at 1 have length 1.414
  // and become 0.707 each.
  if (length <= 1) return;
  out[0] /= length;
  out[1] /= length;
}

void FillGraceSample(u32 port, Kind kind, KpadSample& out) {
  // Clearing everything is what releases the buttons while the connection is lost.
  out = {};
  std::copy(std::begin(g_lastAcc[port].acc), std::end(g_lastAcc[port].acc), out.acc);
  out.nunchukPresent = kind == Kind::WiiRemoteNunchuk;
  out.classicPresent = kind == Kind::WiiRemoteClassic;
}

bool ReadKpadSample(u32 port, KpadSample& out) {
  const Kind kind = EffectiveKind(port);
  if (!IsRemote(kind)) return false;
  SDL_Gamepad* gamepad = GamepadAt(port);
  // The kind outlives the gamepad only while a short loss is being bridged.
  if (gamepad == nullptr) {
    FillGraceSample(port, kind, out);
    return true;
  }
  const bool kernel = HasKernelDriver(gamepad);
  EnsureSensors(gamepad, port);
  // The readers below add bits to hold and classicHold, so both must start at 0.
  out = {};
  out.hold = ReadRemoteButtons(gamepad, kernel);
  // Taken without offset or filter, for the trace only.
  const auto raw = ReadRawAcceleration(gamepad, SDL_SENSOR_ACCEL);
  const bool isFresh = Settle(ReadCalibrated(gamepad, port), g_lastAcc[port], out.acc);
  TraceSample({port, out.hold, raw, isFresh, out.acc});
  if (kind == Kind::WiiRemoteNunchuk) ReadNunchuk(gamepad, port, out);
  if (kind == Kind::WiiRemoteClassic) ReadClassic(gamepad, kernel, out);
  return true;
}

bool ReadAccelDebug(u32 port, f32 (&sdl)[3], f32 (&kpad)[3]) {
  SDL_Gamepad* gamepad = GamepadAt(port);
  // A remote being bridged has no gamepad, so this fails where ReadKpadSample would still answer.
  if (!IsRemoteChannel(port) || gamepad == nullptr) return false;
  EnsureSensors(gamepad, port);
  // Goes round Settle, so looking at the values here doesn't change the reading kept for the port.
  const auto reading = ReadCalibrated(gamepad, port);
  if (!reading) return false;
  sdl[0] = kpad[0] = reading->x;
  sdl[1] = reading->y;
  kpad[1] = -reading->y;
  sdl[2] = kpad[2] = reading->z;
  return true;
}

}  // namespace WiiRemoteInput
