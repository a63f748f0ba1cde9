#include "overlay/notices.h"

#include <fmt/format.h>

#include "config/config_file.h"
#include "config/user_config.h"
#include "diagnostics/player_messages.h"
#include "embedded_image.h"
#include "ochre.h"
#include "overlay/appearance.h"
#include "overlay/overlay_windows.h"
#include "overlay/update_check.h"
#include "platform/precise_sleep.h"

namespace settings_overlay {
namespace {

constexpr f32 kMargin = 10;

f32 Top() { return kMargin + (g_topBarVisible ? ImGui::GetFrameHeight() : 0); }

void DrawShaderCompilation() {
  const u32 count = ochre_get_queued_pipeline_count();
  if (count == 0) return;
  const NoticeWindow window("Shader Compilation Status", {kMargin, Top()}, {0, 0}, 0.55f);
  ImGui::SetWindowFontScale(0.85f);
  ImGui::Text("%u shader%s compiling", count, count == 1 ? "" : "s");
}

void DrawFrameRate() {
  if (!RuntimeConfigFile::Get().show_fps.Value()) return;
  OchrePresentTiming timing{};
  ochre_get_present_timing(&timing);
  const NoticeWindow window("FPS Overlay", {ImGui::GetIO().DisplaySize.x - kMargin, Top()}, {1, 0},
                            0.55f);
  if (timing.recentPresents == 0) {
    ImGui::TextUnformatted("FPS: --");
    return;
  }
  ImGui::Text("FPS: %.1f", timing.framesPerSecond);
  // Some images are shown more than once.
  if (timing.framesPerSecond * 0.95 > timing.uniqueFramesPerSecond) {
    ImGui::TextColored(colors::kSlow, "Motion: %.1f", timing.uniqueFramesPerSecond);
  }
}

constexpr s64 kShownFor = 30'000'000'000;

// For half a minute from the first picture on.
bool ReportsConfigError() {
  if (RuntimeConfigFile::ErrorInConfigFile().empty()) return false;
  static const s64 firstSeen = platform::SteadyNanos();
  return platform::SteadyNanos() - firstSeen <= kShownFor;
}

void DrawConfigError() {
  if (!ReportsConfigError()) return;
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  const NoticeWindow window("##config_error", {kMargin, display.y - kMargin}, {0, 1}, 0.75f);
  ImGui::TextColored(colors::kSlow,
                     "Config.toml has an error: the defaults hold, and changes are not kept.");
  ImGui::TextUnformatted(RuntimeConfigFile::ErrorInConfigFile().c_str());
}

// The message that is on now, for half a minute; empty: none.
const std::string& CurrentMessage() {
  static std::string& message = *new std::string;
  static s64 firstSeen = 0;
  const s64 now = platform::SteadyNanos();
  if (!message.empty() && now - firstSeen <= kShownFor) return message;
  message = TakePlayerMessage().value_or("");
  firstSeen = now;
  return message;
}

void DrawMessage() {
  if (CurrentMessage().empty()) return;
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  const f32 below = Top() + 2 * ImGui::GetFrameHeight();  // the other notices of the upper edge
  const NoticeWindow window("##message", {display.x / 2, below}, {0.5f, 0}, 0.75f);
  ImGui::PushTextWrapPos(display.x - 4 * kMargin);  // paths are long
  ImGui::TextColored(colors::kSlow, "%s", CurrentMessage().c_str());
  ImGui::PopTextWrapPos();
}

// For half a minute, once in a run.
bool AnnouncesUpdate() {
  static s64 firstSeen = 0;  // steady clock
  const s64 now = platform::SteadyNanos();
  if (firstSeen != 0) return now - firstSeen <= kShownFor;
  if (UpdateCheck::Get().state != UpdateCheck::kNewerExists) return false;
  firstSeen = now;
  return true;
}

void DrawUpdate() {
  if (!AnnouncesUpdate()) return;
  const UpdateCheck::Status status = UpdateCheck::Get();
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  const NoticeWindow window("##update_notice", {display.x - 12, display.y - 12}, {1, 1}, 0.75f);
  ImGui::TextColored(
      colors::kGood, "%s",
      fmt::format("{} v{} is available (you have v{})", RuntimeProduct::Active().displayName,
                  status.latestVersion, UpdateCheck::kVersion)
          .c_str());
  ImGui::TextDisabled("F1 > Info > Open download page");
}

}  // namespace

NoticeWindow::NoticeWindow(const char* name, ImVec2 at, ImVec2 pivot, f32 backgroundAlpha) {
  ImGui::SetNextWindowPos(at, ImGuiCond_Always, pivot);
  ImGui::SetNextWindowBgAlpha(backgroundAlpha);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {Em(0.5f), Em(0.3f)});
  ImGui::Begin(name, nullptr,
               ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_AlwaysAutoResize |
                   ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoFocusOnAppearing |
                   ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoInputs);
  ImGui::PopStyleVar();
}

bool HasNotices() {
  return RuntimeConfigFile::Get().show_fps.Value() || ochre_get_queued_pipeline_count() != 0 ||
         AnnouncesUpdate() || ReportsConfigError() || !CurrentMessage().empty();
}

void DrawNotices() {
  DrawShaderCompilation();
  DrawFrameRate();
  DrawUpdate();
  DrawConfigError();
  DrawMessage();
}

}  // namespace settings_overlay
