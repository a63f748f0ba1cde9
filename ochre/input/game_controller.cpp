/*
 * Keeps the open gamepads in one table under SDL's joystick ids and sees to it that each gets a
 * port while there are free ones. Adding or refreshing a controller first settles its own port and
 * then runs AssignPorts over the whole table, because a preference may move others too; removing
 * one runs only the second step. A port is read from SDL first and from the controller's own copy
 * when SDL has none. The seats noted by initialize are used up as the gamepads are opened.
 * Everything works on the same unlocked globals.
 */
#include "ochre/input/game_controller.h"

#include <SDL3/SDL_error.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_stdinc.h>

#include <string_view>
#include <utility>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/input/controller_mapping.h"
#include "ochre/input/input.h"
#include "ochre/input/key_bindings.h"
#include "ochre/input/port_preferences.h"

namespace ochre::input {

// Map entries do not move when others come or go. AssignPorts and add_controller keep pointers and
// references to them and rely on that.
std::map<u32, GameController> g_GameControllers;

namespace {

// The seats of the gamepads that were connected when the layer started, until they are opened.
std::map<u32, s32> g_connectSlots;

struct {
  f32 x = 0, y = 0;
} g_MouseStatus;

// SDL returns null for a string it does not have, and a std::string must not be built from null.
std::string Text(const char* text) { return text != nullptr ? text : ""; }

// The fallback is the answer when the gamepad lacks the property: Describe assumes rumble but no
// coloured light.
bool HasProperty(SDL_Gamepad* gamepad, const char* name, bool fallback) {
  return SDL_GetBooleanProperty(SDL_GetGamepadProperties(gamepad), name, fallback);
}

// Taking the entry out makes a noted seat count once. A noted -1 is returned as it is, without
// asking SDL again.
s32 TakeConnectSlot(u32 joystick, SDL_Gamepad* gamepad) {
  const auto known = g_connectSlots.extract(joystick);
  return known.empty() ? SDL_GetGamepadPlayerIndex(gamepad) : known.mapped();
}

GameController Describe(u32 joystick, SDL_Gamepad* gamepad) {
  GameController controller;
  controller.gamepad = gamepad;
  controller.instanceId = joystick;
  controller.vendorId = SDL_GetGamepadVendor(gamepad);
  controller.productId = SDL_GetGamepadProduct(gamepad);
  controller.isGameCubeAdapter =
      controller.vendorId == kConsoleMaker && controller.productId == kGameCubeAdapter;
  controller.path = Text(SDL_GetGamepadPath(gamepad));
  controller.connectSlot = TakeConnectSlot(joystick, gamepad);
  controller.rumbleStopQuirk =
      controller.isGameCubeAdapter && Text(SDL_GetGamepadSerial(gamepad)) == "GCP+";
  // Comes after the ids and the adapter flag, since default_dead_zones gets the controller itself
  // and can only judge by what is filled in.
  controller.deadZones = default_dead_zones(controller);
  controller.hasRumble = HasProperty(gamepad, SDL_PROP_GAMEPAD_CAP_RUMBLE_BOOLEAN, true);
  controller.hasRgbLed = HasProperty(gamepad, SDL_PROP_GAMEPAD_CAP_RGB_LED_BOOLEAN, false);
  return controller;
}

// The asking controller is left out, or its own present seat would count as taken.
bool IsPortTaken(s32 port, const GameController& asking) {
  for (const auto& [id, other] : g_GameControllers) {
    if (other.gamepad != asking.gamepad && player_index(other) == port) return true;
  }
  return false;
}

// Gives the lowest free port. If port 0 is taken and port 1 has a preference, a respectful search
// ends at 2. On false the controller is unchanged.
bool ensure_player_index(GameController& controller, bool respectPreferences) {
  for (u32 port = 0; port < kPadPorts; ++port) {
    if (respectPreferences && has_port_preference(port)) continue;
    if (IsPortTaken(static_cast<s32>(port), controller)) continue;
    set_player_index(controller, static_cast<s32>(port));
    return true;
  }
  return false;
}

// SDL gives most gamepads a seat by itself.
void SettlePort(GameController& controller) {
  const s32 given = SDL_GetGamepadPlayerIndex(controller.gamepad);
  if (given >= 0) {
    // The copy keeps the port known should SDL later report none.
    controller.playerIndex = given;
  } else if (controller.playerIndex < 0 && !ensure_player_index(controller, true)) {
    // A port with a preference is taken only when no other is free. If this fails too, the
    // controller stays without a port.
    ensure_player_index(controller, false);
  }
}

// Whoever loses his port to a stronger claim gets one that is kept for nobody.
void AssignPorts() {
  // Noted before the preferences apply, because afterwards a controller that lost its port looks
  // like one that never had any. Only the losers are seated again below.
  std::vector<GameController*> seated;
  for (auto& [id, controller] : g_GameControllers) {
    if (player_index(controller) >= 0) seated.push_back(&controller);
  }
  apply_port_preferences();
  for (GameController* controller : seated) {
    if (player_index(*controller) < 0) ensure_player_index(*controller, true);
  }
}

const GameController* Find(u32 joystick) {
  const auto found = g_GameControllers.find(joystick);
  return found != g_GameControllers.end() ? &found->second : nullptr;
}

}  // namespace

void initialize() {
  if (!SDL_InitSubSystem(SDL_INIT_JOYSTICK | SDL_INIT_HAPTIC | SDL_INIT_GAMEPAD)) {
    Log.fatal("Failed to initialize SDL subsystems: {}", SDL_GetError());
  }
  int count = 0;
  SDL_JoystickID* ids = SDL_GetGamepads(&count);
  for (int i = 0; i < count; ++i) {
    // Noted before any gamepad is opened here, so Describe can still tell the seat each had at the
    // start.
    g_connectSlots[ids[i]] = SDL_GetGamepadPlayerIndexForID(ids[i]);
  }
  SDL_free(ids);
}

void shutdown() {
  for (const auto& [id, controller] : g_GameControllers) {
    // The motors stop before the table is cleared, since controller_rumble looks the gamepad up in
    // it and applies the quirk for stopping.
    if (controller.hasRumble) controller_rumble(id, 0, 0, 0);
  }
  // SDL closes the gamepads when it ends, and a new start reads its files anew.
  g_GameControllers.clear();
  g_connectSlots.clear();
  forget_port_preferences();
  forget_key_bindings();
}

s32 add_controller(u32 joystick) {
  // A second announcement of the same gamepad must not open it again: SDL counts the openings, and
  // remove_controller closes just once.
  if (g_GameControllers.contains(joystick)) return static_cast<s32>(joystick);
  SDL_Gamepad* gamepad = SDL_OpenGamepad(joystick);
  if (gamepad == nullptr) return -1;
  // No controller, though it claims to be one.
  if (SDL_GetGamepadVendor(gamepad) == 0x05AC && SDL_GetGamepadProduct(gamepad) == 0x0003) {
    SDL_CloseGamepad(gamepad);
    return -1;
  }
  const u32 key = SDL_GetJoystickID(SDL_GetGamepadJoystick(gamepad));
  GameController& controller =
      g_GameControllers.emplace(key, Describe(joystick, gamepad)).first->second;
  // The controller must be in the table and settled first. AssignPorts then sees it as seated and
  // finds it another port if a preference displaces it.
  SettlePort(controller);
  AssignPorts();
  return static_cast<s32>(key);
}

void remove_controller(u32 joystick) {
  g_connectSlots.erase(joystick);
  // Out of the table before it is closed, so that AssignPorts never asks SDL about a closed
  // gamepad. The extracted node keeps the handle for the call below.
  const auto removed = g_GameControllers.extract(joystick);
  if (removed.empty()) return;
  SDL_CloseGamepad(removed.mapped().gamepad);
  AssignPorts();
}

bool refresh_controller(u32 joystick) {
  const auto found = g_GameControllers.find(joystick);
  if (found == g_GameControllers.end()) return false;
  // The next one who needs the mapping loads it again; nothing is read here.
  found->second.mappingLoaded = false;
  SettlePort(found->second);
  AssignPorts();
  return true;
}

void set_mouse_scroll(f32 x, f32 y) { g_MouseStatus = {x, y}; }
// Reading does not reset the movement; it stays until the next set_mouse_scroll.
void get_mouse_scroll(f32* x, f32* y) {
  *x = g_MouseStatus.x;
  *y = g_MouseStatus.y;
}

s32 player_index(const GameController& controller) {
  const s32 given = SDL_GetGamepadPlayerIndex(controller.gamepad);
  return given >= 0 ? given : controller.playerIndex;
}

s32 player_index(u32 joystick) {
  const GameController* controller = Find(joystick);
  return controller != nullptr ? player_index(*controller) : -1;
}

// Both places are written, because player_index falls back on the copy when SDL has no seat. A
// port of -1 therefore has to clear both.
void set_player_index(GameController& controller, s32 port) {
  SDL_SetGamepadPlayerIndex(controller.gamepad, port);
  controller.playerIndex = port;
}

void set_player_index(u32 joystick, s32 port) {
  const auto found = g_GameControllers.find(joystick);
  if (found != g_GameControllers.end()) set_player_index(found->second, port);
}

GameController* get_controller_for_player(u32 port) {
  for (auto& [id, controller] : g_GameControllers) {
    const s32 seat = player_index(controller);
    // The sign is tested before the cast, which would turn -1 into 4294967295. If two share a
    // port, the lower joystick id wins.
    if (seat >= 0 && static_cast<u32>(seat) == port) return &controller;
  }
  return nullptr;
}

u32 get_instance_for_player(u32 port) {
  const GameController* controller = get_controller_for_player(port);
  return controller != nullptr ? controller->instanceId : 0;
}

u32 controller_count() { return static_cast<u32>(g_GameControllers.size()); }

std::string controller_name(u32 joystick) {
  const GameController* controller = Find(joystick);
  return controller != nullptr ? Text(SDL_GetGamepadName(controller->gamepad)) : "";
}

bool is_gamecube(u32 joystick) {
  const GameController* controller = Find(joystick);
  return controller != nullptr && controller->isGameCubeAdapter;
}

bool controller_has_rumble(u32 joystick) {
  const GameController* controller = Find(joystick);
  return controller != nullptr && controller->hasRumble;
}

void controller_rumble(u32 joystick, u16 low, u16 high, u16 milliseconds) {
  const GameController* controller = Find(joystick);
  if (controller == nullptr) return;
  // A stop of 0, 0 goes out as 0, 1 to these devices; other strengths pass unchanged.
  if (controller->rumbleStopQuirk && low == 0 && high == 0) high = 1;
  SDL_RumbleGamepad(controller->gamepad, low, high, milliseconds);
}

bool is_later_gamecube_pad(const GameController& controller) {
  return SDL_GetGamepadType(controller.gamepad) == SDL_GAMEPAD_TYPE_NINTENDO_SWITCH_PRO &&
         controller.productId == kLaterGameCubePad;
}

// A folder "cfg" and the name "a.dat" give "cfg/a.dat"; a folder that already ends in either kind
// of slash gets no second one.
std::string configuration_path(const std::string& name) {
  if (g_config.configPath == nullptr) return "";
  std::string path = g_config.configPath;
  if (!path.ends_with('/') && !path.ends_with('\\')) path += '/';
  return path + name;
}

}  // namespace ochre::input
