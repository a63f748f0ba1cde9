/*
 * Turns SDL's events into the state of the virtual remote, under kelvaneInputMutex. Key and button
 * events are offered to a waiting capture, then noted in the tables of what is held, from which
 * PublishKelvaneKeys works out the actions anew. Mouse motion feeds mouse look while that is
 * capturing, and otherwise becomes a pointer position within the picture. Losing the focus clears
 * what is held, since the releases may go to another window.
 */
#include "input/keyboard_mouse.h"

#include <SDL3/SDL_events.h>

#include <algorithm>
#include <iostream>

#include "config/user_config.h"
#include "input/host_cursor.h"
#include "input/input_blocked.h"
#include "input/key_bindings.h"
#include "input/mouse_look.h"
#include "input/virtual_remote.h"
#include "ochre.h"

namespace {

// All under kelvaneInputMutex.
u8 kelvaneKeys[SDL_SCANCODE_COUNT];  // 1: down
// Indexed by SDL's button number, which starts at 1; buttons from 8 on are ignored.
u8 kelvaneMouseButtons[8];
u32 kelvanePointerWindow = 0;  // the window that the mouse moved in last

bool IsTraced(u32 type) {
  return type == SDL_EVENT_WINDOW_FOCUS_GAINED || type == SDL_EVENT_WINDOW_FOCUS_LOST ||
         type == SDL_EVENT_KEY_DOWN || type == SDL_EVENT_KEY_UP || type == SDL_EVENT_MOUSE_MOTION;
}

void Trace(const SDL_Event& event) {
  static u32 traces = 0;
  // The limit holds for the whole run and keeps mouse motion from flooding the log.
  if (!IsTraced(event.type) || traces >= 64) return;
  ++traces;
  std::cerr << "[runtime] [kelvane-keyboard-host-event] type=" << event.type;
  if (event.type == SDL_EVENT_KEY_DOWN || event.type == SDL_EVENT_KEY_UP) {
    std::cerr << " scan=" << event.key.scancode << " down=" << event.key.down;
  }
  std::cerr << std::endl;
}

// Takes a binding code. An empty slot is never pressed, and neither is a code beyond the tables.
bool IsPressed(u32 code) {
  if ((code & KelvaneKeyBindings::kMouseButton) != 0) {
    const u32 button = code & 0xFF;
    return button < std::size(kelvaneMouseButtons) && kelvaneMouseButtons[button] != 0;
  }
  return code != 0 && code < std::size(kelvaneKeys) && kelvaneKeys[code] != 0;
}

void ForgetHeld() {
  std::fill(std::begin(kelvaneKeys), std::end(kelvaneKeys), 0);
  std::fill(std::begin(kelvaneMouseButtons), std::end(kelvaneMouseButtons), 0);
}

void LoseFocus() {
  ForgetHeld();
  kelvaneKeyboardMouse.LoseFocus();
  // With nothing held, this also tells FollowToggle that its key is up, so the next press counts
  // as new.
  PublishKelvaneKeys();
  KelvaneMouseLook::NoteFocus(false);
}

void HandleMotion(const SDL_MouseMotionEvent& motion) {
  if (motion.windowID == 0) return;
  KelvaneMouseLook::NoteWindow(motion.windowID);
  kelvanePointerWindow = motion.windowID;
  // A caught cursor has no useful place in the window, so only the relative movement counts.
  if (KelvaneMouseLook::Capturing()) {
    KelvaneMouseLook::AddMotion(motion.xrel, motion.yrel);
  } else if (const auto size = Cursor().WindowSize(motion.windowID)) {
    PublishKelvanePointer(motion.x, motion.y, size->width, size->height);
  }
}

// Switches mouse look when its key goes down; the window need not have the focus.
void FollowToggle(bool pressed) {
  static bool before = false;
  const bool wanted = pressed && !before;
  // Noted even when the switch is refused, so a key held while the overlay has the input doesn't
  // act when that ends.
  before = pressed;
  // InputBlocked takes g_mutex inside kelvaneInputMutex, which is the order that the locks
  // require.
  if (wanted && kelvaneCaptureAction < 0 && !InputBindings::InputBlocked()) {
    KelvaneMouseLook::Toggle();
  }
}

}  // namespace

// Lets go of everything without a change of focus: State::LoseFocus does the clearing, and the two
// flags are put back after it. A key that is still down needs a new press to count, as its repeats
// are ignored.
void ForgetHeldKelvaneKeys() {
  const std::lock_guard lock(kelvaneInputMutex);
  ForgetHeld();
  KelvaneKeyboardMouse::State& state = kelvaneKeyboardMouse;
  const u8 focused = state.focused, inside = state.pointerInside;
  state.LoseFocus();
  state.focused = focused;
  state.pointerInside = inside;
}

void PublishKelvaneKeys() {
  LoadKelvaneBindings();
  for (u32 i = 0; i < KelvaneKeyBindings::kActionCount; ++i) {
    // Either slot is enough, so releasing one key keeps the action on while the other is down.
    const bool pressed = IsPressed(kelvaneBindings[i][0]) || IsPressed(kelvaneBindings[i][1]);
    if (kelvaneKeyboardMouse.focused) {
      kelvaneKeyboardMouse.Set(KelvaneKeyBindings::Action(i).code, pressed);
    }
    if (i == KelvaneKeyBindings::kMouseLookToggleAction) FollowToggle(pressed);
  }
}

// Maps a place in the window to -1 to 1 across the picture, which may fill only part of it. In a
// window 1000 wide, with left 0.1 and pictureWidth 0.8, x = 300 gives across = (0.3 - 0.1) / 0.8 =
// 0.25 and pointer[0] = -0.5.
void PublishKelvanePointer(f32 x, f32 y, f32 width, f32 height) {
  if (!(width > 0 && height > 0)) return;
  KelvaneKeyboardMouse::State& state = kelvaneKeyboardMouse;
  f32 left = 0, top = 0, pictureWidth = 1, pictureHeight = 1;
  ochre_get_present_viewport_fraction(&left, &top, &pictureWidth, &pictureHeight);
  // Without a usable picture area the whole window stands in for it, which also avoids a division
  // by 0.
  if (!(pictureWidth > 0 && pictureHeight > 0)) {
    left = top = 0;
    pictureWidth = pictureHeight = 1;
  }
  const f32 across = (x / width - left) / pictureWidth;
  const f32 down = (y / height - top) / pictureHeight;
  state.pointerInside = state.focused && across >= 0 && across < 1 && down >= 0 && down < 1;
  // The last position stays in pointer; only the flag says that it no longer holds.
  if (!state.pointerInside) return;
  state.pointer[0] = 2 * across - 1;
  state.pointer[1] = 2 * down - 1;
}

// Works the pointer out from where the cursor rests now, so a resized window or moved picture
// counts without a mouse event. If the cursor is elsewhere, nothing changes, pointerInside
// included.
void RefreshKelvanePointer() {
  if (kelvanePointerWindow == 0 || KelvaneMouseLook::Capturing()) return;
  const auto size = Cursor().WindowSize(kelvanePointerWindow);
  const auto place = Cursor().PlaceIn(kelvanePointerWindow);
  if (size && place) PublishKelvanePointer(place->x, place->y, size->width, size->height);
}

void KelvaneKeyboardMouseHandleEvent(const SDL_Event& event) {
  if (!RuntimeConfigFile::KelvaneKeyboardMouseMode()) return;
  const std::lock_guard lock(kelvaneInputMutex);
  Trace(event);
  switch (event.type) {
    case SDL_EVENT_WINDOW_MOUSE_LEAVE: kelvaneKeyboardMouse.pointerInside = 0; break;
    case SDL_EVENT_WINDOW_FOCUS_GAINED:
      kelvaneKeyboardMouse.focused = 1;
      KelvaneMouseLook::NoteWindow(event.window.windowID);
      KelvaneMouseLook::NoteFocus(true);
      break;
    case SDL_EVENT_WINDOW_FOCUS_LOST: LoseFocus(); break;
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
      // Goes before the publishing below, so a key that was just bound already works its new
      // action in this event.
      CaptureKelvaneBinding(event);
      // A repeated press is none: the key may have been held since before it counted.
      if (event.key.scancode < std::size(kelvaneKeys) && !event.key.repeat) {
        kelvaneKeys[event.key.scancode] = event.key.down;
      }
      PublishKelvaneKeys();
      break;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
      CaptureKelvaneBinding(event);
      if (event.button.button < std::size(kelvaneMouseButtons)) {
        kelvaneMouseButtons[event.button.button] = event.button.down;
      }
      PublishKelvaneKeys();
      break;
    case SDL_EVENT_MOUSE_MOTION: HandleMotion(event.motion); break;
    default: break;
  }
}
