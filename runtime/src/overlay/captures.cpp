/*
 * Starts stack profiles, dumps of drawn frames and bug reports, and tells the player how the last
 * two ended. RequestDrawDump and CreateBugReport hand the work over and leave a mark in
 * g_awaitedDump or g_reportAwaited. PollCaptureRequests has to be called again and again: it
 * checks those marks until the files are there, the writing has ended or time is up. The same poll
 * takes requests from the environment and from a request file. The marks have no lock, so requests
 * and polls belong on one thread.
 */
#include "overlay/captures.h"

#include <SDL3/SDL_video.h>
#include <fmt/chrono.h>

#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <limits>
#include <string>

#include "bridge/gx_gpu_thread.h"
#include "config/config_places.h"
#include "diagnostics/bug_report.h"
#include "diagnostics/stack_profiler.h"
#include "disc/dvd_services.h"
#include "ios/nand_root.h"
#include "ios/title_identity.h"
#include "ochre.h"
#include "overlay/notices.h"
#include "overlay/options_panel.h"
#include "overlay/update_check.h"
#include "platform/precise_sleep.h"
#include "platform/process.h"

namespace fs = std::filesystem;

namespace settings_overlay {
namespace {

constexpr s64 kSecond = 1'000'000'000;

fs::path Logs() { return RuntimeConfigFile::ApplicationDataDirectory() / "Logs"; }
fs::path DrawDumpDirectory() { return Logs() / "captures"; }

// The profiler is given this function rather than its values, so it can read the counters when it
// needs them. The statistics may be null; the pipelines then count as 0.
StackProfiler::Counters ReadCounters() {
  const OchreStats* stats = ochre_get_stats();
  return {ochre_get_present_count(), KelvaneDvdBytesReadTotal(),
          ochre_get_texture_upload_bytes_total(), stats ? stats->createdPipelines.load() : 0};
}

bool StartProfile(f64 seconds) {
  return StackProfiler::Start(ProfiledThreads(), seconds, Logs() / "profiles", ReadCounters);
}

// A profile that the environment asks for: at a time, or from then on as soon as the game is slow.
struct TimedProfile {
  // Without the variable for the time this stays at the maximum, and Poll starts nothing, whatever
  // belowFps says.
  s64 at = std::numeric_limits<s64>::max();  // steady clock
  f64 belowFps = 0;                          // 0: at any speed
  bool started = false;

  TimedProfile() {
    if (const char* seconds = std::getenv("OXBARROW_STACK_PROFILE_AT")) {
      at = platform::SteadyNanos() + std::atoi(seconds) * kSecond;
    }
    if (const char* fps = std::getenv("OXBARROW_STACK_PROFILE_BELOW_FPS")) {
      belowFps = std::atof(fps);
    }
  }
  bool GameIsSlow() const {
    if (belowFps <= 0) return true;
    // A rate taken from fewer presents doesn't count: after 20 presents at 10 frames per second
    // the game isn't slow yet, even with a limit of 50.
    constexpr u32 kEnoughPresents = 31;
    OchrePresentTiming timing{};
    ochre_get_present_timing(&timing);
    return timing.recentPresents >= kEnoughPresents && timing.framesPerSecond < belowFps;
  }
  void Poll() {
    constexpr f64 kSeconds = 10;
    if (started || platform::SteadyNanos() < at || !GameIsSlow()) return;
    // A refused start leaves started false, so the next poll tries again.
    started = StartProfile(kSeconds);
  }
};

void PollRequestFile() {
  static s64 nextPoll = 0;
  const s64 now = platform::SteadyNanos();
  if (now < nextPoll) return;
  nextPoll = now + kSecond / 2;
  std::error_code error;
  // remove returns true only if the file was there, so one step both finds the request and uses it
  // up: one file gives one dump.
  if (fs::remove(DrawDumpDirectory() / "request", error)) RequestDrawDump("request", 1);
}

// For tests: a report after so many seconds.
void PollTestReport() {
  static const char* const after = std::getenv("OXBARROW_KELVANE_TEST_REPORT_AFTER");
  static const s64 started = platform::SteadyNanos();
  static bool done = after == nullptr;
  // done is tested first and is true from the beginning without the variable, so atoi never gets a
  // null pointer. The seconds count from the first poll, not from the start of the process.
  if (done || platform::SteadyNanos() - started <= std::atoi(after) * kSecond) return;
  done = true;
  CreateBugReport("test");
}

// ---- What became of it, for the player

// The last picture of a dump under way; empty: none is.
struct AwaitedDump {
  fs::path picture;
  u32 frames = 0;
  s64 giveUp = 0;  // steady clock
};
AwaitedDump g_awaitedDump;
bool g_reportAwaited = false;

void FollowDump() {
  if (g_awaitedDump.picture.empty()) return;
  const fs::path& picture = g_awaitedDump.picture;
  const std::string path = RuntimeConfigFile::PathToUtf8(picture);
  std::error_code error;
  // The picture comes last.
  if (fs::exists(picture, error)) {
    // For a picture x_f7.bmp this looks for x_f7.draws.txt.
    if (fs::exists(fs::path(picture).replace_extension(".draws.txt"), error)) {
      const u32 frames = g_awaitedDump.frames;
      ShowNotice(NoticeAbout::DrawDump,
                 frames == 1 ? "Frame captured: " + path
                             : fmt::format("{} frames captured in {}", frames,
                                           RuntimeConfigFile::PathToUtf8(picture.parent_path())));
    } else {
      ShowProblem(NoticeAbout::DrawDump, "Could not write the list of draws beside " + path);
    }
  } else if (platform::SteadyNanos() >= g_awaitedDump.giveUp) {
    const std::error_code obstacle = BugReport::ObstacleForPicture(picture);
    ShowProblem(NoticeAbout::DrawDump,
                fmt::format("Could not create {}{}", path,
                            obstacle ? ": " + obstacle.message() : std::string()));
  } else {
    // Neither there nor overdue: the wait goes on with the next poll.
    return;
  }
  // An empty picture ends the wait. This has to come last, as picture above is a reference into
  // g_awaitedDump.
  g_awaitedDump = {};
}

void FollowReport() {
  if (!g_reportAwaited || BugReport::IsWriting()) return;
  g_reportAwaited = false;
  BugReport::SavedLast() ? ShowNotice(NoticeAbout::BugReport, BugReport::Status())
                         : ShowProblem(NoticeAbout::BugReport, BugReport::Status());
}

std::string DescribeDisplay() {
  const SDL_DisplayMode* mode = SDL_GetDesktopDisplayMode(SDL_GetPrimaryDisplay());
  return mode ? fmt::format("{}x{}", mode->w, mode->h) : "";
}

}  // namespace

std::vector<u32> ProfiledThreads() {
  // The process id stands for the main thread, as on Linux, where both have the same number.
  std::vector<u32> threads{static_cast<u32>(platform::ProcessId())};
  for (const u32 thread : {GxGpuThread::NativeThreadId(), ochre_get_decoder_thread_id()}) {
    if (thread != 0) threads.push_back(thread);
  }
  u32 renderer[2];
  // At most two ids are written, and count says how many; the rest of renderer is uninitialized
  // and must not be copied.
  const u32 count = ochre_get_render_thread_ids(renderer, 2);
  threads.insert(threads.end(), renderer, renderer + count);
  return threads;
}

void StartStackProfile() { StartProfile(kProfileSeconds); }

void RequestDrawDump(const char* trigger, u32 frames) {
  std::error_code ignored;
  fs::create_directories(DrawDumpDirectory(), ignored);
  const std::string name =
      fmt::format("capture_{:%Y%m%d_%H%M%S}", fmt::localtime(std::time(nullptr)));
  const std::string base = RuntimeConfigFile::PathToUtf8(DrawDumpDirectory() / name);
  if (frames < 2) {
    ochre_request_draw_dump(base.c_str());
  } else {
    ochre_request_draw_dump_burst(base.c_str(), frames);
  }
  // The pictures of a burst are numbered from 0, so the last of eight ends in _f7.bmp. A single
  // one has no number.
  const std::string last = frames < 2 ? ".bmp" : fmt::format("_f{}.bmp", frames - 1);
  // A newer request replaces the awaited one, so the player hears of the latest only. FollowDump
  // gives up after five seconds.
  g_awaitedDump = {base + last, frames, platform::SteadyNanos() + 5 * kSecond};
  std::cerr << fmt::format("[runtime-config] [draw-dump] trigger={} base={} frames={}", trigger,
                           base, frames)
            << std::endl;
}

void CreateBugReport(const char* trigger) {
  const std::string page = PROJECT_PAGE;
  // relative_path takes the root off the title's folder: an absolute path on the right of / would
  // replace the NAND root instead of going below it.
  BugReport::Create(
      trigger, {.version = std::string(UpdateCheck::kVersion),
                .author = kMaker,
                .forum = page.empty() ? "" : page + "/discussions",
                .gpu = ochre_get_adapter_name(),
                .display = DescribeDisplay(),
                .saveFolder = RuntimeNandPath::DiscoverNandRootPath() /
                              fs::path(TitleDataFolder()).relative_path(),
                .captureFrame = [](const char* path) { ochre_request_frame_capture(0, path); }});
  g_reportAwaited = true;
  ShowNotice(NoticeAbout::BugReport, BugReport::Status());
}

void PollCaptureRequests() {
  // Built in the first call, which is when its environment variables are read and its time begins
  // to count.
  static TimedProfile profile;
  profile.Poll();
  PollRequestFile();
  PollTestReport();
  FollowDump();
  FollowReport();
}

}  // namespace settings_overlay
