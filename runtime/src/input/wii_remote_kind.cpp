// Which kind of remote sits on a port.
#include <SDL3/SDL_stdinc.h>
#include <SDL3/SDL_timer.h>

#include <filesystem>
#include <map>
#include <string_view>

#include "input/wii_remote_device.h"

namespace fs = std::filesystem;

namespace WiiRemoteInput {
namespace {

// Tells from a gamepad's name which kind of Wii controller is on a port. Where the system's driver
// splits a remote and its Classic Controller into two devices, KernelSibling pairs them by their
// common folder, and the remote's port then reports the combination. NoteKind records what it sees
// in g_ports, and EffectiveKind uses that record to keep a lost remote's kind for three seconds.
constexpr u64 kGraceMs = 3000;
constexpr u16 kConsoleMaker = 0x057E;

bool Contains(const char* name, std::string_view part) {
  return name != nullptr && std::string_view(name).find(part) != std::string_view::npos;
}

// Newer SDL gives all gamepads of a model the name of the first one, whatever is plugged into it.
const char* NameOf(SDL_Gamepad* gamepad) {
  return SDL_GetJoystickName(SDL_GetGamepadJoystick(gamepad));
}

struct Sighting {
  Kind kind = Kind::None;
  // When it was last seen, in SDL's ticks; 0 means nothing was noted.
  u64 tick = 0;
};
Sighting g_ports[kPorts];

// The folder that all devices of one remote share; empty when it can't be found.
std::string KernelParent(u32 joystick) {
  static std::map<u32, std::string> s_parents;
  // Looking up the folder goes to the file system, so a result is kept for each joystick id.
  // Failures aren't kept and are tried again.
  if (const auto known = s_parents.find(joystick); known != s_parents.end()) return known->second;
  const char* path = SDL_GetGamepadPathForID(joystick);
  if (path == nullptr) return "";
  std::error_code error;
  // For /dev/input/event5 this resolves /sys/class/input/event5/device/device. Following the links
  // gives both halves of a remote the same text to compare.
  const fs::path parent =
      fs::canonical("/sys/class/input" / fs::path(path).filename() / "device" / "device", error);
  return error ? "" : s_parents[joystick] = parent.string();
}

Kind KindForGamepad(SDL_Gamepad* gamepad) {
  const Kind kind = KindForName(NameOf(gamepad));
  const bool mayBePart = kind == Kind::WiiRemote || kind == Kind::WiiRemoteClassic;
  if (!mayBePart || !HasKernelDriver(gamepad)) return kind;
  const bool isClassic = kind == Kind::WiiRemoteClassic;
  // Each half looks for the other. A half that is alone keeps its own kind.
  if (KernelSibling(gamepad, !isClassic) == nullptr) return kind;
  // The remote stands for both.
  return isClassic ? Kind::None : Kind::WiiRemoteClassic;
}

}  // namespace

SDL_Gamepad* GamepadAt(u32 port) {
  return port < kPorts ? SDL_GetGamepadFromPlayerIndex(static_cast<int>(port)) : nullptr;
}

bool HasKernelDriver(u32 joystick) {
  const char* path = SDL_GetGamepadPathForID(joystick);
  return SDL_GetGamepadVendorForID(joystick) == kConsoleMaker && path != nullptr &&
         std::string_view(path).starts_with("/dev/input/");
}
bool HasKernelDriver(SDL_Gamepad* gamepad) { return HasKernelDriver(SDL_GetGamepadID(gamepad)); }

bool IsClassicController(SDL_Gamepad* gamepad) {
  return Contains(NameOf(gamepad), "Classic Controller");
}

// With wantClassic true it looks for the Classic Controller of a remote, with false for the remote
// of a Classic Controller.
SDL_Gamepad* KernelSibling(SDL_Gamepad* gamepad, bool wantClassic) {
  const u32 self = SDL_GetGamepadID(gamepad);
  const std::string parent = KernelParent(self);
  if (parent.empty()) return nullptr;
  int count = 0;
  SDL_JoystickID* ids = SDL_GetGamepads(&count);
  SDL_Gamepad* sibling = nullptr;
  for (int i = 0; i < count && sibling == nullptr; ++i) {
    const u32 id = ids[i];
    // The device itself shares its own folder, so it must be left out.
    if (id == self || !HasKernelDriver(id) || KernelParent(id) != parent) continue;
    if (Contains(SDL_GetJoystickNameForID(id), "Classic Controller") != wantClassic) continue;
    // This is null for a device that isn't open, and the loop then goes on looking.
    sibling = SDL_GetGamepadFromID(id);
  }
  SDL_free(ids);
  return sibling;
}

Kind KindForName(const char* name) {
  // The order matters: this name also contains "Wii Remote" and would otherwise be taken for a
  // plain remote further down.
  if (Contains(name, "Wii Remote Pro Controller")) return Kind::None;
  if (Contains(name, "Wii U Pro Controller")) return Kind::WiiUPro;
  if (!Contains(name, "Wii Remote")) return Kind::None;
  if (Contains(name, "Nunchuk")) return Kind::WiiRemoteNunchuk;
  return Contains(name, "Classic Controller") ? Kind::WiiRemoteClassic : Kind::WiiRemote;
}

Kind KindForPort(u32 port) {
  SDL_Gamepad* gamepad = GamepadAt(port);
  return gamepad != nullptr ? KindForGamepad(gamepad) : Kind::None;
}

// Needs a port below kPorts.
void NoteKind(u32 port) {
  const Kind kind = KindForPort(port);
  if (kind != Kind::None) {
    g_ports[port] = {kind, SDL_GetTicks()};
  } else if (GamepadAt(port) != nullptr) {
    g_ports[port] = {};
  }
}

Kind EffectiveKind(u32 port) {
  if (port >= kPorts) return Kind::None;
  NoteKind(port);
  const Sighting& last = g_ports[port];
  if (GamepadAt(port) != nullptr) return last.kind;
  // A remote last seen at 10000 ms counts until 12999 ms.
  const bool isRecent = last.tick != 0 && SDL_GetTicks() - last.tick < kGraceMs;
  return IsRemote(last.kind) && isRecent ? last.kind : Kind::None;
}

bool IsRemoteChannel(u32 port) { return IsRemote(EffectiveKind(port)); }

void HideRemotesFromPad(PADStatus* status, u32 count) {
  for (u32 port = 0; port < count && port < kPorts; ++port) {
    SDL_Gamepad* gamepad = GamepadAt(port);
    // The Classic Controller half has Kind::None, so IsRemoteChannel alone would let it through as
    // an ordinary pad.
    const bool isPartOfRemote = gamepad != nullptr && IsClassicController(gamepad) &&
                                HasKernelDriver(gamepad) &&
                                KernelSibling(gamepad, false) != nullptr;
    if (!isPartOfRemote && !IsRemoteChannel(port)) continue;
    status[port] = {};
    status[port].err = -1;
  }
}

}  // namespace WiiRemoteInput
