/*
 * Draws small windows over the picture: shader compilation, frame rate, an available update and a
 * list of messages. Messages reach g_notices through ShowNotice and ShowProblem or from
 * TakePlayerMessage, and leave it through EndNotice or when their time is up. HasNotices asks the
 * same sources whether there is something to show, and DrawNotices shows it.
 */
#include "overlay/notices.h"

#include <fmt/format.h>

#include <utility>
#include <vector>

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

// Moves down by the top bar's height while that is shown, so that the two don't overlap.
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
    // At 60 images a second this appears when fewer than 57 of them are new; smaller differences
    // are ignored.
    ImGui::TextColored(colors::kSlow, "Motion: %.1f", timing.uniqueFramesPerSecond);
  }
}

constexpr s64 kSecond = 1'000'000'000;
constexpr s64 kShownFor = 30 * kSecond;

struct Notice {
  NoticeAbout about;
  std::string text;
  bool problem;
  s64 firstSeen = 0;  // steady clock; 0: not yet

  // The time starts with the first call, not when the notice is made, so one raised during startup
  // still gets its full 10 seconds, or 30 for a problem.
  bool IsOver() {
    const s64 now = platform::SteadyNanos();
    if (firstSeen == 0) firstSeen = now;
    return now - firstSeen > (problem ? kShownFor : 10 * kSecond);
  }
};
std::vector<Notice> g_notices;  // the newest last

// Keeps one notice for a subject: the new one replaces the old and goes to the end of the list.
void Show(Notice notice) {
  EndNotice(notice.about);
  g_notices.push_back(std::move(notice));
}

bool HasCurrentNotices() {
  // These go straight to the list. Show would let each message remove the one before, as they are
  // all about Other.
  while (auto message = TakePlayerMessage()) {
    g_notices.push_back({NoticeAbout::Other, std::move(*message), true});
  }
  std::erase_if(g_notices, [](Notice& notice) { return notice.IsOver(); });
  return !g_notices.empty();
}

void DrawCurrentNotices() {
  if (!HasCurrentNotices()) return;
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  // The pivot puts the lower left corner at this point, so the window grows upwards with each
  // line.
  const NoticeWindow window("##notices", {kMargin, display.y - kMargin}, {0, 1}, 0.75f);
  ImGui::PushTextWrapPos(display.x - 2 * kMargin - Em());  // many end with a long path
  for (const Notice& notice : g_notices) {
    const ImVec4 color = notice.problem ? colors::kSlow : ImGui::GetStyleColorVec4(ImGuiCol_Text);
    ImGui::PushStyleColor(ImGuiCol_Text, color);
    ImGui::TextUnformatted(notice.text.c_str());
    ImGui::PopStyleColor();
  }
  ImGui::PopTextWrapPos();
}

// For half a minute, once in a run.
bool AnnouncesUpdate() {
  static s64 firstSeen = 0;  // steady clock
  const s64 now = platform::SteadyNanos();
  // Once the announcement has started only the clock counts, and after 30 seconds this stays false
  // until the program ends.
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
  // Begin has already taken the padding over, so the style can be restored before the contents are
  // drawn.
  ImGui::PopStyleVar();
}

bool HasNotices() {
  // HasCurrentNotices stands last and isn't reached if another test is true, so DrawCurrentNotices
  // calls it again to collect messages and drop old ones.
  return RuntimeConfigFile::Get().show_fps.Value() || ochre_get_queued_pipeline_count() != 0 ||
         AnnouncesUpdate() || HasCurrentNotices();
}

void DrawNotices() {
  DrawShaderCompilation();
  DrawFrameRate();
  DrawUpdate();
  DrawCurrentNotices();
}

void EndNotice(NoticeAbout about) {
  std::erase_if(g_notices, [about](const Notice& notice) { return notice.about == about; });
}
void ShowNotice(NoticeAbout about, std::string text) { Show({about, std::move(text), false}); }
void ShowProblem(NoticeAbout about, std::string text) { Show({about, std::move(text), true}); }

}  // namespace settings_overlay
