// Window events: hot keys, captures that they end, and controllers that come and go.
#include <SDL3/SDL_events.h>
#include <imgui.h>
#include <imgui_internal.h>

#include "config/user_config.h"
#include "ochre.h"
#include "overlay/action_keys.h"
#include "overlay/captures.h"
#include "overlay/configured_buttons.h"
#include "overlay/cursor_hiding.h"
#include "overlay/input_block.h"
#include "overlay/mapping_wizard.h"
#include "overlay/overlay_windows.h"
#include "overlay/performance_window.h"
#include "overlay/rebind_capture.h"
#include "overlay/settings_overlay.h"

namespace settings_overlay {
namespace {

// The lambdas in the table capture nothing, which is what lets them become plain function
// pointers.
struct HotKey {
  SDL_Scancode key;
  void (*press)();
};
constexpr HotKey kHotKeys[] = {
    {SDL_SCANCODE_F10, [] { g_topBarVisible = !g_topBarVisible; }},
    {SDL_SCANCODE_F1, [] { g_kelvaneOptionsOpen = !g_kelvaneOptionsOpen; }},
    {SDL_SCANCODE_F6, [] { g_showRemoteMotion = !g_showRemoteMotion; }},
    {SDL_SCANCODE_F9, [] { g_showPerformanceDiagnostics = !g_showPerformanceDiagnostics; }},
    {SDL_SCANCODE_F5, [] { RequestDrawDump("F5", 8); }},
    {SDL_SCANCODE_F7, [] { RequestDrawDump("F7", 1); }},
    {SDL_SCANCODE_F8, StartStackProfile},
    {SDL_SCANCODE_F12, [] { CreateBugReport("F12"); }},
};

// Closes one thing per press, the quit prompt before the top bar, and opens the prompt only when
// neither is shown. The delay for the game must be set before ApplyInputBlock runs at the end of
// HandleEvents. With frame 100 presented, blocking starts at frame 102.
void PressEscape() {
  if (g_exitPromptOpen) {
    g_exitPromptOpen = false;
  } else if (g_topBarVisible) {
    g_topBarVisible = false;
  } else {
    LetGameSeeThisKey();
    g_exitPromptOpen = true;
  }
}

// An open list of choices; menus are none.
bool IsListOpen() {
  const auto& popups = ImGui::GetCurrentContext()->OpenPopupStack;
  constexpr ImGuiWindowFlags kOthers = ImGuiWindowFlags_ChildMenu | ImGuiWindowFlags_Modal;
  // Only the topmost popup counts, and only if it was really drawn in the last ImGui frame; the
  // stack can still hold one whose window is gone.
  return !popups.empty() && popups.back().Window && popups.back().Window->WasActive &&
         (popups.back().Window->Flags & kOthers) == 0;
}

// Typing into a field, a key to be bound, or a list that Escape closes.
bool PanelUsesKey() {
  return ImGui::GetIO().WantTextInput || ActionCaptureTakesKeys() || IsListOpen();
}

// The order decides who gets a key. A running rebind comes first and may swallow it. The fixed hot
// keys follow and work even while the player types into a field. The mute key and Escape come
// last, because a field or an open list may need them for itself.
void PressKey(SDL_Scancode key) {
  if (RebindActive() && ClearsRebind(key)) ClearRebind();
  if (RebindTakesKeys()) return;
  for (const HotKey& hotKey : kHotKeys) {
    if (hotKey.key == key) hotKey.press();
  }
  if (PanelUsesKey()) return;
  RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  if (settings.mute_key.Value() == static_cast<s32>(key)) {
    settings.muted.Set(!settings.muted.Value());
  }
  if (key == SDL_SCANCODE_ESCAPE) PressEscape();
}

void HandleSdlEvent(const SDL_Event& event) {
  // The wizard sees every SDL event, not only keys, but its answer matters just for key presses:
  // one that it took does nothing else here.
  const bool wizardTookIt = controller_mapping_wizard::HandleSdlEvent(event);
  switch (event.type) {
    case SDL_EVENT_KEY_DOWN:
      // Repeats are left out, or a held key would switch its window on and off.
      if (!event.key.repeat && !wizardTookIt) PressKey(event.key.scancode);
      break;
    case SDL_EVENT_MOUSE_MOTION:
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
    case SDL_EVENT_MOUSE_WHEEL: NoteMouseActivity(); break;
    default: break;
  }
}

}  // namespace

// The events must end with one of type OCHRE_NONE, which is the loop's only end.
void HandleEvents(const OchreEvent* events) {
  if (!events || !ImGui::GetCurrentContext()) return;
  for (const OchreEvent* event = events; event->type != OCHRE_NONE; ++event) {
    switch (event->type) {
      case OCHRE_CONTROLLER_ADDED:
      case OCHRE_CONTROLLER_REMOVED: ForgetConfiguredControllers(); break;
      case OCHRE_SDL_EVENT: HandleSdlEvent(event->sdl); break;
      default: break;
    }
  }
  PollCaptureRequests();
  // Comes after all events and the capture requests, since both can change whether an overlay
  // window wants the input.
  ApplyInputBlock();
}

}  // namespace settings_overlay
