#include <string>

#include "config/config_places.h"
#include "config/disc_places.h"
#include "disc/disc_picker.h"
#include "overlay/appearance.h"
#include "overlay/options_panel.h"
#include "overlay/rows.h"

namespace settings_overlay {
namespace {

std::string g_dialogFailure;  // why there was no file dialog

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

void DrawDiagnosticsTab() { DrawDiscImage(); }

void StoreChosenDiscImage() {
  const auto choice = KelvaneDiscPicker::TakeAnswer();
  if (!choice) return;
  g_dialogFailure = choice->failure;
  if (choice->path.empty()) return;
  RuntimeConfigFile::Get().iso_path.Set(RuntimeConfigFile::PathToUtf8(choice->path));
}

}  // namespace settings_overlay
