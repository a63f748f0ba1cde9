// Reads the four ports: controllers through their mappings, or the keys that stand in for them.
#include <SDL3/SDL_keyboard.h>
#include <SDL3/SDL_mouse.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <span>
#include <utility>

#include "ochre/input/controller_mapping.h"
#include "ochre/input/key_bindings.h"

namespace ochre::input {
namespace {

// The largest positive value of an SDL axis. Results are cut to it, since the negative end goes
// one further, to -32768.
constexpr s32 kFull = 32767;
// On the trigger's scale of 0 to 255. Up to and including 30 a trigger counts as let go.
constexpr u8 kTriggerAtRest = 30;

// ---- What is held back after a block ends

std::atomic<bool> g_blockPAD{false};
// PADBlockInput asks through this flag, and the first PADRead after the block consumes it.
std::atomic<bool> g_suppressHeldOnRead{false};

// What was still held on a port when the block ended. Each part stays hidden from the game until
// the player lets go of it once.
struct Suppressed {
  u16 buttons = 0;
  bool leftTrigger = false;
  bool rightTrigger = false;
};
Suppressed g_suppressed[kPadPorts];

void SuppressTrigger(u8& trigger, bool& suppressed) {
  // The mark can only be dropped here, never set. Once the trigger has been at 30 or below, the
  // next pull gets through.
  suppressed = suppressed && trigger > kTriggerAtRest;
  if (suppressed) trigger = 0;
}

void ClearForBlock(PADStatus& status) {
  const s8 err = status.err;
  // The error code tells whether the port is in use, and the extra buttons are reported despite
  // the block; the rest is wiped.
  const u32 extraButtons = status.extraButtons;
  status = {};
  status.err = err;
  status.extraButtons = extraButtons;
}

void HoldBack(PADStatus& status, Suppressed& suppressed, bool blockJustEnded) {
  if (blockJustEnded) {
    suppressed.leftTrigger |= status.leftTrigger > kTriggerAtRest;
    suppressed.rightTrigger |= status.rightTrigger > kTriggerAtRest;
    // Taken from the unfiltered state, before anything is hidden below.
    suppressed.buttons = status.buttonBits;
  }
  // A button that is up loses its mark. With 0x0300 held at the end of the block, a read of 0x0100
  // leaves only 0x0100 marked; if 0x0300 comes next, 0x0200 counts as a new press and passes.
  suppressed.buttons &= status.buttonBits;
  status.buttonBits &= static_cast<u16>(~suppressed.buttons);
  SuppressTrigger(status.leftTrigger, suppressed.leftTrigger);
  SuppressTrigger(status.rightTrigger, suppressed.rightTrigger);
}

// ---- Keyboard and mouse

struct Keys {
  std::span<const bool> keyboard;
  SDL_MouseButtonFlags mouse;

  bool IsHeld(s32 key) const {
    if (key >= 0)
      return static_cast<size_t>(key) < keyboard.size() && keyboard[static_cast<size_t>(key)];
    // Mouse buttons are the keys -2 to -6, which select bits 0 to 4 of SDL's mask: -3 tests bit 1,
    // the middle button. Key -1 matches nothing.
    return key <= -2 && key >= -6 && (mouse >> (-key - 2) & 1) != 0;
  }
};

Keys ReadKeys() {
  int count = 0;
  const bool* state = SDL_GetKeyboardState(&count);
  return {{state, static_cast<size_t>(count)}, SDL_GetMouseState(nullptr, nullptr)};
}

void ReadFromKeys(const PortKeys& bindings, const Keys& keys, PADStatus& status) {
  for (const PADKeyButtonBinding& binding : bindings.buttons) {
    if (keys.IsHeld(binding.key)) status.buttonBits |= binding.padButton;
  }
  // Kept as 0 or 1 for each axis, so two keys bound to one direction do not add up.
  s32 held[kPadAxisSlots] = {};
  for (const PADKeyAxisBinding& binding : bindings.axes) {
    if (binding.padAxis < kPadAxisSlots && keys.IsHeld(binding.key)) held[binding.padAxis] = 1;
  }
  const auto stick = [&](PadAxis positive, PadAxis negative) {
    // Opposite keys held together cancel out to 0; one alone gives 127 or -127.
    return static_cast<s8>(127 * (held[positive] - held[negative]));
  };
  status.mainStickX = stick(PAD_AXIS_LEFT_X_POS, PAD_AXIS_LEFT_X_NEG);
  status.mainStickY = stick(PAD_AXIS_LEFT_Y_POS, PAD_AXIS_LEFT_Y_NEG);
  status.cStickX = stick(PAD_AXIS_RIGHT_X_POS, PAD_AXIS_RIGHT_X_NEG);
  status.cStickY = stick(PAD_AXIS_RIGHT_Y_POS, PAD_AXIS_RIGHT_Y_NEG);
  status.leftTrigger = static_cast<u8>(255 * held[PAD_AXIS_TRIGGER_L]);
  status.rightTrigger = static_cast<u8>(255 * held[PAD_AXIS_TRIGGER_R]);
}

// ---- Controllers

s32 Axis(const GameController& controller, s32 axis) {
  return SDL_GetGamepadAxis(controller.gamepad, static_cast<SDL_GamepadAxis>(axis));
}

bool Button(const GameController& controller, s32 button) {
  return SDL_GetGamepadButton(controller.gamepad, static_cast<SDL_GamepadButton>(button));
}

bool IsHeld(const GameController& controller, u32 native) {
  if (native >> 16 != 1) {
    return native < SDL_GAMEPAD_BUTTON_COUNT && Button(controller, static_cast<s32>(native));
  }
  // A native value with 1 in its upper half describes an axis: bits 0 to 6 its number, bit 7 the
  // negative direction, bits 8 to 15 the threshold in percent. 0x13281 is axis 1, negative, at 50
  // percent, so it is held from -16384 onwards.
  const s32 axis = native & 0x7F;
  const s32 threshold = native >> 8 & 0xFF;
  if (axis >= SDL_GAMEPAD_AXIS_COUNT || threshold < 1 || threshold > 100) return false;
  const s32 value = (native & 0x80) != 0 ? -Axis(controller, axis) : Axis(controller, axis);
  return value > 0 && value * 100 >= threshold * kFull;
}

// SDL's own mapping of this pad misses its directions.
u16 ReadWiiUProDirections(const GameController& controller) {
  // Recognised by its name only. The directions are then read as raw joystick buttons, past SDL's
  // gamepad layer.
  const char* name = SDL_GetGamepadName(controller.gamepad);
  if (name == nullptr || std::strstr(name, "Wii U Pro Controller") == nullptr) return 0;
  constexpr struct {
    s32 raw;
    u16 padButton;
  } kDirections[] = {
      {11, PAD_BUTTON_UP}, {12, PAD_BUTTON_DOWN}, {13, PAD_BUTTON_LEFT}, {14, PAD_BUTTON_RIGHT}};
  SDL_Joystick* joystick = SDL_GetGamepadJoystick(controller.gamepad);
  u16 buttons = 0;
  for (const auto& direction : kDirections) {
    if (SDL_GetJoystickButton(joystick, direction.raw)) buttons |= direction.padButton;
  }
  return buttons;
}

// Buttons that the console's pad lacks, whatever the mapping says.
u32 ReadExtraButtons(const GameController& controller) {
  constexpr SDL_GamepadButton kExtraButtons[] = {
      SDL_GAMEPAD_BUTTON_BACK,          SDL_GAMEPAD_BUTTON_GUIDE,
      SDL_GAMEPAD_BUTTON_MISC1,         SDL_GAMEPAD_BUTTON_MISC2,
      SDL_GAMEPAD_BUTTON_MISC3,         SDL_GAMEPAD_BUTTON_MISC4,
      SDL_GAMEPAD_BUTTON_MISC5,         SDL_GAMEPAD_BUTTON_MISC6,
      SDL_GAMEPAD_BUTTON_RIGHT_PADDLE1, SDL_GAMEPAD_BUTTON_LEFT_PADDLE1,
      SDL_GAMEPAD_BUTTON_RIGHT_PADDLE2, SDL_GAMEPAD_BUTTON_LEFT_PADDLE2,
      SDL_GAMEPAD_BUTTON_RIGHT_STICK,   SDL_GAMEPAD_BUTTON_LEFT_STICK,
      SDL_GAMEPAD_BUTTON_TOUCHPAD};
  u32 bits = 0;
  // The position in the list decides the bit: BACK is bit 13, GUIDE bit 14, and so on up to
  // TOUCHPAD at bit 27. Reordering the list would change what callers see.
  u32 bit = 1u << 13;
  for (const SDL_GamepadButton button : kExtraButtons) {
    if (Button(controller, button)) bits |= bit;
    bit <<= 1;
  }
  return bits;
}

// 0 to 32767, how far the console's axis is deflected.
s32 ReadAxis(const GameController& controller, u16 padAxis) {
  const auto& slots = controller.axisMap;
  const auto slot =
      std::find_if(std::begin(slots), std::end(slots),
                   [&](const PADAxisMapping& each) { return each.padAxis == padAxis; });
  // An axis without a slot in the map reads as not deflected.
  if (slot == std::end(slots)) return 0;
  // A native axis of -1 marks a slot that is driven by a button, which is either fully on or off.
  if (slot->nativeAxis == -1) return Button(controller, slot->nativeButton) ? kFull : 0;
  const s32 value = Axis(controller, slot->nativeAxis);
  // Each slot covers one direction, so the opposite half of the native axis is cut to 0. For a
  // negative sign, -32768 would become 32768 and is cut to 32767.
  return std::clamp(slot->sign == 1 ? value : -value, 0, kFull);
}

s8 StickPart(const GameController& controller, PadAxis positive, PadAxis negative, u16 deadZone) {
  const s32 value = ReadAxis(controller, positive) - ReadAxis(controller, negative);
  // The dead zone applies to each axis by itself, and a value equal to it is still dead. Beyond it
  // the value is not rescaled, so it jumps from 0 to its true size.
  const bool isDead = controller.deadZones.deadZonesEnabled == 1 && std::abs(value) <= deadZone;
  // Dividing by 256 brings -32767 to 32767 into -127 to 127.
  return static_cast<s8>(isDead ? 0 : value / 256);
}

void ReadButtons(const GameController& controller, PADStatus& status, u16& buttonMapped) {
  status.buttonBits |= ReadWiiUProDirections(controller);
  for (const auto& slots : {std::span(controller.buttonMap), std::span(controller.altButtonMap)}) {
    for (const PADButtonMapping& slot : slots) {
      if (slot.nativeButton == PAD_NATIVE_NONE) continue;
      // Noted whether or not the button is down: ReadTrigger needs to know that a mapping exists,
      // not that it is used.
      buttonMapped |= slot.padButton;
      if (IsHeld(controller, slot.nativeButton)) status.buttonBits |= slot.padButton;
    }
  }
}

u8 ReadTrigger(const GameController& controller, PadAxis axis, PadButton button, bool isMapped,
               u16 threshold, u16& buttons) {
  s32 value = ReadAxis(controller, axis);
  const bool hasClick = controller.isGameCubeAdapter || is_later_gamecube_pad(controller);
  // With a button mapped to it, the trigger becomes digital, full or 0. Pads with a separate click
  // at the end of the trigger keep their analogue value beside the button.
  if (isMapped && !hasClick) value = (buttons & button) != 0 ? kFull : 0;
  // The other way round: without a mapped button, a pull beyond the threshold presses the button
  // as well.
  if (controller.deadZones.triggerEmulation == 1 && !isMapped && value > threshold) {
    buttons |= button;
  }
  // Shifting by 7 turns 0 to 32767 into 0 to 255.
  return static_cast<u8>(value >> 7);
}

void ReadFromController(GameController& controller, PADStatus& status) {
  // The maps and dead zones used below come from the mapping, so this has to happen first.
  if (!controller.mappingLoaded) __PADLoadMapping(controller);
  const PADDeadZones& zones = controller.deadZones;
  u16 buttonMapped = 0;
  // Must run before the triggers are read, since they depend on both buttonBits and buttonMapped.
  ReadButtons(controller, status, buttonMapped);
  status.extraButtons = ReadExtraButtons(controller);
  status.mainStickX =
      StickPart(controller, PAD_AXIS_LEFT_X_POS, PAD_AXIS_LEFT_X_NEG, zones.stickDeadZone);
  status.mainStickY =
      StickPart(controller, PAD_AXIS_LEFT_Y_POS, PAD_AXIS_LEFT_Y_NEG, zones.stickDeadZone);
  status.cStickX =
      StickPart(controller, PAD_AXIS_RIGHT_X_POS, PAD_AXIS_RIGHT_X_NEG, zones.cStickDeadZone);
  status.cStickY =
      StickPart(controller, PAD_AXIS_RIGHT_Y_POS, PAD_AXIS_RIGHT_Y_NEG, zones.cStickDeadZone);
  status.leftTrigger = ReadTrigger(controller, PAD_AXIS_TRIGGER_L, PAD_TRIGGER_L,
                                   (buttonMapped & PAD_TRIGGER_L) != 0, zones.leftTriggerThreshold,
                                   status.buttonBits);
  status.rightTrigger = ReadTrigger(controller, PAD_AXIS_TRIGGER_R, PAD_TRIGGER_R,
                                    (buttonMapped & PAD_TRIGGER_R) != 0,
                                    zones.rightTriggerThreshold, status.buttonBits);
  // The order of the two conditions matters: without an RGB light the exchange is not evaluated
  // and the mark stays.
  if (controller.hasRgbLed && std::exchange(controller.ledColorPending, false)) {
    const auto& color = controller.ledColor;
    SDL_SetGamepadLED(controller.gamepad, color[0], color[1], color[2]);
  }
}

}  // namespace
}  // namespace ochre::input

using namespace ochre::input;

u32 PADInit() {
  port_keys(0);
  return 1;
}
void PADSetSpec(u32) {}
void PADSetAnalogMode(u32) {}
u32 PADReset(u32) { return 1; }
u32 PADRecalibrate(u32) { return 1; }

u32 PADRead(PADStatus* status) {
  const Keys keys = ReadKeys();
  const bool blocked = g_blockPAD;
  // While the block lasts, the flag is not even looked at, so the request survives until the first
  // read without a block. That one read then applies it to all ports.
  const bool blockJustEnded = !blocked && g_suppressHeldOnRead.exchange(false);
  u32 canRumble = 0;
  for (u32 port = 0; port < kPadPorts; ++port) {
    PADStatus& each = status[port];
    each = {};
    GameController* controller = get_controller_for_player(port);
    const PortKeys& bindings = port_keys(port);
    if (controller == nullptr && bindings.active == 0) {
      each.err = -1;
      // An unused port forgets what was held back, so the next controller there starts fresh.
      g_suppressed[port] = {};
      continue;
    }
    // Active key bindings take precedence over a controller on the same port. Without keyboard
    // focus the port still counts as connected, but nothing is pressed.
    if (bindings.active != 0) {
      if (SDL_GetKeyboardFocus() != nullptr) ReadFromKeys(bindings, keys, each);
    } else {
      ReadFromController(*controller, each);
      // Port 0 is the highest bit, port 3 is 0x10000000.
      if (controller->hasRumble) canRumble |= 0x80000000u >> port;
    }
    if (blocked) {
      ClearForBlock(each);
    } else {
      HoldBack(each, g_suppressed[port], blockJustEnded);
    }
  }
  return canRumble;
}

void PADBlockInput(bool block) {
  // The request is made before the block is lifted, so a read on another thread that finds the
  // block gone also finds the request. Lifting a block that is not there asks for nothing.
  if (!block && g_blockPAD) g_suppressHeldOnRead = true;
  g_blockPAD = block;
}
