// Every way in which the program can fail, provoked in the real program. Needs a display.
#include <gtest/gtest.h>
#include <signal.h>

#include <sstream>
#include <thread>

#include "config/window_placement.h"
#include "tests/support/installation.h"
#include "tests/support/player_windows.h"

namespace {

namespace fs = std::filesystem;

// Starts the real program around the failing game, each time with one named failure, and judges it
// from outside: by exit code, screen output, transcript, crash files and windows. Fail hands the
// name over in the environment and returns when the program has ended, so whatever must happen
// meanwhile runs in the watch callback or on a second thread. The FatalPaths tests expect a report
// or a clear message; the CleanEnds tests expect exit code 0 and no crash file, except for the
// game that hangs. Each Program is an installation of its own, and runs that share one also share
// its files.
class Program : public Installation {
 public:
  Program() : Installation(FAILING_GAME) {}

  ProgramRun Fail(const std::string& how, ProgramSetup setup = {}) {
    // Added to a copy of the setup, behind the caller's own entries.
    setup.environment.push_back("OXBARROW_TEST_FAILURE=" + how);
    return Run(setup);
  }
};

// Counts without overlap: "aa" is found twice in "aaaa". The text sought must not be empty, or the
// search would stay in one place.
size_t Count(const std::string& text, std::string_view what) {
  size_t count = 0;
  for (size_t at = 0; (at = text.find(what, at)) != std::string::npos; at += what.size()) ++count;
  return count;
}

// Lines that were on the screen but not in the transcript.
std::string MissingLines(const std::string& screen, const std::string& transcript) {
  std::string missing;
  std::istringstream lines(screen);
  for (std::string line; std::getline(lines, line);) {
    // Looks for the line anywhere in the transcript, even inside a longer line. Order and
    // repetition do not count.
    if (transcript.find(line) == std::string::npos) missing += line + "\n";
  }
  return missing;
}

struct FatalCase {
  // The name of an entry in the failing game's table.
  const char* how;
  // Without the "crash_" in front and the ".txt" behind, which the test adds.
  const char* crashFile;
  // The beginning of the popup's reason, as the suppressed dialog prints it.
  const char* popupReason;
  const char* said;  // somewhere on the screen
  // False where the failure may be met on a stack that does not lead through the guest function,
  // such as a fiber's or another thread's.
  bool namesGuestFunction = true;
};

// A game without a picture helps nobody, and a crash report neither.
TEST(FatalPaths, SaysWhatAPictureNeeds) {
  struct Case {
    std::vector<std::string> environment;
    const char* said;
  };
  // Not const, because the loop adds a variable to each environment.
  for (Case& c : std::vector<Case>{
           {{"VK_DRIVER_FILES=/none"}, "mesa-vulkan-drivers"},
           {{"DISPLAY=:9999", "WAYLAND_DISPLAY"}, "No window can be opened here"},
           {{"DISPLAY=:9999", "WAYLAND_DISPLAY=wayland-9999"}, "Install the package xwayland"}}) {
    Program program;
    c.environment.push_back("OXBARROW_AUTOMATED_PROBE=1");
    // No failure has an empty name, so the game itself would end well: the exit code 1 has to come
    // from the start-up.
    const ProgramRun run = program.Fail("", {.environment = c.environment});
    EXPECT_EQ(run.exitCode, 1) << run.output;
    EXPECT_NE(run.output.find(c.said), std::string::npos) << run.output;
    // A missing driver or display is explained to the player, but leaves no crash report.
    EXPECT_EQ(run.output.find("crash artifacts"), std::string::npos) << run.output;
  }
}

TEST(FatalPaths, EachEndsInACompleteReport) {
  const FatalCase cases[] = {
      {"exception", "exception", "a runtime exception occurred", "the guest gave up"},
      {"graphics command", "exception", "a runtime exception occurred",
       "consumer failed; error rethrown on guest thread", false},
      {"guest fault", "access_violation", "a guest memory access was out of bounds",
       "Nearest region: "},
      {"load from nowhere", "sigabrt", "unmapped guest address", "guest address: 0x70000000"},
      {"store into code", "sigabrt", "forbidden executable memory write",
       "FATAL unsupported executable write"},
      {"call of nothing", "missing_target", "Missing translated function",
       "target 0x80123454 not translated"},
      {"jump to nothing", "missing_jump_target", "Missing indirect jump target",
       "target 0x0 is not a registered function"},
      {"abort", "sigabrt", "a fatal internal error occurred", "The process called abort"},
      {"odd exception", "terminate", "an unhandled C++ exception occurred",
       "Unhandled non-std C++ exception."},
      {"worker exception", "terminate", "an unhandled C++ exception occurred", "worker gave up",
       false},
      {"native fault", "seh", "a native crash occurred",
       "attempted a write at host address 0x2000"},
      {"call into nowhere", "seh", "a native crash occurred", "a call at host address 0x12345678"},
      {"call of guest memory", "seh", "a native crash occurred", "a call at host address 0x1000"},
      // Whichever thread meets the damage first.
      {"destroyed heap", "sigabrt", "a fatal internal error occurred", "The process called abort",
       false},
      {"abort inside malloc", "sigabrt", "a fatal internal error occurred",
       "The process called abort", false},
      {"native fault on a fiber", "seh", "a native crash occurred", "Access type: write at 0x2000",
       false},
      {"native fault on a worker", "seh", "a native crash occurred", "Native fault SIGSEGV", false},
      {"stack overflow on a fiber", "seh", "a native crash occurred", "Native fault SIGSEGV",
       false},
      {"two faults at once", "seh", "a native crash occurred", "Native fault SIGSEGV", false},
      {"error code", "exitcode", "the runtime exited with an error", "", true},
  };
  // Every row goes through the same checks: one popup, one crash file with registers and stack,
  // and both memory images.
  for (const FatalCase& row : cases) {
    SCOPED_TRACE(row.how);
    Program program;
    const ProgramRun run = program.Fail(row.how);
    EXPECT_EQ(run.exitCode, 1) << run.output;
    // Exactly once, which matters most for two faults at once and for a fault that leads to an
    // abort.
    EXPECT_EQ(Count(run.output, std::string("[probe-fatal-dialog-suppressed] ") + row.popupReason),
              1u)
        << run.output;
    EXPECT_NE(run.output.find(row.said), std::string::npos) << run.output;
    EXPECT_EQ(MissingLines(run.output, program.Transcript()), "");

    // The list must hold this one name and nothing else.
    EXPECT_EQ(program.CrashFiles(), std::string("crash_") + row.crashFile + ".txt ");
    const std::string crash =
        ReadFile(program.LogFolder() / (std::string("crash_") + row.crashFile + ".txt"));
    // The value that the failing game put into register 29 before it failed. It must be there even
    // when a worker or a fiber failed.
    EXPECT_NE(crash.find("r29=0x1234ABCD"), std::string::npos) << crash;
    // A slow disc needs a minute for the images.
    EXPECT_LT(crash.find("host stack trace (most recent call first)"),
              crash.find("MEM1 snapshot written"))
        << crash;
    // The trace must name the function twice over, by its host symbol and by its guest address.
    if (row.namesGuestFunction) {
      EXPECT_NE(crash.find("!func_80012000 + 0x"), std::string::npos) << crash;
      EXPECT_NE(crash.find("PPC:0x80012000"), std::string::npos) << crash;
    }
    // 0x1800000 bytes are 24 MiB, and the 0x8000000 of the second image are 128 MiB.
    EXPECT_EQ(fs::file_size(program.LogFolder() / "mem1.bin"), 0x1800000u);
    EXPECT_EQ(fs::file_size(program.LogFolder() / "mem1.bin.mem2"), 0x8000000u);
  }
}

TEST(FatalPaths, StartUpThatCannotSucceedIsReportedToo) {
  {
    Program program;
    // The first argument is accepted, the second lacks its last letter and must be refused rather
    // than ignored.
    const ProgramRun run = program.Fail("none", {.arguments = {"--skip-intro", "--skip-intr"}});
    EXPECT_EQ(run.exitCode, 1);
    EXPECT_NE(run.output.find("a runtime exception occurred: The game runtime only accepts "
                              "--skip-intro; use Config.toml through the installed host."),
              std::string::npos)
        << run.output;
    EXPECT_EQ(program.CrashFiles(), "crash_exception.txt ");
  }
  {
    Program program;
    WriteFile(program.Data() / "Config.toml", "[paths]\nnand_root = 'gone'\n");
    // With "none" the game would return zero, so the failure can come only from the folder named
    // in the configuration.
    const ProgramRun run = program.Fail("none");
    EXPECT_EQ(run.exitCode, 1);
    // A relative path in the configuration is taken from the data folder, and the message shows
    // the full path.
    EXPECT_NE(run.output.find("[nand] ERROR: Configured NAND root is not an existing directory: " +
                              (program.Data() / "gone").string()),
              std::string::npos)
        << run.output;
    EXPECT_EQ(program.CrashFiles(), "crash_nand_root.txt ");
    EXPECT_EQ(MissingLines(run.output, program.Transcript()), "");
  }
  {
    Program program;
    WriteFile(program.Data() / "Config.toml", "[paths]\niso_path = 'gone.iso'\n");
    const ProgramRun run = program.Fail("none");
    EXPECT_EQ(run.exitCode, 1);
    EXPECT_NE(run.output.find((program.Data() / "gone.iso").string()), std::string::npos)
        << run.output;
    // A missing image is reported under the disc's name, though the setting is iso_path.
    EXPECT_EQ(program.CrashFiles(), "crash_dvd_root.txt ");
    EXPECT_EQ(MissingLines(run.output, program.Transcript()), "");
  }
}

TEST(FatalPaths, WithoutADisplayTheTextGoesToTheScreen) {
  Program program;
  // The unknown argument is what fails here, before the game gets to run.
  const ProgramRun run = program.Fail(
      "none", {.arguments = {"--unknown"},
               .environment = {"DISPLAY", "WAYLAND_DISPLAY", "OXBARROW_AUTOMATED_PROBE"}});
  EXPECT_EQ(run.exitCode, 1);
  EXPECT_EQ(Count(run.output,
                  "Skelmar_3 PC - Fatal Error: The game stopped because a runtime "
                  "exception occurred.\n\n"),
            1u)
      << run.output;
  // The text has to tell the player where the logs lie.
  EXPECT_NE(run.output.find(program.LogFolder().string()), std::string::npos);
}

TEST(FatalPaths, OnePopupWaitsForThePlayer) {
  // The guest fault, the abort that follows it: two reports.
  Program program;
  // On a thread of its own and started first, because Fail does not return while the popup waits
  // to be closed.
  std::thread player([] {
    EXPECT_TRUE(CloseWindowTitled("Skelmar_3 PC - Fatal Error", 30));
    // The second look must find nothing: the abort may not open another popup.
    EXPECT_FALSE(CloseWindowTitled("Skelmar_3 PC - Fatal Error", 2));
  });
  const ProgramRun run =
      program.Fail("load from nowhere", {.environment = {"OXBARROW_AUTOMATED_PROBE"}});
  player.join();
  EXPECT_EQ(run.exitCode, 1) << run.output;
  // One crash file remains, and it is named after the abort.
  EXPECT_EQ(program.CrashFiles(), "crash_sigabrt.txt ");
}

// The message belongs to a process of its own, which must not outlive the program.
TEST(FatalPaths, AnInterruptTakesTheMessageAway) {
  struct Case {
    const char* how;
    int signal;
    const char* before;  // on the screen, before the message
    const char* title;
    // Becomes the whole Config.toml; only the last case needs one, to fail at the missing image.
    const char* config = "";
  };
  const Case cases[] = {
      {"exception", SIGINT, "crash artifacts written", "Skelmar_3 PC - Fatal Error"},
      {"native fault", SIGTERM, "crash artifacts written", "Skelmar_3 PC - Fatal Error"},
      {"none", SIGINT, "host-cpu", "Disc image", "[paths]\niso_path = 'gone.iso'\n"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.how);
    Program program;
    WriteFile(program.Data() / "Config.toml", c.config);
    // The callback is called again and again as output arrives, but the signal may go out just
    // once.
    bool sent = false;
    const ProgramRun run =
        program.Fail(c.how, {.environment = {"OXBARROW_AUTOMATED_PROBE"},
                             .seconds = 30,
                             .watch = [&](int process, const std::string& output) {
                               if (sent || output.find(c.before) == std::string::npos) return;
                               sent = true;
                               // Waits for the window, so that the signal arrives while the
                               // message is on the screen and not before.
                               EXPECT_TRUE(WaitForWindowTitled(c.title, 20));
                               kill(process, c.signal);
                             }});
    // 130 is 128 + 2, the shell's code for SIGINT. The program gives it for SIGTERM too, where a
    // shell would say 143.
    EXPECT_EQ(run.exitCode, 130) << run.output;
    int looks = 0;  // a busy system takes its time to end it
    // Ends as soon as the window is gone. Fifty looks with a pause of 200 ms after each make at
    // least ten seconds of patience.
    while (looks < 50 && WaitForWindowTitled(c.title, 1)) {
      ++looks;
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
    }
    EXPECT_LT(looks, 50) << "still on the screen";
  }
}

TEST(CleanEnds, TheGameReturns) {
  // The three runs below share this installation, so later ones start with the files of the
  // earlier ones.
  Program program;
  ProgramRun run = program.Fail("none");
  EXPECT_EQ(run.exitCode, 0);
  // The zero that the failing game leaves in register 3.
  EXPECT_NE(run.output.find("[runtime] func_80006320 => 0x0 (0)\n"), std::string::npos)
      << run.output;
  // The closing line must be the very last one, so nothing may be written after it.
  EXPECT_TRUE(program.Transcript().ends_with("\n[runtime] process transcript ended\n"));
  EXPECT_EQ(MissingLines(run.output, program.Transcript()), "");
  EXPECT_EQ(program.CrashFiles(), "");

  // The second start reads what the first one wrote.
  WriteFile(program.Data() / "Config.toml", "[video]\nwindow_width = 700\nwidescreen = false\n");
  // The height is not configured and stays at 480, while the width becomes 700 and the aspect 4:3.
  run = program.Fail("none");
  EXPECT_EQ(run.exitCode, 0);
  EXPECT_NE(
      run.output.find(" window=700x480 native=700x480 viewportPolicy=fit presentAspect=4:3\n"),
      std::string::npos)
      << run.output;

  // An exit with code 0 counts as a clean end even when it is called on a fiber's stack.
  run = program.Fail("exit from a fiber");
  EXPECT_EQ(run.exitCode, 0) << run.output;
}

// Plays until the window is open, gives it a new size, and then ends the program in the way of the
// caller. The end must be clean and the new size kept. A plain function pointer is enough, as the
// callers' lambdas capture nothing.
void EndWhilePlaying(void (*end)(int process)) {
  Program program;
  bool started = false;
  const ProgramRun run =
      program.Fail("play", {.watch = [&](int process, const std::string& output) {
                     // Skips the calls before the game says that it plays, and those after the end
                     // was asked for.
                     if (started || output.find("playing\n") == std::string::npos) return;
                     started = true;
                     // A player needs longer than the window does to open.
                     std::this_thread::sleep_for(WindowPlacementPersistence::kOpeningTime * 1.5);
                     // Comes before the end, so that there is a change for the program to save.
                     EXPECT_TRUE(ResizeWindowTitled("Skelmar_3 PC", 800, 600, 10, process));
                     end(process);
                   }});
  EXPECT_EQ(run.exitCode, 0) << run.output;
  EXPECT_EQ(MissingLines(run.output, program.Transcript()), "");
  EXPECT_EQ(program.CrashFiles(), "");
  const std::string config = ReadFile(program.Data() / "Config.toml");
  // Both values must stand in neighbouring lines, width first.
  EXPECT_NE(config.find("\nwindow_width = 800\nwindow_height = 600\n"), std::string::npos)
      << config;
}

TEST(CleanEnds, ThePlayerClosesTheWindow) {
  EndWhilePlaying([](int process) { EXPECT_TRUE(CloseWindowTitled("Skelmar_3 PC", 10, process)); });
}

TEST(CleanEnds, TheTerminalInterrupts) {
  // A game that still polls its retraces ends with 0 here; the hanging one below needs more and
  // ends with 130.
  EndWhilePlaying([](int process) { kill(process, SIGINT); });
}

// Both the system and the shell say so.
TEST(CleanEnds, TheTerminalCloses) {
  EndWhilePlaying([](int process) {
    kill(process, SIGHUP);
    kill(process, SIGHUP);
  });
}

TEST(CleanEnds, AHangingGameIsEndedWithAReport) {
  struct Case {
    const char* how;
    // The first request to end, made once the game hangs.
    bool (*ask)(int process);
    const char* answer;  // on the screen
    // The second push, made after the answer appeared. It does nothing for the closed window,
    // where the program must end the hanging game by itself.
    bool (*insist)(int process);
  };
  const auto interrupt = [](int process) { return kill(process, SIGINT) == 0; };
  const Case cases[] = {
      {"interrupted twice", interrupt, "closing the game", interrupt},
      {"window closed", [](int process) { return CloseWindowTitled("Skelmar_3 PC", 10, process); },
       "takes no notice", [](int) { return true; }},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.how);
    Program program;
    // Counts the steps: 0 before the game hangs, 1 after asking, 2 after insisting.
    int done = 0;
    const auto follow = [&](int process, const std::string& output) {
      if (done == 0 && output.find("hanging\n") != std::string::npos) {
        done = 1;
        EXPECT_TRUE(c.ask(process));
      }
      // Not an else branch, so an answer that is already in the output is taken in the same call.
      if (done == 1 && output.find(c.answer) != std::string::npos) {
        done = 2;
        EXPECT_TRUE(c.insist(process));
      }
    };
    const ProgramRun run = program.Fail("hang", {.watch = follow});
    // Shows that the answer was seen; otherwise the program would have ended for some other
    // reason.
    EXPECT_EQ(done, 2);
    EXPECT_EQ(run.exitCode, 130) << run.output;
    EXPECT_EQ(MissingLines(run.output, program.Transcript()), "");
    // What did its threads wait for?
    const std::string crash = ReadFile(program.LogFolder() / "crash_hang.txt");
    // The addresses are those that the "hang" entry wrote into guest memory: the holder
    // 0x80600000, the waiter 0x80610000 and the mutex 0x80620000. The saved position 0x80012010
    // lies 0x10 behind func_80012000. The report must also show the host stacks of the game's and
    // the frame thread.
    for (const char* fact : {"0x80600000 runs", "pc=0x80012010<func_80012000+0x10>",
                             "0x80610000 waits for mutex 0x80620000, which thread 0x80600000 holds",
                             "(Kelvane game (g):", "!func_80012000 + 0x", "(Ochre frames):"}) {
      EXPECT_NE(crash.find(fact), std::string::npos) << fact << "\n" << crash;
    }
  }
}

}  // namespace
