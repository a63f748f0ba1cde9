/*
 * Draws the tab that tells the player which build is running, whether a newer one exists and where
 * its files are. The update state is read afresh in each pass, and the buttons only start actions
 * in UpdateCheck. Nothing is kept here between passes.
 */
#include <fmt/format.h>

#include "config/config_places.h"
#include "config/disc_places.h"
#include "diagnostics/bug_report.h"
#include "embedded_image.h"
#include "overlay/appearance.h"
#include "overlay/options_panel.h"
#include "overlay/rows.h"
#include "overlay/update_check.h"

namespace settings_overlay {
namespace {

const char* StateText(UpdateCheck::State state) {
  switch (state) {
    case UpdateCheck::kDisabled: return "Update check disabled";
    case UpdateCheck::kNotRun: return "Update check not run";
    case UpdateCheck::kChecking: return "Checking for a newer build...";
    case UpdateCheck::kUpToDate: return "Up to date";
    case UpdateCheck::kFailed: return "Update check failed";
    // Covers kNewerExists, for which DrawRelease writes a line of its own instead of asking for a
    // text.
    default: return "";
  }
}

void DrawRelease() {
  // One copy serves the whole pass, so the headline and the download button below can't disagree
  // about the state.
  const UpdateCheck::Status status = UpdateCheck::Get();
  const bool newer = status.state == UpdateCheck::kNewerExists;
  if (newer) {
    ImGui::TextColored(colors::kGood, "%s",
                       fmt::format("NEW VERSION AVAILABLE: v{} (you have v{})",
                                   status.latestVersion, UpdateCheck::kVersion)
                           .c_str());
  } else {
    // The colon appears only with a detail behind it: "Update check failed: " and the reason, or
    // just "Up to date".
    ImGui::TextWrapped("%s%s%s", StateText(status.state), status.detail.empty() ? "" : ": ",
                       status.detail.c_str());
  }
  if (ImGui::Button("Check now")) UpdateCheck::CheckNow();
  if (newer) {
    ImGui::SameLine();
    if (ImGui::Button("Open download page")) UpdateCheck::OpenDownloadPage();
  }
  Draw(Switch{.label = "Check for a newer build at startup (one request to the host that lists the "
                       "releases)",
              .setting = &RuntimeUserConfig::check_updates,
              .labelSaysWhen = true});
}

void DrawPlace(const char* name, const std::filesystem::path& path) {
  // The path goes in as an argument, not as the format, so a percent sign in a folder's name is
  // shown as it is. ImGui expects UTF-8, hence the conversion.
  ImGui::TextWrapped("%s: %s", name, RuntimeConfigFile::PathToUtf8(path).c_str());
}

}  // namespace

void DrawInfoTab() {
  ImGui::TextUnformatted(std::string(RuntimeProduct::Active().displayName).c_str());
  // The date and time are those at which this source file was compiled. A build that recompiles
  // only other files leaves them unchanged.
  ImGui::TextUnformatted(
      fmt::format("Version {}   Build {} {}", UpdateCheck::kVersion, __DATE__, __TIME__).c_str());
  ImGui::Text("Created by %s", kMaker);
  constexpr std::string_view kProjectPage = PROJECT_PAGE;
  // PROJECT_PAGE is fixed when building, so a build with an empty one has neither the button nor
  // the address.
  if constexpr (!kProjectPage.empty()) {
    if (ImGui::Button("Open project page")) UpdateCheck::OpenDownloadPage();
    ImGui::SameLine();
    ImGui::AlignTextToFramePadding();
    Note(kProjectPage);
  }
  ImGui::Separator();
  DrawRelease();
  ImGui::Separator();
  // The program's folder may be unknown; its line is then left out, while the other places are
  // always listed.
  if (const auto folder = RuntimeConfigFile::ExecutableDirectory()) DrawPlace("Folder", *folder);
  DrawPlace("Settings", RuntimeConfigFile::ResolveConfigPath());
  DrawPlace("Disc image", RuntimeConfigFile::ResolvedKelvaneIsoPath());
  DrawPlace("Reports", BugReport::Directory());
  Note("Every F12 report records this version in its file name and in system.txt.");
}

}  // namespace settings_overlay
