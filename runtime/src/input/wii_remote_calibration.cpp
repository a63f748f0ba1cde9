// How far a remote's acceleration sensor is off: measured while the remote lies flat, and kept for
// each remote in Config.toml.
#include <SDL3/SDL_hidapi.h>
#include <SDL3/SDL_joystick.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <iostream>

#include "config/user_config.h"
#include "input/wii_remote_device.h"

namespace WiiRemoteInput {
namespace {

// Measures how far a resting remote's acceleration differs from exactly 1 g along y and keeps the
// difference as its offset. StartAccelCalibration arms the shared g_calibration, CalibrationStep
// adds one sample per call, and StoreResult turns the sums into an offset or a failure text.
// CalibrationFor holds the offset in use for each port and loads it from the configuration when
// another joystick id turns up there. There is one g_calibration for all ports, so a new start
// replaces a running measurement.
constexpr s32 kSamples = 90;
// In g, for each axis, and against the first sample rather than the previous one, so a slow drift
// adds up and fails too.
constexpr f32 kMostMovement = 0.15f;
constexpr f64 kFlat = 0.9396926;  // cosine of 20 degrees

// One entry for each port. Its joystick id tells whether the entry still describes the remote that
// is there.
RemoteCalibration g_remoteCalibration[kPorts];

struct {
  bool active = false;
  u32 port = 0;
  u32 joystick = 0;
  s32 samples = 0;
  f64 sum[3] = {};
  Acceleration first{};
} g_calibration;

struct {
  std::string text;  // empty: none
  u32 port = 0;
  u32 joystick = 0;  // the remote that it is about; 0: there was none
} g_calibrationMessage;

std::ostream& Log() { return std::cerr << "[runtime-config] "; }

// ---- Telling remotes apart

// Empty when the remote has no serial number of its own.
std::string SerialKey(SDL_Gamepad* gamepad) {
  // SDL may have no serial and return null; the loop then sees an empty string.
  const char* serial = SDL_GetGamepadSerial(gamepad);
  std::string text;
  bool isAllZero = true;
  for (const char* c = serial != nullptr ? serial : ""; *c != 0; ++c) {
    const char lower = *c >= 'A' && *c <= 'Z' ? static_cast<char>(*c - 'A' + 'a') : *c;
    // Separators are dropped and letters made lower case, so 00:1A:7D and 001a7d give the same
    // key, serial_001a7d.
    if (!(lower >= 'a' && lower <= 'z') && !(lower >= '0' && lower <= '9')) continue;
    text += lower;
    isAllZero &= lower == '0';
  }
  // A serial with nothing but zeros would give one key to each remote that reports it, so it
  // counts as none, like an empty one.
  return isAllZero ? "" : "serial_" + text;
}

// Adapters with room for several remotes show each as an interface. -1: not known.
int InterfaceNumber(SDL_Gamepad* gamepad, u16 vendor, u16 product) {
  const char* path = SDL_GetGamepadPath(gamepad);
  if (path == nullptr) return -1;
  SDL_hid_device_info* devices = SDL_hid_enumerate(vendor, product);
  int number = -1;
  for (const SDL_hid_device_info* each = devices; each != nullptr; each = each->next) {
    // The path ties the open gamepad to its entry in the enumeration. If no entry has that path,
    // the number stays -1 and CalibrationKey uses the port alone.
    if (each->path == nullptr || std::strcmp(each->path, path) != 0) continue;
    number = each->interface_number;
    break;
  }
  // The list belongs to the caller and must be freed; the number was copied out before.
  SDL_hid_free_enumeration(devices);
  return number;
}

// The serial comes first because it follows the remote to any port. The other keys contain the
// port, so the same remote on another port has another offset.
std::string CalibrationKey(SDL_Gamepad* gamepad, u32 port) {
  if (const std::string key = SerialKey(gamepad); !key.empty()) return key;
  const u16 vendor = SDL_GetGamepadVendor(gamepad);
  const u16 product = SDL_GetGamepadProduct(gamepad);
  const int number = InterfaceNumber(gamepad, vendor, product);
  char key[48];
  if (number >= 0) {
    // Vendor 057e, product 0306, interface 2 on port 0 give usb_057e_0306_if2_port1.
    std::snprintf(key, sizeof(key), "usb_%04x_%04x_if%d_port%u", vendor, product, number, port + 1);
  } else {
    std::snprintf(key, sizeof(key), "port_%u", port + 1);
  }
  return key;
}

void WarnOfOldCalibration() {
  static bool s_warned = false;
  if (s_warned || !RuntimeConfigFile::Get().legacy_wii_accel_offset) return;
  s_warned = true;
  Log() << "Old shared Wii Remote calibration ignored; recalibrate each remote in F10" << std::endl;
}

// ---- Measuring

// Null: no remote is there now.
SDL_Gamepad* RemoteAt(u32 port) { return IsRemoteChannel(port) ? GamepadAt(port) : nullptr; }

// Also 0 while a lost remote is being bridged: IsRemoteChannel still holds then, but GamepadAt has
// no gamepad to give.
u32 RemoteIdAt(u32 port) {
  SDL_Gamepad* remote = RemoteAt(port);
  return remote != nullptr ? SDL_GetGamepadID(remote) : 0;
}

void SetCalibrationMessage(u32 port, const char* text) {
  // The id is kept with the text so that AccelCalibrationMessage stops showing it once another
  // remote takes the port.
  g_calibrationMessage = {text, port, RemoteIdAt(port)};
}

void FinishAccelCalibration(u32 port, const char* text) {
  g_calibration.active = false;
  SetCalibrationMessage(port, text);
  Log() << "Wii Remote accelerometer calibration: " << text << std::endl;
}

bool HasMoved(const Acceleration& sample) {
  const Acceleration& first = g_calibration.first;
  return std::abs(sample.x - first.x) > kMostMovement ||
         std::abs(sample.y - first.y) > kMostMovement ||
         std::abs(sample.z - first.z) > kMostMovement;
}

void StoreResult(SDL_Gamepad* remote) {
  const u32 port = g_calibration.port;
  const f64 x = g_calibration.sum[0] / kSamples;
  const f64 y = g_calibration.sum[1] / kSamples;
  const f64 z = g_calibration.sum[2] / kSamples;
  const f64 length = std::sqrt(x * x + y * y + z * z);
  // Flat means that y carries nearly all of the 1 g. A mean of (0.02, 1.05, 0.03) has length 1.051
  // and y / length 0.999 and passes; a remote on its side has y / length near 0 and fails. The
  // length is tested first, so a length of 0 never reaches the division.
  if (length < 0.8 || length > 1.2 || y / length < kFlat) {
    FinishAccelCalibration(port, "Failed: the remote was not resting flat with the buttons up.");
    return;
  }
  RemoteCalibration& calibration = CalibrationFor(remote, port);
  // At rest y should read 1 g and the others 0, so only y has 1 taken off: the mean above gives
  // the offset (0.02, 0.05, 0.03).
  calibration.offset = {static_cast<f32>(x), static_cast<f32>(y - 1), static_cast<f32>(z)};
  // The offset is already in use at this point. If writing fails it still holds for this
  // connection, and the message says so.
  const bool stored = RuntimeConfigFile::SetWiiAccelOffsetFor(calibration.key, {x, y - 1, z});
  char text[160];
  std::snprintf(text, sizeof(text), "%s offset x %+.3f  y %+.3f  z %+.3f g",
                stored ? "Calibrated:" : "Calibrated (could not write Config.toml):", x, y - 1, z);
  FinishAccelCalibration(port, text);
}

}  // namespace

// Needs a gamepad and a port below kPorts. The reference points into g_remoteCalibration, so an
// offset written through it takes effect for later readings.
RemoteCalibration& CalibrationFor(SDL_Gamepad* gamepad, u32 port) {
  RemoteCalibration& calibration = g_remoteCalibration[port];
  const u32 joystick = SDL_GetGamepadID(gamepad);
  if (calibration.joystick == joystick) return calibration;
  WarnOfOldCalibration();
  // The offset starts at zero, so a remote without a stored one doesn't inherit that of the remote
  // before it.
  calibration = {joystick, CalibrationKey(gamepad, port), {}};
  const auto& offsets = RuntimeConfigFile::Get().wii_accel_offsets;
  const auto stored = offsets.find(calibration.key);
  const bool isStored = stored != offsets.end();
  if (isStored) {
    const auto& [x, y, z] = stored->second;
    calibration.offset = {static_cast<f32>(x), static_cast<f32>(y), static_cast<f32>(z)};
  }
  Log() << "Wii Remote on port " << port + 1 << ": calibration key " << calibration.key
        << (isStored ? "" : " (no stored offset)") << std::endl;
  return calibration;
}

void CalibrationStep() {
  if (!g_calibration.active) return;
  SDL_Gamepad* remote = RemoteAt(g_calibration.port);
  // A remote that reconnects has a new id, so samples from before and after a loss are never
  // mixed.
  if (remote == nullptr || SDL_GetGamepadID(remote) != g_calibration.joystick) {
    FinishAccelCalibration(g_calibration.port, "Cancelled: the Wii Remote went away.");
    return;
  }
  EnsureSensors(remote, g_calibration.port);
  // This reading has no offset taken off. With the calibrated one, a second calibration would
  // measure only what the first had left over.
  const auto sample = ReadRemoteAcceleration(remote);
  // A poll without a reading is not counted; the measurement simply waits for the next one.
  if (!sample) return;
  // The first sample becomes the reference before HasMoved looks at it, so it can't fail itself.
  if (g_calibration.samples == 0) g_calibration.first = *sample;
  if (HasMoved(*sample)) {
    FinishAccelCalibration(g_calibration.port,
                           "Failed: the remote moved. Put it down, buttons up, and try again.");
    return;
  }
  g_calibration.sum[0] += sample->x;
  g_calibration.sum[1] += sample->y;
  g_calibration.sum[2] += sample->z;
  // StoreResult ends the measurement whether it succeeds or fails, so the count never passes
  // kSamples.
  if (++g_calibration.samples == kSamples) StoreResult(remote);
}

void StartAccelCalibration(u32 port) {
  const u32 joystick = RemoteIdAt(port);
  if (joystick == 0) {
    FinishAccelCalibration(port, "No Wii Remote on this port.");
    return;
  }
  // Sums, count and reference sample must start afresh, or samples of an aborted run would enter
  // the mean.
  g_calibration = {};
  g_calibration.active = true;
  g_calibration.port = port;
  g_calibration.joystick = joystick;
  g_calibrationMessage.text.clear();
}

void ClearAccelCalibration(u32 port) {
  // A measurement left running would store a new offset after this one was cleared.
  if (IsAccelCalibrating(port)) g_calibration.active = false;
  SDL_Gamepad* remote = RemoteAt(port);
  if (remote == nullptr) {
    SetCalibrationMessage(port, "No Wii Remote on this port.");
    return;
  }
  RemoteCalibration& calibration = CalibrationFor(remote, port);
  calibration.offset = {};
  RuntimeConfigFile::SetWiiAccelOffsetFor(calibration.key, {});
  SetCalibrationMessage(port, "Calibration cleared.");
}

AccelOffset ReadAccelOffset(u32 port) {
  SDL_Gamepad* remote = RemoteAt(port);
  // The empty result has valid set to false.
  if (remote == nullptr) return {};
  const Acceleration& offset = CalibrationFor(remote, port).offset;
  return {offset.x, offset.y, offset.z, true};
}

bool IsAccelCalibrating(u32 port) { return g_calibration.active && g_calibration.port == port; }

// Says nothing about the port; IsAccelCalibrating tells whose progress it is. 45 samples give 0.5.
f32 AccelCalibrationProgress() {
  return g_calibration.active ? static_cast<f32>(g_calibration.samples) / kSamples : 0;
}

// The pointer leads into the shared message and is good only until its text changes. A message
// about an empty port has id 0, so it shows until a remote arrives there.
const char* AccelCalibrationMessage(u32 port) {
  const auto& message = g_calibrationMessage;
  const bool applies =
      !message.text.empty() && message.port == port && message.joystick == RemoteIdAt(port);
  return applies ? message.text.c_str() : nullptr;
}

}  // namespace WiiRemoteInput
