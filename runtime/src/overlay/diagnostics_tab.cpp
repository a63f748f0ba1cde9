/*
 * Draws the tab with the performance switch, the capture keys, bug reports and the choice of a
 * disc image. Choosing takes two steps: the button only starts the picker, and
 * StoreChosenDiscImage, which the drawing pass calls whether or not the menu is open, fetches the
 * answer later and stores the path or keeps the failure for DrawDiscImage to show.
 */
#include <fmt/format.h>

#include <string>

#include "config/config_places.h"
#include "config/disc_places.h"
#include "diagnostics/bug_report.h"
#include "disc/disc_picker.h"
#include "overlay/appearance.h"
#include "overlay/captures.h"
#include "overlay/options_panel.h"
#include "overlay/performance_window.h"
#include "overlay/rows.h"

namespace settings_overlay {
namespace {

std::string g_dialogFailure;  // why there was no file dialog

void DrawBugReport() {
  Heading("Bug report");
  if (ButtonRow("Create bug report (F12)")) CreateBugReport("F1 panel");
  Note("Screenshot + this run's log + settings + system info, zipped in UserData/Reports.");
  const std::string status = BugReport::Status();
  // The status goes through "%s" so that a percent sign in it isn't read as a format.
  if (!status.empty()) ImGui::TextWrapped("%s", status.c_str());
}

void DrawDiscImage() {
  Heading("Disc image");
  if (ButtonRow("Select disc image...")) KelvaneDiscPicker::BeginPrompt();
  ImGui::SameLine();
  ImGui::AlignTextToFramePadding();
  ImGui::TextDisabled("(after restart)");
  Note("Current: " + RuntimeConfigFile::PathToUtf8(RuntimeConfigFile::ResolvedKelvaneIsoPath()));
  if (g_dialogFailure.empty()) return;
  ImGui::PushStyleColor(ImGuiCol_Text, colors::kProblem);
  ImGui::TextWrapped("%s", g_dialogFailure.c_str());
  ImGui::PopStyleColor();
}

}  // namespace

void DrawDiagnosticsTab() {
  if (SwitchRow({"Performance panel (F9)"}, g_showPerformanceDiagnostics)) {
    g_showPerformanceDiagnostics = !g_showPerformanceDiagnostics;
  }
  Note(fmt::format("F8 records a {:.0f} s profile to Logs/profiles.", kProfileSeconds));
  ImGui::Separator();
  ImGui::TextWrapped("F7: captures the frame and its draws to Logs/captures.");
  ImGui::TextWrapped("F5: captures 8 consecutive frames (for flicker).");
  DrawBugReport();
  DrawDiscImage();
}

void StoreChosenDiscImage() {
  const auto choice = KelvaneDiscPicker::TakeAnswer();
  if (!choice) return;
  // Taken over even when empty, so a later answer without a failure removes the old message.
  g_dialogFailure = choice->failure;
  // Without a path the configured image stays as it was.
  if (choice->path.empty()) return;
  RuntimeConfigFile::Get().iso_path.Set(RuntimeConfigFile::PathToUtf8(choice->path));
}

}  // namespace settings_overlay
