// What the parts of WiiRemoteInput share about the device behind a port. Main thread.
#pragma once

#include <SDL3/SDL_gamepad.h>

#include <optional>
#include <string>

#include "input/wii_remote_input.h"

namespace WiiRemoteInput {

inline constexpr u32 kPorts = 4;

constexpr bool IsRemote(Kind kind) {
  return kind >= Kind::WiiRemote && kind <= Kind::WiiRemoteClassic;
}

SDL_Gamepad* GamepadAt(u32 port);

// The system's own driver shows a remote and its Classic Controller as two devices, with buttons of
// other numbers than SDL's driver.
bool HasKernelDriver(u32 joystick);
bool HasKernelDriver(SDL_Gamepad* gamepad);
bool IsClassicController(SDL_Gamepad* gamepad);
// The other device of the same remote; null: none.
SDL_Gamepad* KernelSibling(SDL_Gamepad* gamepad, bool wantClassic);

// Brings up to date what EffectiveKind knows.
void NoteKind(u32 port);

struct Acceleration {
  f32 x, y, z;  // in g, as SDL has it
};

// Nothing while a sensor is off or has not measured yet.
void EnsureSensors(SDL_Gamepad* gamepad, u32 port);
std::optional<Acceleration> ReadRawAcceleration(SDL_Gamepad* gamepad, SDL_SensorType sensor);
std::optional<Acceleration> ReadRemoteAcceleration(SDL_Gamepad* gamepad);

// How far a remote's sensor is off, remembered by remote.
struct RemoteCalibration {
  u32 joystick = 0;  // whom it describes
  std::string key;
  Acceleration offset{};
};
RemoteCalibration& CalibrationFor(SDL_Gamepad* gamepad, u32 port);

void CalibrationStep();  // one sample, while a calibration runs

// A line in wii_accel_trace.csv, when the player asked for it.
struct TracedSample {
  u32 port;
  u32 hold;
  std::optional<Acceleration> raw;
  bool isFresh;
  const f32 (&acc)[3];
};
void TraceSample(const TracedSample& sample);

}  // namespace WiiRemoteInput
