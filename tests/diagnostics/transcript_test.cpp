// The transcript redirects the process's own output, so each case runs in a process of its own.
#include "diagnostics/transcript.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <iostream>
#include <sstream>
#include <thread>
#include <vector>

#include "diagnostics/fatal_report.h"
#include "tests/support/temporary_folder.h"

namespace {

class TranscriptDeathTest : public testing::Test {
 protected:
  TranscriptDeathTest() { setenv("XDG_DATA_HOME", home_.Path().c_str(), 1); }
  // Reads the first run folder it meets. The home folder is new for each test and only the child
  // starts a transcript, so there is just one.
  std::string ConsoleLog() const {
    const std::filesystem::directory_iterator run(home_ / "Oxbarrow/Logs");
    return ReadFile(run->path() / "console.log");
  }

 private:
  TemporaryFolder home_;
};

void Start() {
  // The arguments are passed as pointers to char that isn't const, so they need arrays and not
  // string literals.
  char name[] = "program", argument[] = "--skip-intro";
  char* arguments[] = {name, argument};
  InitializeProcessTranscript(2, arguments);
  InitializeProcessTranscript(0, nullptr);  // only the first one counts
}

// The standard error stream isn't buffered, so a single line leaves the program in several pieces.
// Those of eight threads would mix if the transcript didn't keep them together.
TEST_F(TranscriptDeathTest, KeepsWholeLinesOfAllThreads) {
  constexpr int kThreads = 8;
  constexpr int kLines = 200;
  EXPECT_EXIT(
      {
        Start();
        std::vector<std::thread> writers;
        for (int i = 0; i < kThreads; ++i) {
          writers.emplace_back([i] {
            for (int line = 0; line < kLines; ++line) {
              std::cerr << "<" << i << " says " << line << " and " << line * 7 << ">" << std::endl;
            }
          });
        }
        for (std::thread& writer : writers) writer.join();
        ShutdownProcessTranscript();
        std::cerr << "after the end" << std::endl;
        _exit(0);
      },
      testing::ExitedWithCode(0), "<7 says 199 and 1393>\n(.|\n)*after the end");

  std::istringstream lines(ConsoleLog());
  int whole = 0;
  for (std::string line; std::getline(lines, line);) {
    int thread, number, product;
    char end = 0;
    // A line counts when its numbers fit together and nothing follows the bracket: for "<7 says
    // 199 and 1393>", 199 * 7 is 1393. Pieces of two lines run together fail one of these
    // conditions. All 1600 must pass.
    if (std::sscanf(line.c_str(), "<%d says %d and %d%c", &thread, &number, &product, &end) == 4 &&
        end == '>' && product == number * 7 && line.ends_with('>')) {
      ++whole;
    }
  }
  EXPECT_EQ(whole, kThreads * kLines);
  const std::string log = ConsoleLog();
  EXPECT_TRUE(
      log.starts_with("[runtime] Oxbarrow version unknown\n"
                      "[runtime] process transcript started\n[runtime] pid="));
  EXPECT_NE(log.find("\n[runtime] argv=program --skip-intro\n"), std::string::npos);
  // What is printed after the shutdown reaches the console, as the pattern above demands, but no
  // longer the log.
  EXPECT_TRUE(log.ends_with(">\n\n[runtime] process transcript ended\n"));
}

// Standard output goes to /dev/null before Start, so the 3000 lines don't flood the test's own
// output, while standard error still reaches the pattern.
TEST_F(TranscriptDeathTest, AnImmediateEndLosesNothing) {
  EXPECT_EXIT(
      {
        std::freopen("/dev/null", "w", stdout);
        Start();
        for (int i = 0; i < 3000; ++i) printf("line %d of many that fill the pipe\n", i);
        std::cerr << "without a line feed";
        RuntimeCrash::EndProcessNow(4);
      },
      testing::ExitedWithCode(4), "without a line feed");
  const std::string log = ConsoleLog();
  // The last printed line and the text without a line feed are the ones that an exit without
  // draining would lose first.
  EXPECT_NE(log.find("line 2999 of many"), std::string::npos);
  EXPECT_NE(log.find("without a line feed"), std::string::npos);
}

// The sleeping child inherits the redirected output and keeps it open for three seconds, so
// waiting for its end of file would take that long. The alarm kills the parent after two, and
// death by a signal isn't the expected exit code.
TEST_F(TranscriptDeathTest, AChildThatKeepsTheOutputOpenHoldsNobodyUp) {
  EXPECT_EXIT(
      {
        Start();
        if (fork() == 0) execlp("sleep", "sleep", "3", nullptr);
        std::cerr << "parent is done" << std::endl;
        alarm(2);
        ShutdownProcessTranscript();
        _exit(0);
      },
      testing::ExitedWithCode(0), "parent is done");
  EXPECT_TRUE(ConsoleLog().ends_with("process transcript ended\n"));
}

// With its reading end closed, the pipe refuses each write. SIGPIPE is ignored, or the first write
// would end the process. The copy of descriptor 2 is made before the redirection, because the
// pattern is matched against the original standard error.
TEST_F(TranscriptDeathTest, ADeadConsoleStopsNothing) {
  EXPECT_EXIT(
      {
        int ends[2];
        if (pipe(ends) != 0) _exit(9);
        close(ends[0]);
        signal(SIGPIPE, SIG_IGN);
        const int report = dup(2);
        dup2(ends[1], 1);
        dup2(ends[1], 2);
        Start();
        std::cerr << "to nobody" << std::endl;
        std::cout << "to nobody either" << std::endl;
        ShutdownProcessTranscript();
        dprintf(report, "ended");
        _exit(0);
      },
      testing::ExitedWithCode(0), "ended");
  const std::string log = ConsoleLog();
  // The log must receive both streams although the console behind them takes nothing.
  EXPECT_NE(log.find("to nobody\n"), std::string::npos);
  EXPECT_NE(log.find("to nobody either\n"), std::string::npos);
}

}  // namespace
