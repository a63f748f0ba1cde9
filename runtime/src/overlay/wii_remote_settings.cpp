// The console's own remotes, and the port's one in particular.
#include <SDL3/SDL_gamepad.h>
#include <fmt/format.h>

#include <span>
#include <string>

#include "input/wii_remote_input.h"
#include "overlay/appearance.h"
#include "overlay/controller_panel.h"
#include "overlay/rows.h"

namespace settings_overlay {
namespace {

// One row of a button table: two spellings of a name and the mask that picks between them. The
// masks fit one source of bits only, so each table below must go with the held value of its own
// controller.
struct ShownButton {
  const char* held;
  const char* released;
  u32 bit;
};

// Capitals while a button is held.
std::string HeldButtons(std::span<const ShownButton> buttons, u32 held) {
  std::string text;
  for (const ShownButton& button : buttons) {
    // The space goes before each name, which is why the callers' formats have none after their
    // colon. With 0x50 held, the Classic table starts " A B x y".
    text += ' ';
    text += (held & button.bit) != 0 ? button.held : button.released;
  }
  return text;
}

void DrawConnecting() {
  Draw(Switch{.label = "Use Wii Remotes / Wii U Pro Controllers",
              .setting = &RuntimeUserConfig::wii_remotes,
              .tooltip = "Takes effect on the next launch. Turn this off if you use a Mayflash "
                         "DolphinBar."});
  Note(
      "Pairing: your system's Bluetooth settings > Add device, then press 1+2 (or the red SYNC "
      "button) on the remote. Leave the PIN empty.\n"
      "A remote that was paired before also needs to be turned on with 1+2/SYNC.");
  Draw(Switch{.label = "Keep scanning for Wii Remotes (like Dolphin's Continuous Scanning)",
              .setting = &RuntimeUserConfig::wii_continuous_scan,
              .tooltip =
                  "While no Wii controller is connected, re-check Bluetooth every 2 seconds so a "
                  "remote that dropped out (\"Communications with the controller have been "
                  "interrupted\") or was turned on after launch comes back by itself."});
  // Without remotes switched on, the button is greyed out, but the scan state beside it still
  // shows.
  ImGui::BeginDisabled(!RuntimeConfigFile::Get().wii_remotes.Configured());
  if (ImGui::Button("Rescan now")) WiiRemoteInput::RescanNow();
  ImGui::EndDisabled();
  ImGui::SameLine();
  // Lowers the plain text to the height of the button's label on the same line.
  ImGui::AlignTextToFramePadding();
  if (WiiRemoteInput::IsScanning()) {
    ImGui::TextDisabled("Scanning... (%u so far) - press 1+2 on the remote",
                        WiiRemoteInput::ScanCount());
  } else {
    ImGui::TextDisabled("Not scanning");
  }
}

// Shows the sample as KPAD delivers it. The masks are those of classicHold, and unlike the Pro
// Controller's they don't follow SDL's button numbers.
void DrawClassicController(u32 port) {
  constexpr ShownButton kButtons[] = {
      {"A", "a", 0x10},           {"B", "b", 0x40},          {"X", "x", 0x8},
      {"Y", "y", 0x20},           {"L", "l", 0x2000},        {"R", "r", 0x200},
      {"ZL", "zl", 0x80},         {"ZR", "zr", 0x4},         {"PLUS", "plus", 0x400},
      {"MINUS", "minus", 0x1000}, {"UP", "up", 0x1},         {"DOWN", "down", 0x4000},
      {"LEFT", "left", 0x2},      {"RIGHT", "right", 0x8000}};
  WiiRemoteInput::KpadSample sample{};
  // Without a sample this part stays empty; the accelerometer part that the caller draws next
  // doesn't depend on it.
  if (!WiiRemoteInput::ReadKpadSample(port, sample)) return;
  ImGui::TextWrapped("Classic:%s", HeldButtons(kButtons, sample.classicHold).c_str());
  // classicRaw holds both sticks in a row: 0 and 1 are the left one's axes, 2 and 3 the right
  // one's. The plus flag prints the sign of positive values too.
  ImGui::TextWrapped("Sticks: L %+.2f %+.2f (WPAD %+d %+d)  R %+.2f %+.2f (WPAD %+d %+d)",
                     sample.classicLeftStick[0], sample.classicLeftStick[1], sample.classicRaw[0],
                     sample.classicRaw[1], sample.classicRightStick[0], sample.classicRightStick[1],
                     sample.classicRaw[2], sample.classicRaw[3]);
  Note(
      "Capitals = held. The game reads this Classic Controller through KPAD, as on the console: "
      "its buttons mean what the game says they mean, no mapping applies.");
}

// Reads the joystick beneath SDL's gamepad layer, so the names show the presses that arrive before
// any gamepad mapping changes them.
void DrawProController(u32 port) {
  // In the order of the joystick's own buttons, as SDL's driver counts them.
  constexpr ShownButton kDirections[] = {{"UP", "up", 1u << 11},
                                         {"DOWN", "down", 1u << 12},
                                         {"LEFT", "left", 1u << 13},
                                         {"RIGHT", "right", 1u << 14}};
  constexpr ShownButton kFace[] = {
      {"A", "a", 1u << 1}, {"B", "b", 1u << 0}, {"X", "x", 1u << 3}, {"Y", "y", 1u << 2}};
  // The port doubles as SDL's player index, and both count from 0. The pointer is only borrowed:
  // SDL keeps ownership, so nothing is closed here.
  SDL_Gamepad* gamepad = SDL_GetGamepadFromPlayerIndex(static_cast<int>(port));
  if (!gamepad) return;
  SDL_Joystick* joystick = SDL_GetGamepadJoystick(gamepad);
  u32 held = 0;
  // Packs button n into bit n, so button 12 sets the mask of "DOWN". The 15 covers indices 0 to
  // 14, and 14 is the highest one in the tables. Without a joystick nothing is set and all names
  // stay small.
  for (int button = 0; joystick && button < 15; ++button) {
    if (SDL_GetJoystickButton(joystick, button)) held |= 1u << button;
  }
  ImGui::TextWrapped("Raw D-pad:%s", HeldButtons(kDirections, held).c_str());
  ImGui::TextWrapped("Raw face buttons:%s", HeldButtons(kFace, held).c_str());
  // SDL reports a trigger as an axis that rests at 0 and goes up to 32767, so these two don't fit
  // into the button mask.
  ImGui::TextWrapped("Raw ZL/ZR: %d / %d (pressed above 0)",
                     SDL_GetGamepadAxis(gamepad, SDL_GAMEPAD_AXIS_LEFT_TRIGGER),
                     SDL_GetGamepadAxis(gamepad, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER));
  Note(
      "Capitals = held. If a button never turns to capitals while physically held, that press is "
      "not reaching SDL at all (a driver-level issue, not a mapping one).\n"
      "This pad keeps the console maker's own layout (a/b/x/y as labelled): the button mapping "
      "above does not apply to it.");
}

void DrawCalibrationButton(u32 port, bool hasOffset) {
  // Read once, so both buttons follow the same answer in this frame; a calibration started below
  // shows its bar from the next call on.
  const bool running = WiiRemoteInput::IsAccelCalibrating(port);
  if (running) {
    ImGui::ProgressBar(WiiRemoteInput::AccelCalibrationProgress(), {Em(17), 0}, "Hold still...");
  } else if (ImGui::Button("Calibrate (remote lying flat, buttons up)")) {
    WiiRemoteInput::StartAccelCalibration(port);
  }
  // Belongs to the item drawn last, be it the bar or the button, so nothing may be drawn in
  // between.
  ImGui::SetItemTooltip(
      "Put the remote down on a flat surface with the buttons facing up and do not touch it\n"
      "for about two seconds. Corrects the steering offset of a remote held sideways.");
  // Clearing needs a stored offset, and it has to wait while a calibration is running.
  ImGui::BeginDisabled(!hasOffset || running);
  if (ImGui::Button("Clear calibration")) WiiRemoteInput::ClearAccelCalibration(port);
  ImGui::EndDisabled();
}

void DrawAccelerometer(u32 port) {
  Heading("Accelerometer");
  f32 sdl[3]{}, kpad[3]{};
  if (WiiRemoteInput::ReadAccelDebug(port, sdl, kpad)) {
    ImGui::Text("KPAD acc: x %+.2f  y %+.2f  z %+.2f g", kpad[0], kpad[1], kpad[2]);
    Note("Flat, buttons up: (0, -1, 0). Sideways as a wheel: (1, 0, 0); z follows the turn.");
  } else {
    Note("No accelerometer data yet.");
  }
  const WiiRemoteInput::AccelOffset offset = WiiRemoteInput::ReadAccelOffset(port);
  // A valid offset of three zeros counts as none: it corrects nothing, so there is nothing to
  // clear or to show.
  const bool hasOffset = offset.valid && (offset.x != 0 || offset.y != 0 || offset.z != 0);
  DrawCalibrationButton(port, hasOffset);
  // A message from the calibration takes precedence over the stored numbers; null means that there
  // is none.
  if (const char* message = WiiRemoteInput::AccelCalibrationMessage(port)) {
    // Passed as an argument and not as the format, so a percent sign in the message is printed as
    // it is.
    ImGui::TextWrapped("%s", message);
  } else if (hasOffset) {
    Note(fmt::format("Stored offset: x {:+.3f}  y {:+.3f}  z {:+.3f} g", offset.x, offset.y,
                     offset.z));
  } else {
    Note("No trim stored.");
  }
}

}  // namespace

void DrawWiiRemoteSettings(int selectedPort) {
  using WiiRemoteInput::Kind;
  // The port counts from 0 and the title adds 1. selectedPort must not be negative: the cast would
  // turn -1 into 4294967295.
  const u32 port = static_cast<u32>(selectedPort);
  DrawConnecting();
  ImGui::Separator();
  const Kind kind = WiiRemoteInput::KindForPort(port);
  ImGui::Text("Port %u: %s", port + 1, WiiRemoteInput::KindLabel(kind));
  switch (kind) {
    // A Classic Controller hangs on a remote, so its buttons come first and the remote's
    // accelerometer follows.
    case Kind::WiiRemoteClassic: DrawClassicController(port); [[fallthrough]];
    case Kind::WiiRemote:
    case Kind::WiiRemoteNunchuk: DrawAccelerometer(port); break;
    case Kind::WiiUPro: DrawProController(port); break;
    case Kind::None: break;
  }
}

}  // namespace settings_overlay
