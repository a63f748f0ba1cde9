/*
 * Draws the window with all settings: a bar of tabs, and below it a footer that explains a row or
 * says where changes are saved. A tab asked for through the environment waits in g_openTab until
 * the window's contents are drawn, is selected then and forgotten. ReportUnsavedChanges works
 * apart from the window and shares with the footer only the wording of its message.
 */
#include "overlay/options_panel.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "config/config_file.h"
#include "config/config_places.h"
#include "embedded_image.h"
#include "overlay/appearance.h"
#include "overlay/notices.h"
#include "overlay/overlay_windows.h"
#include "overlay/rows.h"
#include "overlay/update_check.h"

namespace settings_overlay {
namespace {

struct Tab {
  const char* name;
  int index;  // in OXBARROW_KELVANE_OPTIONS_TAB
  void (*draw)();
};
// The order here is the order on the screen. The index is a number of its own: Info stands before
// Diagnostics, yet has 5 against its 4, so a requested tab is found by index and not by position.
constexpr Tab kTabs[] = {{"Video", 0, DrawVideoTab}, {"Controls", 1, DrawControlsTab},
                         {"Audio", 2, DrawAudioTab}, {"Performance", 3, DrawPerformanceTab},
                         {"Info", 5, DrawInfoTab},   {"Diagnostics", 4, DrawDiagnosticsTab}};

int g_openTab = -1;  // to be chosen when the panel is drawn next; below 0: none

// In the middle and as a whole, also after the window has changed its size. The letters follow that
// some frames later.
void PlaceWindow() {
  static ImVec2 s_placedIn;
  static f32 s_letters = 0;
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  // The first call finds a size of zero, so it places the window. After that an unchanged display
  // leaves the window where the player dragged it.
  const bool again = display.x != s_placedIn.x || display.y != s_placedIn.y || Em() != s_letters;
  s_placedIn = display;
  s_letters = Em();
  const ImGuiCond when = again ? ImGuiCond_Always : ImGuiCond_FirstUseEver;
  // A small window has no room for anything beside it.
  const bool beside = display.x > Em(52);
  // With letters of 16 pixels the limit is 832: a display of 1280x720 gets a window of 768x662,
  // one of 800x600 is covered as a whole.
  const ImVec2 size = beside ? ImVec2(Em(48), display.y * 0.92f) : display;
  ImGui::SetNextWindowSize(size, when);
  ImGui::SetNextWindowPos({display.x / 2, display.y / 2}, when, {0.5f, 0.5f});
}

std::string WhereChangesGo(const std::string& obstacle) {
  const std::string file = RuntimeConfigFile::PathToUtf8(RuntimeConfigFile::ResolveConfigPath());
  return obstacle.empty() ? fmt::format("Changes are saved to {}.", file)
                          : fmt::format("Changes are not saved to {}: {}.", file, obstacle);
}

// Explains the chosen line; else says what the panel is.
void DrawFooter() {
  ImGui::Separator();
  const std::string_view explanation = TakeExplanation();
  if (!explanation.empty()) {
    ImGui::PushTextWrapPos(0);
    // A string_view need not end in a zero, so the end is passed as well.
    ImGui::TextUnformatted(explanation.data(), explanation.data() + explanation.size());
    ImGui::PopTextWrapPos();
    return;
  }
  Note(
      fmt::format("F1 closes this panel. {}\n"
                  "{} {} - created by {}. F12 saves a bug report.",
                  WhereChangesGo(RuntimeConfigFile::ObstacleToSaving()),
                  RuntimeProduct::Active().displayName, UpdateCheck::kVersion, kMaker));
}

void DrawTabs() {
  constexpr f32 kFooterLines = 4;
  // Kept free below the tab's contents, as the negative height of the child says. Lines of 16
  // pixels and a spacing of 4 give 4 * 16 + 2 * 4 = 72.
  const f32 footer =
      kFooterLines * ImGui::GetTextLineHeight() + 2 * ImGui::GetStyle().ItemSpacing.y;
  if (!ImGui::BeginTabBar("KelvaneOptionsTabs")) return;
  for (const Tab& tab : kTabs) {
    const ImGuiTabItemFlags flags =
        g_openTab == tab.index ? ImGuiTabItemFlags_SetSelected : ImGuiTabItemFlags_None;
    if (!ImGui::BeginTabItem(tab.name, nullptr, flags)) continue;
    if (ImGui::BeginChild(tab.name, {0, -footer}, ImGuiChildFlags_None,
                          ImGuiWindowFlags_NavFlattened)) {
      tab.draw();
    }
    // Due whatever BeginChild returned, while EndTabItem is due only after a BeginTabItem that
    // returned true.
    ImGui::EndChild();
    ImGui::EndTabItem();
  }
  ImGui::EndTabBar();
  DrawFooter();
}

}  // namespace

void OpenRequestedTab() {
  const char* text = std::getenv("OXBARROW_KELVANE_OPTIONS_TAB");
  // Text that is no number counts as 0 and opens the first tab. A number without a tab, such as 9,
  // opens the panel and selects nothing.
  g_openTab = text ? std::atoi(text) : -1;
  g_kelvaneOptionsOpen |= g_openTab >= 0;
}

void ReportUnsavedChanges() {
  // An error in the file was told at the start.
  static std::string s_told =
      RuntimeConfigFile::ErrorInConfigFile().empty() ? "" : RuntimeConfigFile::ObstacleToSaving();
  // Compared with the obstacle told last, so a lasting one is told once and a different one anew.
  const std::string obstacle = RuntimeConfigFile::ObstacleToSaving();
  if (obstacle == s_told) return;
  s_told = obstacle;
  if (obstacle.empty()) {
    EndNotice(NoticeAbout::Saving);
    EndNotice(NoticeAbout::ConfigFile);  // the file was mended
  } else {
    ShowProblem(NoticeAbout::Saving, WhereChangesGo(obstacle));
  }
}

void DrawKelvaneOptionsPanel() {
  if (!g_kelvaneOptionsOpen) return;
  static const std::string kPanelTitle =
      std::string(RuntimeProduct::Active().displayName) + " - Options [F1]";
  PlaceWindow();
  if (ImGui::Begin(kPanelTitle.c_str(), &g_kelvaneOptionsOpen, ImGuiWindowFlags_NoSavedSettings)) {
    DrawTabs();
    // Not reached while the window is collapsed, so the request lasts until the tabs are drawn.
    g_openTab = -1;
  }
  ImGui::End();
}

}  // namespace settings_overlay
