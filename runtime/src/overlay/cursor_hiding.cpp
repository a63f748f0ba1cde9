/*
 * Decides in each pass whether the mouse cursor shows, and calls SDL only when the answer changes.
 * NoteMouseActivity restarts the clock that HidesCursor measures stillness by; TakesInput
 * overrules both the setting and the clock.
 */
#include "overlay/cursor_hiding.h"

#include <SDL3/SDL_mouse.h>
#include <imgui.h>

#include "config/user_config.h"
#include "overlay/input_block.h"
#include "platform/precise_sleep.h"

namespace settings_overlay {
namespace {

constexpr s64 kStillness = 5'000'000'000;  // nanoseconds

s64 g_lastMouseActivity = platform::SteadyNanos();
bool g_cursorHidden = false;

bool HidesCursor() {
  if (TakesInput()) return false;
  return RuntimeConfigFile::Get().hide_cursor.Value() ||
         platform::SteadyNanos() - g_lastMouseActivity >= kStillness;
}

}  // namespace

void NoteMouseActivity() { g_lastMouseActivity = platform::SteadyNanos(); }

void HideOrShowCursor() {
  const bool hide = HidesCursor();
  if (hide == g_cursorHidden) return;
  g_cursorHidden = hide;
  ImGuiConfigFlags& flags = ImGui::GetIO().ConfigFlags;
  if (hide) {
    // Keeps ImGui's backend from showing the cursor again by itself.
    flags |= ImGuiConfigFlags_NoMouseCursorChange;
    SDL_HideCursor();
  } else {
    flags &= ~ImGuiConfigFlags_NoMouseCursorChange;
    SDL_ShowCursor();
  }
}

}  // namespace settings_overlay
