/*
 * Connects ImGui to SDL's input, clipboard, cursors and clock. Between StartPlatform and
 * StopPlatform, FeedEvent passes events on to ImGui's queue as they come, and BeginPlatformFrame
 * adds once per frame what is polled: the elapsed time and the controller's state. It has to run
 * before ImGui::NewFrame, which uses that time and takes in the queued input. The functions share
 * g_platform, which owns the clipboard text and the cursors until StopPlatform frees them.
 */
#include "ochre/overlay/sdl_platform.h"

#include <SDL3/SDL.h>
#include <imgui.h>

#include <algorithm>
#include <array>

#include "ochre/overlay/sdl_keys.h"
#include "platform/types.h"

namespace ochre::imgui {
namespace {

struct PlatformState {
  SDL_Window* window = nullptr;
  u64 lastFrame = 0;  // SDL's nanoseconds
  char* clipboard = nullptr;
  std::array<SDL_Cursor*, ImGuiMouseCursor_COUNT> cursors{};
};
PlatformState g_platform;

// Indexed by ImGuiMouseCursor, so the order must follow that enumeration.
constexpr std::array<SDL_SystemCursor, ImGuiMouseCursor_COUNT> kCursors = {
    SDL_SYSTEM_CURSOR_DEFAULT,     SDL_SYSTEM_CURSOR_TEXT,      SDL_SYSTEM_CURSOR_MOVE,
    SDL_SYSTEM_CURSOR_NS_RESIZE,   SDL_SYSTEM_CURSOR_EW_RESIZE, SDL_SYSTEM_CURSOR_NESW_RESIZE,
    SDL_SYSTEM_CURSOR_NWSE_RESIZE, SDL_SYSTEM_CURSOR_POINTER,   SDL_SYSTEM_CURSOR_NOT_ALLOWED};

const char* GetClipboard(void*) {
  // ImGui only borrows the text, so it is kept until the next call or StopPlatform. On the first
  // call there is none yet, and freeing null does nothing.
  SDL_free(g_platform.clipboard);
  g_platform.clipboard = SDL_GetClipboardText();
  return g_platform.clipboard;
}

void SetClipboard(void*, const char* text) { SDL_SetClipboardText(text); }

// SDL counts left, middle, right from 1, ImGui left, right, middle from 0, so a subtraction
// wouldn't do. Other buttons give -1, which FeedEvent drops.
int MouseButtonOf(u8 button) {
  switch (button) {
    case SDL_BUTTON_LEFT: return 0;
    case SDL_BUTTON_RIGHT: return 1;
    case SDL_BUTTON_MIDDLE: return 2;
    case SDL_BUTTON_X1: return 3;
    case SDL_BUTTON_X2: return 4;
    default: return -1;
  }
}

void FeedKey(const SDL_KeyboardEvent& event) {
  ImGuiIO& io = ImGui::GetIO();
  // The modifiers go first, so that a shortcut such as Ctrl+C finds Ctrl already down. They come
  // from the state in the event, which also holds when the modifier's own key event never arrived.
  io.AddKeyEvent(ImGuiMod_Ctrl, (event.mod & SDL_KMOD_CTRL) != 0);
  io.AddKeyEvent(ImGuiMod_Shift, (event.mod & SDL_KMOD_SHIFT) != 0);
  io.AddKeyEvent(ImGuiMod_Alt, (event.mod & SDL_KMOD_ALT) != 0);
  io.AddKeyEvent(ImGuiMod_Super, (event.mod & SDL_KMOD_GUI) != 0);
  io.AddKeyEvent(KeyOf(event.key, event.scancode), event.down);
}

// Only while a window of ours is under the pointer: the game has its own ideas about the cursor.
void UpdateCursor() {
  const ImGuiIO& io = ImGui::GetIO();
  if (!io.WantCaptureMouse || (io.ConfigFlags & ImGuiConfigFlags_NoMouseCursorChange) != 0) return;
  const ImGuiMouseCursor wanted = ImGui::GetMouseCursor();
  // This value is negative and must not become an index below.
  if (wanted == ImGuiMouseCursor_None) return;
  SDL_Cursor*& cursor = g_platform.cursors[static_cast<size_t>(wanted)];
  // Made when first wanted, then kept for later frames.
  if (cursor == nullptr) cursor = SDL_CreateSystemCursor(kCursors[static_cast<size_t>(wanted)]);
  SDL_SetCursor(cursor);
}

void UpdateTextInput() {
  const bool wanted = ImGui::GetIO().WantTextInput;
  // SDL is called only when the wish changes, not in each frame.
  if (wanted == SDL_TextInputActive(g_platform.window)) return;
  if (wanted) {
    SDL_StartTextInput(g_platform.window);
  } else {
    SDL_StopTextInput(g_platform.window);
  }
}

// The first controller that the game has opened also steers the overlay.
SDL_Gamepad* FindGamepad() {
  int count = 0;
  SDL_JoystickID* ids = SDL_GetGamepads(&count);
  SDL_Gamepad* gamepad = nullptr;
  // SDL_GetGamepadFromID gives null for a controller that isn't open, and the loop goes on to the
  // next.
  for (int i = 0; i < count && gamepad == nullptr; ++i) gamepad = SDL_GetGamepadFromID(ids[i]);
  SDL_free(ids);
  return gamepad;
}

void FeedGamepad() {
  ImGuiIO& io = ImGui::GetIO();
  SDL_Gamepad* gamepad = FindGamepad();
  // Cleared in each frame, so that the flag goes away with the controller.
  io.BackendFlags &= ~ImGuiBackendFlags_HasGamepad;
  if (gamepad == nullptr) return;
  io.BackendFlags |= ImGuiBackendFlags_HasGamepad;
  for (const PadButton& button : kPadButtons)
    io.AddKeyEvent(button.key, SDL_GetGamepadButton(gamepad, button.button));
  for (const PadAxis& axis : kPadAxes) {
    const f32 range = static_cast<f32>(axis.full - axis.rest);
    const f32 value = static_cast<f32>(SDL_GetGamepadAxis(gamepad, axis.axis) - axis.rest) / range;
    // A stick at rest or pushed the other way gives a value below 0, hence the clamp. The key
    // counts as pressed above 0.1, for a stick from a raw value of 10477 on.
    io.AddKeyAnalogEvent(axis.key, value > 0.1f, std::clamp(value, 0.0f, 1.0f));
  }
}

}  // namespace

void StartPlatform(SDL_Window* window) {
  g_platform.window = window;
  ImGuiIO& io = ImGui::GetIO();
  io.BackendPlatformName = "ochre_sdl3";
  io.BackendFlags |= ImGuiBackendFlags_HasMouseCursors;
  io.GetClipboardTextFn = GetClipboard;
  io.SetClipboardTextFn = SetClipboard;
}

void StopPlatform() {
  for (SDL_Cursor* cursor : g_platform.cursors) {
    if (cursor != nullptr) SDL_DestroyCursor(cursor);
  }
  SDL_free(g_platform.clipboard);
  // This also sets `lastFrame` to 0, so a new start has a first frame again.
  g_platform = {};
}

void FeedEvent(const SDL_Event& event) {
  ImGuiIO& io = ImGui::GetIO();
  switch (event.type) {
    case SDL_EVENT_MOUSE_MOTION:
      io.AddMouseSourceEvent(event.motion.which == SDL_TOUCH_MOUSEID ? ImGuiMouseSource_TouchScreen
                                                                     : ImGuiMouseSource_Mouse);
      io.AddMousePosEvent(event.motion.x, event.motion.y);
      break;
    // SDL and ImGui count sideways scrolling in opposite directions.
    case SDL_EVENT_MOUSE_WHEEL: io.AddMouseWheelEvent(-event.wheel.x, event.wheel.y); break;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
      if (const int button = MouseButtonOf(event.button.button); button >= 0) {
        io.AddMouseButtonEvent(button, event.button.down);
      }
      break;
    case SDL_EVENT_TEXT_INPUT: io.AddInputCharactersUTF8(event.text.text); break;
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP: FeedKey(event.key); break;
    // ImGui takes this position to mean that there is no mouse, so nothing stays hovered.
    case SDL_EVENT_WINDOW_MOUSE_LEAVE: io.AddMousePosEvent(-FLT_MAX, -FLT_MAX); break;
    case SDL_EVENT_WINDOW_FOCUS_GAINED: io.AddFocusEvent(true); break;
    case SDL_EVENT_WINDOW_FOCUS_LOST: io.AddFocusEvent(false); break;
    default: break;
  }
}

void BeginPlatformFrame() {
  const u64 now = SDL_GetTicksNS();
  // In the first frame this would be all the time since SDL started, so 1/60 s is used instead.
  const f64 elapsed = static_cast<f64>(now - g_platform.lastFrame) / 1e9;
  // ImGui refuses a frame that took no time.
  ImGui::GetIO().DeltaTime =
      g_platform.lastFrame == 0 ? 1.0f / 60 : std::max(static_cast<f32>(elapsed), 1e-6f);
  g_platform.lastFrame = now;
  // NewFrame is yet to come, so these two act on what ImGui wanted in the frame before.
  UpdateTextInput();
  UpdateCursor();
  FeedGamepad();
}

}  // namespace ochre::imgui
