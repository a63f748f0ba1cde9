/*
 * Steers the overlay by running its frames one after another. Keys and clicks arrive as real
 * window events, while named controls are activated by their ID inside ImGui. Each helper runs
 * frames afterwards, so that the overlay has reacted before the test looks.
 */
#include "tests/overlay/panel_user.h"

#include <stdexcept>
#include <string>
#include <utility>

#include "ochre.h"
#include "overlay/settings_overlay.h"
#include "tests/support/player_input.h"

namespace test {

void Pass(int times) {
  for (int i = 0; i < times; ++i) {
    settings_overlay::HandleEvents(ochre_update());
    ochre_begin_frame();
    settings_overlay::Draw();
    ochre_end_frame();
    settings_overlay::AdvancePresentedFrame();
  }
}

namespace {

PlayerInput& Hands() {
  static PlayerInput hands("Renderer test", 5);
  static bool focused = false;
  // The window gets the focus once, at the first key or click, so it must exist by then.
  if (!std::exchange(focused, true)) hands.Focus(true);
  return hands;
}

}  // namespace

void Key(unsigned long key, bool down) {
  Hands().Key(key, down);
  Pass();
}

void Click(int x, int y) {
  Hands().MoveTo(x, y);
  Pass(2);
  for (const bool down : {true, false}) {
    Hands().Button(1, down);
    Pass(3);
  }
}

void Tap(unsigned long key) {
  Key(key, true);
  Key(key, false);
}

void Press(const char* window, ControlPath path) {
  const ImGuiWindow* panel = FindPanel(window);
  if (!panel) throw std::runtime_error(std::string("no window is called ") + window);
  // ImGui carries this out in the next frame, not at once.
  ImGui::ActivateItemByID(ControlIn(panel, path));
  Pass(2);
}

void OpenMenu(const char* name) { Press("##MainMenuBar", {"##menubar", name, ""}); }

}  // namespace test
