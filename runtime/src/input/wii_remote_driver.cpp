// SDL's driver for remotes: switching it on, and looking for remotes again by restarting it.
#include <SDL3/SDL_error.h>
#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_log.h>
#include <SDL3/SDL_stdinc.h>
#include <SDL3/SDL_timer.h>

#include <iostream>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "config/user_config.h"
#include "input/wii_remote_device.h"

namespace WiiRemoteInput {
namespace {

// Switches SDL's Wii driver on and, while no remote is connected, restarts it now and then so that
// SDL looks for remotes again. A restart spans several calls of Poll: RescanNow turns the driver
// off and notes the time in g_driverOffSinceMs, and SwitchDriverBackOn turns it on once kOffMs
// have passed. ContinueScan chooses when the next restart is due, and EndScan resets the count
// when a remote is there. None of this runs until ConfigureSdlHints has enabled the driver.
constexpr u64 kOffMs = 100;         // so long the driver must be off to forget its devices
constexpr u64 kFirstScanMs = 3000;  // after the loss
constexpr u64 kEagerMs = 15000;     // until then every half second
constexpr u64 kKernelCheckMs = 2000;

bool g_wiiDriverEnabled = false;
u64 g_driverOffSinceMs = 0;  // 0: it is on
// Restarts completed since a remote was last connected.
u32 g_scanCount = 0;
bool g_scanning = false;
u64 g_lastScanMs = 0;
u64 g_lostAtMs = 0;

std::ostream& Log() { return std::cerr << "[runtime-config] "; }

void SetDriverHint(const char* hint, bool enabled) {
  if (SDL_SetHint(hint, enabled ? "1" : "0")) return;
  Log() << "Failed to set " << hint << ": " << SDL_GetError() << std::endl;
}

// The driver reports the same few things many times a second.
bool IsFirstTime(const std::string& message) {
  // SDL may log from several threads at once, and they share the set.
  static std::mutex s_mutex;
  static std::set<std::string>& s_printed = *new std::set<std::string>;  // SDL may log at the end
  constexpr size_t kMostTexts = 256;
  const std::lock_guard lock(s_mutex);
  // Keeps the set from growing without end. After 256 different texts it starts over, so an old
  // message can be printed once more.
  if (s_printed.size() >= kMostTexts) s_printed.clear();
  return s_printed.insert(message).second;
}

// On any thread.
void SDLCALL LogSdlMessage(void*, int category, SDL_LogPriority priority, const char* message) {
  if (message == nullptr) return;
  // Warnings and errors pass whatever their category and however often they come; the filters
  // below are for chatter.
  if (priority >= SDL_LOG_PRIORITY_WARN) {
    // The line is put together first and written in one piece, so that threads don't mix their
    // parts.
    std::cerr << "[sdl] " + std::string(message) + "\n";
    return;
  }
  const std::string_view text = message;
  const auto has = [text](const char* part) { return text.find(part) != std::string_view::npos; };
  if (category != SDL_LOG_CATEGORY_INPUT || has("Motion Plus") || has("Resetting report mode")) {
    return;
  }
  if (IsFirstTime(message)) {
    std::cerr << "[sdl] " + std::string(message) + " (further identical messages suppressed)\n";
  }
}

bool IsKernelServedRemote(u32 joystick) {
  constexpr u16 kRemote = 0x0306, kProController = 0x0330;
  const u16 product = SDL_GetGamepadProductForID(joystick);
  return (product == kRemote || product == kProController) && HasKernelDriver(joystick);
}

void WarnIfKernelDriverServing(u64 now) {
  static bool s_warned = false;
  static u64 s_nextCheck = 0;
  // Looks every two seconds until it finds such a remote, then never again.
  if (s_warned || now < s_nextCheck) return;
  s_nextCheck = now + kKernelCheckMs;
  int count = 0;
  SDL_JoystickID* ids = SDL_GetGamepads(&count);
  for (int i = 0; i < count && !s_warned; ++i) s_warned = IsKernelServedRemote(ids[i]);
  SDL_free(ids);
  if (!s_warned) return;
  Log() << "A Wii controller is served by the kernel hid-wiimote driver. For full Wii "
           "Remote support see the Linux udev rule in the README."
        << std::endl;
}

// True while it is still off.
bool SwitchDriverBackOn(u64 now) {
  if (g_driverOffSinceMs == 0) return false;
  // True makes Poll stop here. With the driver off its remotes are missing, which must not be
  // taken for a loss.
  if (now - g_driverOffSinceMs < kOffMs) return true;
  SetDriverHint(SDL_HINT_JOYSTICK_HIDAPI_WII, true);
  g_driverOffSinceMs = 0;
  // The wait for the next restart counts from here, not from when the driver went off.
  g_lastScanMs = now;
  ++g_scanCount;
  // Logs restarts 1, 2 and 3, then 10, 20 and so on.
  if (g_scanCount < 4 || g_scanCount % 10 == 0) {
    Log() << "Wii Remote rescan #" << g_scanCount << ": HIDAPI Wii driver re-enabled ("
          << PADCount() << " controller(s) known to ochre)" << std::endl;
  }
  return false;
}

bool IsAnyConnected() {
  // Goes by the name alone, so a Wii U Pro Controller also ends the scan.
  for (u32 index = 0; index < PADCount(); ++index) {
    if (KindForName(PADGetNameForControllerIndex(index)) != Kind::None) return true;
  }
  return false;
}

void EndScan(u64 now) {
  if (g_scanning) {
    Log() << "Wii Remote found after " << g_scanCount << " rescan(s)" << std::endl;
  }
  g_scanning = false;
  g_scanCount = 0;
  g_lastScanMs = now;
}

void ContinueScan(u64 now) {
  // The first call after a loss only notes the time; restarts begin three seconds later.
  if (!g_scanning) {
    Log() << "No Wii Remote connected; scanning for one (press 1+2 on the remote)" << std::endl;
    g_scanning = true;
    g_lostAtMs = now;
    return;
  }
  const u64 searched = now - g_lostAtMs;
  // With a loss noted at 10000 ms, restarts may begin at 13000 ms, 500 ms apart until 25000 ms,
  // and 2000 ms apart from then on.
  const u64 interval = searched < kEagerMs ? 500 : 2000;
  if (searched >= kFirstScanMs && now - g_lastScanMs >= interval) RescanNow();
}

}  // namespace

void ConfigureSdlHints(bool enabled) {
  // Drops a restart that is under way, since the hint is set anew on the next line.
  g_driverOffSinceMs = 0;
  SetDriverHint(SDL_HINT_JOYSTICK_HIDAPI_WII, enabled);
  SetDriverHint(SDL_HINT_JOYSTICK_HIDAPI_WII_PLAYER_LED, true);
  Log() << "Bluetooth Wii Remote support " << (enabled ? "enabled" : "disabled") << std::endl;
  g_wiiDriverEnabled = enabled;
  if (!enabled) return;
  // The driver's reports on the input category need this low priority to come through;
  // LogSdlMessage then thins them out.
  SDL_SetLogPriority(SDL_LOG_CATEGORY_INPUT, SDL_LOG_PRIORITY_DEBUG);
  SDL_SetLogOutputFunction(LogSdlMessage, nullptr);
}

void RescanNow() {
  // A second call while the driver is off is ignored; it would move the time forward and keep the
  // driver off longer.
  if (!g_wiiDriverEnabled || g_driverOffSinceMs != 0) return;
  SetDriverHint(SDL_HINT_JOYSTICK_HIDAPI_WII, false);
  g_driverOffSinceMs = SDL_GetTicks();
  if (g_scanCount < 3) {
    // One is added because the count rises only when the driver is back on.
    Log() << "Wii Remote rescan #" << g_scanCount + 1 << ": HIDAPI Wii driver disabled"
          << std::endl;
  }
}

bool IsScanning() { return g_scanning; }
u32 ScanCount() { return g_scanCount; }
bool PeriodicRescanEnabled() { return true; }

void Poll() {
  // Calibration and kinds come before the early return: a remote can also be served by the
  // system's driver while SDL's is off.
  CalibrationStep();
  for (u32 port = 0; port < kPorts; ++port) NoteKind(port);
  if (!g_wiiDriverEnabled) return;
  const u64 now = SDL_GetTicks();
  WarnIfKernelDriverServing(now);
  // This comes before the choice of scanning, so a restart asked for through RescanNow is
  // completed even without continuous scanning.
  if (SwitchDriverBackOn(now)) return;
  if (IsAnyConnected()) {
    EndScan(now);
  } else if (RuntimeConfigFile::Get().wii_continuous_scan.Value()) {
    ContinueScan(now);
  } else {
    g_scanning = false;
  }
}

}  // namespace WiiRemoteInput
