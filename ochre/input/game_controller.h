// The open gamepads and the ports they sit on.
//
// A controller's port is SDL's player index of its gamepad, so that everybody who asks SDL sees the
// same seats. All of it belongs to the thread that polls events.
#pragma once

#include <SDL3/SDL_gamepad.h>

#include <map>
#include <string>

#include "ochre/core/log.h"
#include "pad.h"

namespace ochre::input {

inline constexpr Module Log{"ochre::input"};

inline constexpr u16 kConsoleMaker = 0x057E;
inline constexpr u16 kGameCubeAdapter = 0x0337;
inline constexpr u16 kWiiUPro = 0x0330;
inline constexpr u16 kLaterGameCubePad = 0x2073;  // made for a console with other triggers

struct GameController {
  SDL_Gamepad* gamepad = nullptr;
  bool isGameCubeAdapter = false;  // one of the adapter's four ports
  bool rumbleStopQuirk = false;    // takes a stop only with one motor at its lowest
  u32 instanceId = 0;              // SDL's joystick id
  s32 playerIndex = -1;            // the port while SDL knows none
  std::string path;                // SDL's device path
  s32 connectSlot = -1;            // SDL's player index when it appeared
  bool hasRumble = false;
  PADDeadZones deadZones{};
  u16 vendorId = 0;
  u16 productId = 0;
  // Meaningless until mappingLoaded; see __PADLoadMapping.
  PADButtonMapping buttonMap[kPadButtonSlots]{};
  PADButtonMapping altButtonMap[kPadButtonSlots]{};
  PADAxisMapping axisMap[kPadAxisSlots]{};
  u16 rumbleLow = 32767;
  u16 rumbleHigh = 32767;
  bool mappingLoaded = false;
  std::string storedMapping;  // the mapping as it was loaded or saved last
  u8 ledColor[3] = {255, 255, 255};
  bool ledColorPending = true;  // the device does not show it yet
  bool hasRgbLed = false;
};

// By SDL's joystick id. A controller's index is its place in this order.
extern std::map<u32, GameController> g_GameControllers;

s32 player_index(const GameController& controller);
s32 player_index(u32 joystick);  // -1: not known, or without a port
void set_player_index(GameController& controller, s32 port);
void set_player_index(u32 joystick, s32 port);

// Null, or 0, when nobody sits there.
GameController* get_controller_for_player(u32 port);
u32 get_instance_for_player(u32 port);

u32 controller_count();
std::string controller_name(u32 joystick);
bool is_gamecube(u32 joystick);
bool controller_has_rumble(u32 joystick);
void controller_rumble(u32 joystick, u16 low, u16 high, u16 milliseconds);

bool is_later_gamecube_pad(const GameController& controller);

// The file of this name in the renderer's configuration folder; empty without such a folder.
std::string configuration_path(const std::string& name);

}  // namespace ochre::input

// Null above the count.
ochre::input::GameController* __PADGetControllerForIndex(u32 index);
