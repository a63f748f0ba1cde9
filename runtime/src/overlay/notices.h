// Small notes at the edges of the picture, shown whether the settings are open or not. They take no
// input. Main thread.
#pragma once

#include <imgui.h>

#include <string>

#include "platform/types.h"

namespace settings_overlay {

bool HasNotices();
void DrawNotices();

// Says at the lower left what became of something, for some seconds after the player could first
// see it. A newer notice about the same takes the place of the older one.
// Rooms below tell the player through diagnostics/player_messages.h.
enum class NoticeAbout { ConfigFile, Saving, Sound, BugReport, DrawDump, Other };
void ShowNotice(NoticeAbout about, std::string text);
void ShowProblem(NoticeAbout about, std::string text);  // in another colour, and longer
void EndNotice(NoticeAbout about);                      // it doesn't hold any more

// A window that only shows something: as large as its contents, and transparent to all input.
// `pivot` is the point of the window that lies at `at`: {0, 0} its top left, {1, 1} its bottom
// right corner.
class NoticeWindow {
 public:
  NoticeWindow(const char* name, ImVec2 at, ImVec2 pivot, f32 backgroundAlpha);
  ~NoticeWindow() { ImGui::End(); }
  NoticeWindow(const NoticeWindow&) = delete;
};

}  // namespace settings_overlay
