// The console interface's view of controllers and their ports.
#include <iterator>

#include "ochre/input/game_controller.h"
#include "ochre/input/port_preferences.h"

using namespace ochre::input;

GameController* __PADGetControllerForIndex(u32 index) {
  // The check has to come first, because stepping an iterator beyond the end is undefined. An
  // index is a place in the order of g_GameControllers, not a lasting name: it can shift when a
  // controller goes away.
  if (index >= controller_count()) return nullptr;
  return &std::next(g_GameControllers.begin(), index)->second;
}

u32 PADCount() { return controller_count(); }

const char* PADGetNameForControllerIndex(u32 index) {
  const GameController* controller = __PADGetControllerForIndex(index);
  return controller != nullptr ? SDL_GetGamepadName(controller->gamepad) : nullptr;
}

SDL_Gamepad* PADGetSDLGamepadForIndex(u32 index) {
  const GameController* controller = __PADGetControllerForIndex(index);
  return controller != nullptr ? controller->gamepad : nullptr;
}

const char* PADGetName(s32 port) {
  const GameController* controller = get_controller_for_player(static_cast<u32>(port));
  return controller != nullptr ? SDL_GetGamepadName(controller->gamepad) : nullptr;
}

// The inverse of __PADGetControllerForIndex: it walks the same order and compares addresses. An
// empty port yields a null pointer, which equals no entry, so the answer is -1.
s32 PADGetIndexForPort(s32 port) {
  const GameController* controller = get_controller_for_player(static_cast<u32>(port));
  s32 index = 0;
  for (const auto& [id, other] : g_GameControllers) {
    if (&other == controller) return index;
    ++index;
  }
  return -1;
}

void PADSetPortForIndex(u32 index, u32 port) {
  GameController* controller = __PADGetControllerForIndex(index);
  if (controller == nullptr || port >= kPadPorts) return;
  const s32 oldPort = player_index(*controller);
  // The holder must be looked up before the controller is seated. Moving a pad from port 1 to port
  // 0 unseats the holder of port 0, saves port 1 as left empty and port 0 as owned. The unseated
  // holder does not inherit port 1.
  GameController* holder = get_controller_for_player(port);
  if (holder != nullptr && holder != controller) set_player_index(*holder, -1);
  if (oldPort >= 0 && static_cast<u32>(oldPort) != port) {
    persist_controller_for_player(static_cast<u32>(oldPort), nullptr);
  }
  set_player_index(*controller, static_cast<s32>(port));
  persist_controller_for_player(port, controller);
}

void PADClearPort(s32 port) {
  // Saved even if nobody sits there, so that the port stays empty in later runs too.
  persist_controller_for_player(static_cast<u32>(port), nullptr);
  if (GameController* controller = get_controller_for_player(static_cast<u32>(port))) {
    set_player_index(*controller, -1);
  }
}
