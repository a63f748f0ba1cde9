// The real program with the sample game, and a player who changes its settings while it runs.
//
// Everything goes through the display server. Where a control lies is asked of the thread that
// draws it; whether a change worked shows in the picture, in the sound and in the game's memory.
#include <SDL3/SDL_init.h>
#include <X11/keysym.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <thread>
#include <vector>

#include "game_state.h"
#include "guest_memory.h"
#include "gx/gx_render_space.h"
#include "ochre.h"
#include "start/runtime_main.h"
#include "tests/input/player_eyes.h"
#include "tests/overlay/panel_eyes.h"
#include "tests/support/player_input.h"

namespace {

// The window title by which the player's input finds the running program.
constexpr const char* kTitle = "Lantern Garden";
constexpr const char* kPanel = "Options [F1]";

// The last argument makes SDL wait until the main thread has run the call. That is why callers may
// capture their locals by reference and read the results right after, and why a pointer to `call`
// is enough.
void OnGameThread(const std::function<void()>& call) {
  SDL_RunOnMainThread([](void* data) { (*static_cast<const std::function<void()>*>(data))(); },
                      const_cast<std::function<void()>*>(&call), true);
}

// Counts the frames ImGui has begun, not time, so a slow machine gets as long as it needs. With
// the count at 100 and `count` 2, it returns once 102 is seen.
void WaitForFrames(int count) {
  int first = 0, now = 0;
  OnGameThread([&] { first = ImGui::GetFrameCount(); });
  Wait([&] {
    OnGameThread([&] { now = ImGui::GetFrameCount(); });
    return now >= first + count;
  });
}

bool IsOpen(const char* window) {
  bool open = false;
  OnGameThread([&] { open = FindPanel(window) != nullptr; });
  return open;
}

// Keeps the last place that Point tried, since DragLeft starts from there. Its methods wait for
// frames after the input they send, so that the next step meets a panel that has already reacted.
class Player {
 public:
  Player() : hands_(kTitle, 60) { hands_.Focus(true); }

  // The pause between press and release keeps the key down long enough to be noticed by code that
  // polls its state.
  void Tap(unsigned long key) {
    hands_.Key(key, true);
    Pause(60);
    hands_.Key(key, false);
    WaitForFrames(2);
  }
  void Hold(unsigned long key, bool down) { hands_.Key(key, down); }

  // Moves over the window, line by line, until the control lies under the pointer. `across`: where
  // in the window's width.
  bool Point(const char* window, ControlPath path, f32 across) {
    // Window and control are looked up anew for each page, as the wheel has moved the contents
    // since. After twelve pages the search gives up.
    for (int page = 0; page < 12; ++page) {
      ImRect area;
      ImGuiID wanted = 0;
      OnGameThread([&] {
        const ImGuiWindow* found = FindPanel(window);
        if (!found) return;
        area = found->InnerRect;
        wanted = ControlIn(found, path);
      });
      // Without the window or the control there is nothing to scroll to, so the search ends here.
      if (wanted == 0) return false;
      x_ = static_cast<int>(area.Min.x + across * area.GetWidth());
      for (int y = static_cast<int>(area.Min.y) + 6; y < static_cast<int>(area.Max.y); y += 14) {
        hands_.MoveTo(x_, y);
        WaitForFrames(2);
        ImGuiID hovered = 0;
        // ImGui's own answer counts, not a computed rectangle: a control that is covered by
        // another window or scrolled out of view isn't hovered.
        OnGameThread([&] { hovered = ImGui::GetCurrentContext()->HoveredId; });
        y_ = y;
        if (hovered == wanted) return true;
      }
      for (int notch = 0; notch < 3; ++notch) {
        Click(5);  // the wheel
      }
    }
    return false;
  }
  // Press and release fall into different frames, so ImGui sees both states. The frames after the
  // release give a popup or a new tab time to appear.
  void Click(unsigned button = 1) {
    hands_.Button(button, true);
    WaitForFrames(2);
    hands_.Button(button, false);
    WaitForFrames(3);
  }
  // Starts from the place Point found, so call it right after a Point that succeeded: OpenTab
  // moves the pointer without updating x_ and y_.
  void DragLeft(int pixels) {
    hands_.Button(1, true);
    WaitForFrames(2);
    hands_.MoveTo(x_ - pixels, y_);
    WaitForFrames(2);
    hands_.Button(1, false);
    WaitForFrames(2);
  }

  // Computes the middle of the tab instead of searching for it: with the bar at x 100, an offset
  // of 80 and a width of 60, the pointer goes to 190. The panel must be open and its tab bar
  // drawn.
  void OpenTab(const char* name) {
    ImVec2 at;
    OnGameThread([&] {
      const ImGuiWindow* panel = FindPanel(kPanel);
      const ImGuiID bar = ControlIn(panel, {"KelvaneOptionsTabs"});
      const ImGuiTabBar& tabs = *ImGui::GetCurrentContext()->TabBars.GetByKey(bar);
      const ImGuiID wanted = ControlIn(panel, {"KelvaneOptionsTabs", name});
      for (const ImGuiTabItem& tab : tabs.Tabs) {
        if (tab.ID != wanted) continue;
        at = {tabs.BarRect.Min.x + tab.Offset + tab.Width / 2, tabs.BarRect.GetCenter().y};
      }
    });
    hands_.MoveTo(static_cast<int>(at.x), static_cast<int>(at.y));
    WaitForFrames(2);
    Click();
  }

 private:
  PlayerInput hands_;
  int x_ = 0, y_ = 0;
};

// Width by height, as the player sees it.
f32 PictureShape() {
  f32 width = 1, height = 1;
  u32 windowWidth = 1, windowHeight = 1;
  OnGameThread([&] {
    ochre_get_present_viewport_fraction(nullptr, nullptr, &width, &height);
    OchreGetSurfaceSize(&windowWidth, &windowHeight);
  });
  // The picture's share of the window times the window's size: 0.75 of 1280 by all of 720 gives
  // 960 / 720 = 1.33, which is 4:3. The wide 16:9 would be 1.78, so 1.4 tells them apart.
  return width * static_cast<f32>(windowWidth) / (height * static_cast<f32>(windowHeight));
}

// Whether anything but silence was played in the last moments.
bool Hears() {
  std::ifstream sound(std::getenv("SDL_AUDIO_DISK_OUTPUT_FILE"), std::ios::binary | std::ios::ate);
  std::vector<f32> samples(16384);
  const auto bytes = static_cast<std::streamoff>(samples.size() * sizeof(f32));
  // 16384 samples of four bytes are 65536 bytes. A shorter file counts as silence, and so does one
  // that can't be opened, where tellg gives -1.
  if (sound.tellg() < bytes) return false;
  sound.seekg(-bytes, std::ios::end);
  sound.read(reinterpret_cast<char*>(samples.data()), bytes);
  return std::any_of(samples.begin(), samples.end(), [](f32 sample) { return sample != 0; });
}

// Leaves the panel open and the pause key set to P; Play builds on both.
void ChangeSettings(Player& player) {
  player.Tap(XK_F1);
  Say("F1 opens the settings", IsOpen(kPanel));
  Say("the shape of the picture is found",
      player.Point("/Video", {"Aspect ratio", "##choice"}, 0.8f));
  player.Click();
  // ImGui draws the open list of a combo box as a window of its own, hence the other window name.
  player.Point("##Combo", {"Standard 4:3"}, 0.3f);
  player.Click();
  Say("the picture follows", Wait([] { return PictureShape() < 1.4f; }));

  player.OpenTab("Audio");
  Say("there is sound", Wait(Hears, 10));
  Say("the volume is found", player.Point("/Audio", {"Master volume", "##amount"}, 0.95f));
  player.DragLeft(600);
  // Hears looks back over a stretch of sound, so the loud samples must first move out of it.
  Say("the sound follows", Wait([] { return !Hears(); }, 10));

  player.OpenTab("Controls");
  const auto pointAtPauseKey = [&player] {
    return player.Point("/Controls", {"kelvane_key_bindings", 24, "Escape"}, 0.55f);
  };
  Say("the pause key is found", pointAtPauseKey());
  player.Click();
  // The clicked key now waits for its new value while the mouse goes elsewhere. The path names the
  // control by "Escape", so finding it again shows that the clicks on the tabs were not bound.
  player.OpenTab("Audio");
  player.OpenTab("Controls");
  Say("a click on a tab is no key", pointAtPauseKey());
  player.Click();
  player.Tap(XK_p);
}

void Play(Player& player) {
  player.Tap(XK_Return);
  Pause(500);
  // The panel is still open here, so Return must not start the game.
  Say("the panel keeps its keys", Game::phase == Game::kTitle);
  // Return stays down while the panel closes. The game must not take it for a fresh press; only
  // after the release does the next tap count.
  player.Hold(XK_Return, true);
  Pause(200);
  player.Tap(XK_F1);
  Pause(500);
  Say("F1 closes the settings", !IsOpen(kPanel));
  Say("a held key doesn't fire", Game::phase == Game::kTitle);
  player.Hold(XK_Return, false);
  Pause(100);
  player.Tap(XK_Return);
  Say("the game has its keys back", Wait([] { return Game::phase == Game::kPlaying; }));
  player.Tap(XK_p);
  Say("the new key pauses", Wait([] { return Game::phase == Game::kPaused; }));
}

void Visit() {
  try {
    Player player;
    // The order matters: the clock is read only once the game's state lies in mapped memory.
    Wait([] { return Memory::Contains(Game::kState, 4) && Game::clock > 0; }, 60);
    Say("the picture is narrow", Wait([] { return PictureShape() < 1.4f; }, 1));
    // With this variable set the player changes nothing and only reports the shape of the picture
    // before leaving.
    if (!std::getenv("OXBARROW_TEST_ONLY_LOOK")) {
      ChangeSettings(player);
      Play(player);
    }
    player.Tap(XK_Escape);
    Say("Escape asks", Wait([] { return IsOpen("Exit"); }));
    // "Exit" ends the program, and this thread with it. On a busy machine the question may miss the
    // first key.
    for (;;) {
      player.Tap(XK_Left);
      player.Tap(XK_Return);
      if (!IsOpen("Exit")) player.Tap(XK_Escape);
    }
  } catch (const std::exception& error) {
    // An exception that left the thread's function would end the whole program through
    // std::terminate.
    std::fprintf(stderr, "[player] %s\n", error.what());
  }
}

}  // namespace

int main(int argc, char** argv) {
  std::thread(Visit).detach();  // the program ends with its window
  // The program keeps the main thread, where OnGameThread sends its calls.
  return RuntimeMain(argc, argv);
}
