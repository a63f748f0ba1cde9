// F5 to F9 and F12 as the player presses them, and what they leave in his folders.
#include <SDL3/SDL_timer.h>
#include <X11/keysym.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <optional>

#include "config/config_places.h"
#include "diagnostics/bug_report.h"
#include "diagnostics/stack_profiler.h"
#include "overlay/settings_overlay.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/overlay/panel_user.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;
using test::Pass;
using test::Tap;

class Machine : public testing::Environment {
 public:
  // The variables come first, so that the settings and the profiler find them when they start. The
  // data folder is a temporary one, which keeps the player's own files out of the tests.
  void SetUp() override {
    setenv("XDG_DATA_HOME", home_.Path().c_str(), 1);
    setenv("OXBARROW_STACK_PROFILE_AT", "0", 1);
    setenv("OXBARROW_KELVANE_SHOW_PERFORMANCE", "1", 1);
    renderer_.emplace();
    settings_overlay::ImGuiInit(&renderer_->info().windowSize);
    settings_overlay::InitializeRuntimeSettings();
    Pass(2);
  }
  void TearDown() override { renderer_.reset(); }

 private:
  TemporaryFolder home_;
  // Optional, so that the renderer is built in SetUp and ends in TearDown, not when the
  // environment object itself is made or destroyed.
  std::optional<test::TestRenderer> renderer_;
};
// Registered during static initialisation, before the tests start. GoogleTest owns the object and
// deletes it.
[[maybe_unused]] const auto* const kMachine = testing::AddGlobalTestEnvironment(new Machine);

fs::path Logs() { return RuntimeConfigFile::ApplicationDataDirectory() / "Logs"; }

// Names with dates left out.
std::string Files(const fs::path& folder) {
  // With an error code, a folder that doesn't exist gives an empty text and not an exception.
  std::error_code error;
  std::vector<std::string> names;
  for (const auto& entry : fs::directory_iterator(folder, error)) {
    std::string name = entry.path().filename();
    // Dropping the digits makes names predictable: capture_12_34.draws.txt becomes
    // capture__.draws.txt.
    std::erase_if(name, [](char letter) { return letter >= '0' && letter <= '9'; });
    names.push_back(name);
  }
  // A directory lists its entries in no fixed order.
  std::ranges::sort(names);
  std::string all;
  for (const std::string& name : names) all += name + " ";
  return all;
}

template <typename Condition>
bool PassUntil(Condition condition) {
  // Up to 1000 passes with 10 ms between them, so at least ten seconds before it gives up. The
  // condition is asked once more at the end, and that answer counts.
  for (int i = 0; i < 1000 && !condition(); ++i) {
    Pass();
    SDL_Delay(10);
  }
  return condition();
}

TEST(Captures, PerformanceWindowIsRemembered) {
  constexpr const char* kWindow = "Game performance [F9]";
  const auto config = [] { return ReadFile(RuntimeConfigFile::ResolveConfigPath()); };
  EXPECT_TRUE(FindPanel(kWindow)) << "the environment asks for it";
  // What the environment switches on is not written to the player's file. Only his own key press
  // is, which saves false below.
  EXPECT_EQ(config().find("show_performance_panel"), std::string::npos);
  Tap(XK_F9);
  Pass(2);
  EXPECT_FALSE(FindPanel(kWindow));
  EXPECT_NE(config().find("show_performance_panel = false"), std::string::npos);
}

TEST(Captures, ProfileIsRecordedWhenAskedFor) {
  EXPECT_TRUE(StackProfiler::IsRunning()) << "the environment asks for it";
  EXPECT_TRUE(FindPanel("##profile_recording"));
}

TEST(Captures, ThePlayerHearsWhenNoneCouldBeWritten) {
  // A plain file takes the place of the folder, so no capture can be written and a notice has to
  // appear. It is removed at the end because the next test needs the folder.
  WriteFile(Logs() / "captures", "no folder");
  Tap(XK_F7);
  EXPECT_TRUE(PassUntil([] { return FindPanel("##notices") != nullptr; }));
  fs::remove(Logs() / "captures");
}

TEST(Captures, DrawsAreDumped) {
  const fs::path folder = Logs() / "captures";
  // A file of this name asks for a capture without a key, and is gone once it has been served.
  WriteFile(folder / "request", "");
  EXPECT_TRUE(PassUntil([&] {
    return Files(folder).find("capture__.draws.txt") != std::string::npos;
  })) << Files(folder);
  EXPECT_FALSE(fs::exists(folder / "request"));
  // Clears the first capture away, so that the count below sees only what F5 makes: eight dumps.
  fs::remove_all(folder);
  Tap(XK_F5);
  const auto dumps = [&] {
    size_t count = 0;
    for (const auto& entry : fs::directory_iterator(folder)) {
      count += entry.path().string().ends_with(".draws.txt");
    }
    return count;
  };
  EXPECT_TRUE(PassUntil([&] { return dumps() == 8; })) << Files(folder);
}

TEST(Captures, ReportShowsTheGame) {
  Tap(XK_F12);
  ASSERT_TRUE(PassUntil([] { return BugReport::Status().starts_with("Report saved: "); }))
      << BugReport::Status();
  // The status ends with the path of the saved report. Without its extension, that is the folder
  // in which the screenshot must lie.
  const fs::path folder = fs::path(BugReport::Status().substr(std::string("Report saved: ").size()))
                              .replace_extension();
  EXPECT_TRUE(fs::exists(folder / "screenshot.png")) << Files(folder);
}

}  // namespace
