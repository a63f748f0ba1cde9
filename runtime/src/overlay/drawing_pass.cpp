// What happens in each presented frame, in this order.
#include <SDL3/SDL_events.h>
#include <SDL3/SDL_mouse.h>
#include <imgui.h>
#include <imgui_internal.h>

#include "input/wii_remote_input.h"
#include "ochre.h"
#include "overlay/action_keys.h"
#include "overlay/appearance.h"
#include "overlay/configured_buttons.h"
#include "overlay/controller_panel.h"
#include "overlay/cursor_hiding.h"
#include "overlay/input_block.h"
#include "overlay/mapping_wizard.h"
#include "overlay/mouse_look_hint.h"
#include "overlay/notices.h"
#include "overlay/options_panel.h"
#include "overlay/overlay_windows.h"
#include "overlay/performance_window.h"
#include "overlay/picture_settings.h"
#include "overlay/rebind_capture.h"
#include "overlay/remote_motion_panel.h"
#include "overlay/rows.h"
#include "overlay/settings_bar.h"
#include "overlay/settings_overlay.h"

namespace settings_overlay {
namespace {

// Keys and buttons that are being captured must not press the panel's own buttons, too.
void SetNavigation() {
  constexpr ImGuiConfigFlags kNavigation =
      ImGuiConfigFlags_NavEnableKeyboard | ImGuiConfigFlags_NavEnableGamepad;
  ImGuiConfigFlags& flags = ImGui::GetIO().ConfigFlags;
  const bool captures =
      RebindTakesKeys() || ActionCaptureTakesKeys() || controller_mapping_wizard::IsActive();
  flags = captures ? flags & ~kNavigation : flags | kNavigation;
}

// As if the player had closed the window.
void CloseGame() {
  SDL_Event quit{};
  quit.type = SDL_EVENT_QUIT;
  SDL_PushEvent(&quit);
}

void DrawExitPrompt() {
  constexpr const char* kPopup = "Exit";
  if (g_exitPromptOpen && !ImGui::IsPopupOpen(kPopup)) ImGui::OpenPopup(kPopup);
  ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Always, {0.5f, 0.5f});
  if (!ImGui::BeginPopupModal(
          kPopup, &g_exitPromptOpen,
          ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoSavedSettings)) {
    return;
  }
  ImGui::TextUnformatted("Quit the game?");
  ImGui::Spacing();
  if (ImGui::Button("Exit", {Em(9), 0})) CloseGame();
  ImGui::SameLine();
  if (ImGui::Button("Cancel", {Em(9), 0})) g_exitPromptOpen = false;
  ImGui::SetItemDefaultFocus();
  // Return takes the chosen button only while the player sees which one it is.
  if (ImGui::IsWindowAppearing()) ImGui::GetCurrentContext()->NavDisableHighlight = false;
  if (!g_exitPromptOpen) ImGui::CloseCurrentPopup();
  ImGui::EndPopup();
}

// Everything that has something to show. Without any of it no frame of ImGui's is needed, and the
// overlay costs the game nothing.
bool HasSomethingToShow() {
  const bool hasPerformance = PreparePerformance();  // every time
  return hasPerformance || TakesInput() || HasNotices() || g_showRemoteMotion || HasMouseLookHint();
}

void DrawWindows() {
  DrawNotices();
  DrawPerformance();
  DrawRemoteMotionPanel();
  DrawMouseLookHint();
  DrawSettingsBar();
  DrawKelvaneOptionsPanel();
  DrawExitPrompt();
  controller_mapping_wizard::Draw();
  EndHiddenRebind();
}

// What happened while nothing was shown is no input for the first window.
void ForgetInput() {
  ImGuiIO& io = ImGui::GetIO();
  io.ClearEventsQueue();
  io.ClearInputKeys();
  f32 x = 0, y = 0;
  SDL_GetMouseState(&x, &y);
  io.AddMousePosEvent(x, y);
}

}  // namespace

void Draw() {
  if (!ImGui::GetCurrentContext()) return;
  ++g_drawingPass;
  WiiRemoteInput::Poll();
  ApplyConfiguredMappings();
  StoreDisplayMode();
  StoreChosenDiscImage();
  ReportUnsavedChanges();
  HideOrShowCursor();
  if (HasSomethingToShow()) {
    FollowWindowSize();
    SetNavigation();
    ochre_wait_for_frame_worker();
    DrawWindows();
  } else {
    ForgetInput();
  }
  if (!TakesInput() || !ImGui::IsAnyItemActive()) StoreChosenAmount();
  EndHiddenExpression();
  EndHiddenActionCapture();
  ApplyInputBlock();
}

}  // namespace settings_overlay
