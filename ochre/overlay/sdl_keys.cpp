/*
 * Translates an SDL key into ImGui's, and the first match wins. KeyOf looks for the key's place in
 * one table, then for its print in another, and last in runs of keys that are computed instead of
 * listed. Keys matched by place keep their meaning on every keyboard layout, whereas letters,
 * digits and punctuation follow the layout.
 */
#include "ochre/overlay/sdl_keys.h"

namespace ochre::imgui {
namespace {

struct Place {
  SDL_Scancode place;
  ImGuiKey key;
};
// The keypad's 0 needs a row of its own: SDL counts it after the 9, ImGui before the 1. The other
// nine digits are a range in KeyOf.
constexpr Place kPlaces[] = {
    {SDL_SCANCODE_TAB, ImGuiKey_Tab},
    {SDL_SCANCODE_LEFT, ImGuiKey_LeftArrow},
    {SDL_SCANCODE_RIGHT, ImGuiKey_RightArrow},
    {SDL_SCANCODE_UP, ImGuiKey_UpArrow},
    {SDL_SCANCODE_DOWN, ImGuiKey_DownArrow},
    {SDL_SCANCODE_PAGEUP, ImGuiKey_PageUp},
    {SDL_SCANCODE_PAGEDOWN, ImGuiKey_PageDown},
    {SDL_SCANCODE_HOME, ImGuiKey_Home},
    {SDL_SCANCODE_END, ImGuiKey_End},
    {SDL_SCANCODE_INSERT, ImGuiKey_Insert},
    {SDL_SCANCODE_DELETE, ImGuiKey_Delete},
    {SDL_SCANCODE_BACKSPACE, ImGuiKey_Backspace},
    {SDL_SCANCODE_SPACE, ImGuiKey_Space},
    {SDL_SCANCODE_RETURN, ImGuiKey_Enter},
    {SDL_SCANCODE_ESCAPE, ImGuiKey_Escape},
    {SDL_SCANCODE_CAPSLOCK, ImGuiKey_CapsLock},
    {SDL_SCANCODE_SCROLLLOCK, ImGuiKey_ScrollLock},
    {SDL_SCANCODE_NUMLOCKCLEAR, ImGuiKey_NumLock},
    {SDL_SCANCODE_PRINTSCREEN, ImGuiKey_PrintScreen},
    {SDL_SCANCODE_PAUSE, ImGuiKey_Pause},
    {SDL_SCANCODE_LCTRL, ImGuiKey_LeftCtrl},
    {SDL_SCANCODE_LSHIFT, ImGuiKey_LeftShift},
    {SDL_SCANCODE_LALT, ImGuiKey_LeftAlt},
    {SDL_SCANCODE_LGUI, ImGuiKey_LeftSuper},
    {SDL_SCANCODE_RCTRL, ImGuiKey_RightCtrl},
    {SDL_SCANCODE_RSHIFT, ImGuiKey_RightShift},
    {SDL_SCANCODE_RALT, ImGuiKey_RightAlt},
    {SDL_SCANCODE_RGUI, ImGuiKey_RightSuper},
    {SDL_SCANCODE_APPLICATION, ImGuiKey_Menu},
    {SDL_SCANCODE_KP_0, ImGuiKey_Keypad0},
    {SDL_SCANCODE_KP_PERIOD, ImGuiKey_KeypadDecimal},
    {SDL_SCANCODE_KP_DIVIDE, ImGuiKey_KeypadDivide},
    {SDL_SCANCODE_KP_MULTIPLY, ImGuiKey_KeypadMultiply},
    {SDL_SCANCODE_KP_MINUS, ImGuiKey_KeypadSubtract},
    {SDL_SCANCODE_KP_PLUS, ImGuiKey_KeypadAdd},
    {SDL_SCANCODE_KP_ENTER, ImGuiKey_KeypadEnter},
    {SDL_SCANCODE_KP_EQUALS, ImGuiKey_KeypadEqual},
};

struct Print {
  SDL_Keycode print;
  ImGuiKey key;
};
constexpr Print kPrints[] = {
    {SDLK_APOSTROPHE, ImGuiKey_Apostrophe}, {SDLK_COMMA, ImGuiKey_Comma},
    {SDLK_MINUS, ImGuiKey_Minus},           {SDLK_PERIOD, ImGuiKey_Period},
    {SDLK_SLASH, ImGuiKey_Slash},           {SDLK_SEMICOLON, ImGuiKey_Semicolon},
    {SDLK_EQUALS, ImGuiKey_Equal},          {SDLK_LEFTBRACKET, ImGuiKey_LeftBracket},
    {SDLK_BACKSLASH, ImGuiKey_Backslash},   {SDLK_RIGHTBRACKET, ImGuiKey_RightBracket},
    {SDLK_GRAVE, ImGuiKey_GraveAccent},
};

// Both enumerations count these keys in the same order.
template <class T>
ImGuiKey InRange(T value, T first, T last, ImGuiKey key) {
  // Carries the distance from `first` over to `key`: SDL_SCANCODE_KP_3 is 2 past KP_1, which gives
  // ImGuiKey_Keypad3. The subtraction happens only when `value` is at least `first`, so unsigned
  // keycodes can't wrap around.
  return value >= first && value <= last
             ? static_cast<ImGuiKey>(key + static_cast<int>(value - first))
             : ImGuiKey_None;
}

}  // namespace

ImGuiKey KeyOf(SDL_Keycode key, SDL_Scancode place) {
  for (const Place& row : kPlaces) {
    if (row.place == place) return row.key;
  }
  for (const Print& row : kPrints) {
    if (row.print == key) return row.key;
  }
  // On a French keyboard the key right of Tab prints A. Its place is in none of the tables, so its
  // keycode decides and gives ImGuiKey_A. The function keys take two ranges because SDL's
  // scancodes for F12 and F13 aren't adjacent.
  const ImGuiKey ranges[] = {
      InRange<int>(place, SDL_SCANCODE_KP_1, SDL_SCANCODE_KP_9, ImGuiKey_Keypad1),
      InRange<int>(place, SDL_SCANCODE_F1, SDL_SCANCODE_F12, ImGuiKey_F1),
      InRange<int>(place, SDL_SCANCODE_F13, SDL_SCANCODE_F24, ImGuiKey_F13),
      InRange<u32>(key, SDLK_0, SDLK_9, ImGuiKey_0),
      InRange<u32>(key, SDLK_A, SDLK_Z, ImGuiKey_A),
  };
  for (const ImGuiKey found : ranges) {
    if (found != ImGuiKey_None) return found;
  }
  // ImGui's key events ignore this value, so the caller may pass it on.
  return ImGuiKey_None;
}

}  // namespace ochre::imgui
