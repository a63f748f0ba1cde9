/*
 * Turns a binding code into a label short enough for a key cap. Mouse buttons and a few special
 * keys have fixed names. Other keys are asked from SDL in the player's layout, with the bindings'
 * own name as the last resort.
 */
#include <SDL3/SDL_keyboard.h>

#include <string_view>

#include "input/key_bindings.h"
#include "overlay/key_icons.h"
#include "platform/language.h"

namespace {

struct ShortName {
  SDL_Scancode key;
  const char* name;
};
// Left and right Shift, Ctrl and Win share a name, so the label doesn't tell them apart; the two
// Alt keys differ.
constexpr ShortName kShortNames[] = {
    {SDL_SCANCODE_RETURN, "Enter"}, {SDL_SCANCODE_ESCAPE, "Esc"},  {SDL_SCANCODE_LSHIFT, "Shift"},
    {SDL_SCANCODE_RSHIFT, "Shift"}, {SDL_SCANCODE_LCTRL, "Ctrl"},  {SDL_SCANCODE_RCTRL, "Ctrl"},
    {SDL_SCANCODE_LALT, "Alt"},     {SDL_SCANCODE_RALT, "Alt Gr"}, {SDL_SCANCODE_TAB, "Tab"},
    {SDL_SCANCODE_LGUI, "Win"},     {SDL_SCANCODE_RGUI, "Win"},    {SDL_SCANCODE_UP, "\u2191"},
    {SDL_SCANCODE_DOWN, "\u2193"},  {SDL_SCANCODE_LEFT, "\u2190"}, {SDL_SCANCODE_RIGHT, "\u2192"}};

std::string MouseButtonLabel(u32 button) {
  // Buttons count from 1, so the empty first entry keeps index and number equal. Both lists must
  // stay equally long, as only the English one is checked.
  constexpr const char* kEnglish[] = {"", "L-Click", "M-Click", "R-Click", "Mouse 4", "Mouse 5"};
  constexpr const char* kSpanish[] = {"",          "Clic izq.", "Clic med.",
                                      "Clic der.", "Raton 4",   "Raton 5"};
  if (button >= std::size(kEnglish)) return "Mouse";
  return platform::UserReads("es") ? kSpanish[button] : kEnglish[button];
}

}  // namespace

std::string KelvaneKeyIcons::KeyLabel(u32 binding) {
  if (binding == 0) return "-";
  // The flag marks a mouse button, whose number is in the low byte: 3 there gives "R-Click".
  // Without the flag the code is a scancode.
  if ((binding & KelvaneKeyBindings::kMouseButton) != 0) return MouseButtonLabel(binding & 0xFF);
  const SDL_Scancode key = static_cast<SDL_Scancode>(binding);
  for (const ShortName& row : kShortNames) {
    if (row.key == key) return row.name;
  }
  // As the player's keyboard is labelled.
  std::string name = SDL_GetKeyName(SDL_GetKeyFromScancode(key, SDL_KMOD_NONE, false));
  if (name.empty()) name = KelvaneKeyBindings::BindingName(binding);
  constexpr std::string_view kKeypad = "Keypad ";
  // "Keypad 7" becomes "Num 7".
  return name.starts_with(kKeypad) ? "Num " + name.substr(kKeypad.size()) : name;
}
