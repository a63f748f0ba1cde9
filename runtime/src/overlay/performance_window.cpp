/*
 * Shows frame times, the load of processor and graphics card and the renderer's counters in a
 * small window, and a note about a stack profile. Before a frame, PreparePerformance stores a
 * changed visibility, switches the renderer's stage timing along with the window and tells whether
 * there is something to draw; DrawPerformance then draws it. The host is sampled and its load
 * logged only while the window is shown. Both entry points bring the one ProfileNote up to date.
 */
#include "overlay/performance_window.h"

#include <fmt/format.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <iostream>
#include <span>

#include "config/user_config.h"
#include "diagnostics/host_performance.h"
#include "diagnostics/stack_profiler.h"
#include "ochre.h"
#include "overlay/appearance.h"
#include "overlay/captures.h"
#include "overlay/notices.h"
#include "overlay/overlay_windows.h"
#include "platform/precise_sleep.h"

namespace settings_overlay {

// Written from outside, by the window's close box and by the first StoreVisibility(), which
// compares it with the value stored last.
bool g_showPerformanceDiagnostics = false;

namespace {

constexpr s64 kSecond = 1'000'000'000;
constexpr size_t kShownThreads = 4;

Setting<bool>& ShowPanel() { return RuntimeConfigFile::Get().show_performance_panel; }

// The environment may decide how the window starts; what the player does later counts for the next
// start all the same.
void StoreVisibility() {
  // Runs once and sets both from the configuration, so a value given to the flag before the first
  // call is lost. Since `stored` begins with what the start got, only a later change is written.
  static bool stored = g_showPerformanceDiagnostics = ShowPanel().Value();
  if (stored == g_showPerformanceDiagnostics) return;
  stored = g_showPerformanceDiagnostics;
  ShowPanel().Set(stored);
}

std::span<const HostPerformance::Thread> BusiestThreads(const HostPerformance::Snapshot& host) {
  // The first ones as the snapshot has them: its order decides which threads are shown. first()
  // must not ask for more than there are, hence the minimum. The span points into `host` and must
  // not outlive it.
  return std::span(host.threads).first(std::min(host.threads.size(), kShownThreads));
}

void LogHostLoad(const HostPerformance::Snapshot& host) {
  static s64 nextLog = 0;
  const s64 now = platform::SteadyNanos();
  // At most one line in five seconds. The first valid sample is logged at once, and an invalid one
  // doesn't move the next time.
  if (!host.cpuValid || now < nextLog) return;
  nextLog = now + 5 * kSecond;
  std::string line = fmt::format(
      "[runtime-config] [kelvane-host-load] process_cpu_percent={:g} busy_logical_processors={:g} "
      "logical_processors={} gpu_valid={:d} gpu_engine_max_percent={:g} gpu_engine={}",
      host.cpuPercent, host.cpuCores, host.processorCount, host.gpuValid, host.gpuPercent,
      host.gpuEngine);
  for (const HostPerformance::Thread& thread : BusiestThreads(host)) {
    line += fmt::format(" tid={} cpu_one_logical_percent={:g}", thread.id, thread.cpuPercent);
  }
  std::cerr << line << std::endl;
}

void DrawProcessors(const HostPerformance::Snapshot& host) {
  if (!host.cpuValid) {
    ImGui::TextDisabled("CPU: waiting for the first sample...");
    return;
  }
  ImGui::Text("Game CPU: %.1f%% total | equiv. %.2f/%u logical CPUs", host.cpuPercent,
              host.cpuCores, host.processorCount);
  ImGui::TextDisabled("Per thread: 100%% = one busy logical processor");
  // Pushed only after the early return above, so that each push meets its pop.
  ImGui::PushStyleColor(ImGuiCol_PlotHistogram, ImGui::GetColorU32(ImGuiCol_ButtonActive));
  for (const HostPerformance::Thread& thread : BusiestThreads(host)) {
    const std::string label = fmt::format("TID {}: {:.1f}%", thread.id, thread.cpuPercent);
    // A thread at 37 % fills 0.37 of the bar. More than 100 % would overfill it, so the bar stops
    // at 1 while the label keeps the true figure.
    const f32 share = std::clamp(static_cast<f32>(thread.cpuPercent * 0.01), 0.0f, 1.0f);
    ImGui::ProgressBar(share, {Em(22), 0}, label.c_str());
  }
  ImGui::PopStyleColor();
}

void DrawGraphicsCard(const HostPerformance::Snapshot& host) {
  if (host.gpuValid) {
    ImGui::Text("Game GPU: %.1f%% | engine: %s", host.gpuPercent, host.gpuEngine.c_str());
  } else {
    ImGui::TextDisabled("Game GPU: driver counter unavailable / starting");
  }
  ImGui::TextDisabled("GPU: usage as the driver counts it; GPU time in ms is not instrumented");
}

void DrawRendererStatistics() {
  const OchreStats* stats = ochre_get_stats();
  if (!stats) return;
  // The counters are atomic and loaded one by one, so the figures of a line need not stem from the
  // same moment. 1536 bytes become 1.5 KiB.
  const auto kiB = [](const std::atomic<u32>& bytes) { return bytes.load() / 1024.0; };
  ImGui::Text("Draws: %u | batched: %u | pending shaders: %u", stats->drawCount.load(),
              stats->mergedDrawCount.load(), stats->queuedPipelines.load());
  ImGui::Text("Vertices %.1f KiB | indices %.1f KiB | textures %.1f KiB", kiB(stats->vertexBytes),
              kiB(stats->indexBytes), kiB(stats->textureBytes));
}

void DrawRendererStages() {
  // In the order of timing.stageMs: the name and the time of a stage share an index.
  constexpr const char* kStages[] = {"Assemble unbatched draws", "Textures (incl. validation)",
                                     "Static textures (sub-stage)", "Bindings", "Uniforms"};
  OchreProducerTiming timing{};
  ochre_get_producer_timing(&timing);
  ImGui::TextUnformatted("CPU render stages: ms/s incl. waits (estimated)");
  // Also keeps the division below from a window of zero length.
  if (timing.windowMs <= 0) {
    ImGui::TextDisabled("Waiting for renderer samples (~5 s)...");
    return;
  }
  for (size_t i = 0; i < std::size(kStages); ++i) {
    // Scaled to one second: 30 ms spent within a window of 5000 ms are shown as 6.0 ms/s.
    ImGui::Text("%s: %.1f ms/s", kStages[i], timing.stageMs[i] * 1000 / timing.windowMs);
  }
  ImGui::TextDisabled("Sampling 1/64; window %.1f s. Inclusive times: do not add them up.",
                      timing.windowMs * 0.001);
}

void DrawContents(const HostPerformance::Snapshot& host) {
  OchrePresentTiming timing{};
  ochre_get_present_timing(&timing);
  ImGui::Text("FPS %.1f | frame %.2f ms | p95 %.2f ms", timing.framesPerSecond, timing.meanMs,
              timing.p95Ms);
  DrawProcessors(host);
  DrawGraphicsCard(host);
  DrawRendererStatistics();
  ImGui::Separator();
  DrawRendererStages();
  ImGui::TextDisabled("F9 shows/hides. Host CPU/GPU refresh every second.");
  ImGui::PushTextWrapPos(Em(30));  // the status may end with a long path
  ImGui::Text("F8 stack profile %.0f s: %s", kProfileSeconds, StackProfiler::Status().c_str());
  ImGui::PopTextWrapPos();
}

void DrawWindow() {
  // Outlives the single pass, so the sampler keeps its state from one pass to the next, also while
  // the window is hidden.
  static HostPerformance::Sampler sampler;
  const HostPerformance::Snapshot& host = sampler.Poll();
  LogHostLoad(host);
  // Leaves room for the top bar if that is open. The position is set once, so the window doesn't
  // jump when the bar opens later, and stays where the player drags it.
  const f32 top = ImGui::GetFrameHeight() * (g_topBarVisible ? 2.5f : 1.5f);
  ImGui::SetNextWindowPos({10, top}, ImGuiCond_Once);
  ImGui::SetNextWindowBgAlpha(0.82f);
  // Behind the settings: they are opened for a moment, this one stays.
  constexpr ImGuiWindowFlags kFlags = ImGuiWindowFlags_AlwaysAutoResize |
                                      ImGuiWindowFlags_NoBringToFrontOnFocus |
                                      ImGuiWindowFlags_NoSavedSettings |
                                      ImGuiWindowFlags_NoFocusOnAppearing | ImGuiWindowFlags_NoNav;
  // The close box clears the flag directly; the next PreparePerformance() notices and stores that.
  if (ImGui::Begin("Game performance [F9]", &g_showPerformanceDiagnostics, kFlags)) {
    // Close together: two dozen lines must fit into a small window.
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {Em(0.5f), std::round(Em(0.12f))});
    ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, {Em(0.3f), 0});
    DrawContents(host);
    ImGui::PopStyleVar(2);
  }
  ImGui::End();
}

// ---- The note about a profile

struct ProfileNote {
  // The state at the last Follow(). A difference from the present one marks the start or the end
  // of a recording.
  bool wasRunning = false;
  s64 startedAt = 0;
  s64 finishedAt = 0;  // 0: none yet

  // True while there is something to say.
  bool Follow() {
    const bool running = StackProfiler::IsRunning();
    const s64 now = platform::SteadyNanos();
    if (running && !wasRunning) startedAt = now;
    if (!running && wasRunning) finishedAt = now;
    wasRunning = running;
    // A recording that ended at 20 s is still reported at 23.9 s and no longer at 24 s.
    return running || (finishedAt != 0 && now - finishedAt < 4 * kSecond);
  }
  void Draw() const {
    // Needs its name: the destructor ends the window, and an unnamed object would be gone before
    // the text is drawn.
    const NoticeWindow window("##profile_recording", {12, 12}, {0, 0}, 0.6f);
    // Relies on Follow() having just been called; DrawPerformance() does so right before.
    if (wasRunning) {
      constexpr ImVec4 kRecording{1, 0.3f, 0.3f, 1};
      const f64 seconds = static_cast<f64>(platform::SteadyNanos() - startedAt) / kSecond;
      ImGui::TextColored(kRecording, "Recording F8 profile: %.0f / %.0f s", seconds,
                         kProfileSeconds);
    } else if (StackProfiler::SavedLast()) {
      ImGui::TextUnformatted("F8 profile saved to Logs/profiles");
    } else {
      ImGui::TextColored(colors::kProblem, "F8 profile: %s", StackProfiler::Status().c_str());
    }
  }
};
ProfileNote g_profileNote;

}  // namespace

bool PreparePerformance() {
  // Has to come first, because its first call loads the flag that the lines below read.
  StoreVisibility();
  ochre_set_producer_profiling(g_showPerformanceDiagnostics);
  // Follow() stands on the left so that it runs in each frame; behind a true flag it would be
  // skipped.
  return g_profileNote.Follow() || g_showPerformanceDiagnostics;
}

void DrawPerformance() {
  if (g_showPerformanceDiagnostics) DrawWindow();
  // Asked again instead of keeping the earlier answer, since the recording may have ended or the
  // four seconds may have run out in between.
  if (g_profileNote.Follow()) g_profileNote.Draw();
}

}  // namespace settings_overlay
