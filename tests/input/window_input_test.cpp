// Keys, buttons and movements from the display server to the game's memory. Needs a display.
#include <gtest/gtest.h>

#include "tests/support/program_run.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// Runs the built games as separate programs and judges them by exit code and output. Start gives
// each run a folder of its own and waits for its end, PlayerLines picks out what the player in the
// program said, and ExpectSaid looks there for a yes to each check. The texts must therefore match
// those the games pass to Say, word for word.
std::string PlayerLines(const std::string& output) {
  std::string lines;
  std::istringstream in(output);
  for (std::string line; std::getline(in, line);) {
    if (line.starts_with("[player]")) lines += line + "\n";
  }
  return lines;
}

// Beside a link to the program, so that it has an installation of its own.
ProgramRun Start(const fs::path& built, std::vector<std::string> environment = {}) {
  // Stays in scope until RunToEnd has returned, since the program runs from this folder.
  const TemporaryFolder home;
  // A hard link has no target that the program's path could be resolved to, unlike a symbolic one.
  // It needs both folders on the same file system.
  fs::create_hard_link(built, home / built.filename());
  for (const char* shared : {"game", "wii_bootstrap", "dsp_coef.bin"}) {
    fs::create_symlink(built.parent_path() / shared, home / shared);
  }
  WriteFile(home / "portable.txt", "");
  return RunToEnd(
      {.program = home / built.filename(), .environment = std::move(environment), .seconds = 200});
}

void ExpectSaid(const std::string& lines, std::initializer_list<const char*> all) {
  for (const char* done : all) {
    EXPECT_NE(lines.find(std::string(done) + ": yes"), std::string::npos) << done << "\n" << lines;
  }
}

TEST(WindowInput, ReachesTheGameWithinTheRetrace) {
  const ProgramRun run = Start(STEERED_GAME);
  const std::string lines = PlayerLines(run.output);
  EXPECT_EQ(run.exitCode, 0) << run.output;
  ExpectSaid(lines, {"the pointer follows the mouse", "B follows the space bar",
                     "A follows the left button", "the stick follows W",
                     "losing the focus releases all", "the mouse turns the view",
                     "the mouse raises the view", "Alt+Return is not the game's", "Return is",
                     "L switches mouse look", "and again after a loss of the focus",
                     "a pause is not caught up", "the pointer is back"});
  // Fails for a single input that was missed or late; the times behind it are printed but not
  // judged.
  EXPECT_NE(lines.find("inputs=120 missed=0 late=0 "), std::string::npos) << lines;
  std::cout << lines;
}

TEST(WindowInput, MissingCallbacksEndInAReport) {
  for (const auto& [callback, text] :
       {std::pair{"arrival", "Runtime error: Kelvane input callback is not translated"},
        {"state", "Runtime error: Kelvane WPADGetInfoAsync callback is not translated"}}) {
    const ProgramRun run = Start(STEERED_GAME, {std::string("OXBARROW_TEST_CALLBACK=") + callback});
    EXPECT_EQ(run.exitCode, 1) << callback;
    EXPECT_NE(run.output.find(text), std::string::npos) << run.output;
  }
}

TEST(WindowInput, PlaysARound) {
  const ProgramRun run = Start(PLAYED_GAME);
  const std::string lines = PlayerLines(run.output);
  EXPECT_EQ(run.exitCode, 0) << run.output;
  ExpectSaid(lines, {"a round begins", "fireflies are caught", "1 shows the view from within",
                     "the mouse turns it", "1 leads back", "Escape pauses"});
  std::cout << lines;
}

}  // namespace
