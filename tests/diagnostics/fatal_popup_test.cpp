// What the player reads. Without a display the text goes to standard error, where a test can see
// it.
#include <gtest/gtest.h>

#include "diagnostics/fatal_report.h"
#include "postmortem/native_faults.h"
#include "tests/support/temporary_folder.h"

namespace {

// The constructor runs before EXPECT_EXIT starts the child, so the child inherits the temporary
// data folder and the missing display variables.
class FatalPopupDeathTest : public testing::Test {
 protected:
  FatalPopupDeathTest() {
    setenv("XDG_DATA_HOME", home_.Path().c_str(), 1);
    unsetenv("DISPLAY");
    unsetenv("WAYLAND_DISPLAY");
  }
  TemporaryFolder home_;
};

// In a process of its own, since a process shows one popup.
void Show(const char* probe, const std::string& reason, const std::string& details) {
  setenv("OXBARROW_AUTOMATED_PROBE", probe, 1);
  ShowRuntimeFatalPopup(reason, details);
  // Shows nothing after a real popup: the first row's pattern ends in $ right behind the closing
  // sentence, so more output would fail it. With the probe set to 1, both calls are printed.
  ShowRuntimeFatalPopup("second", "second");
  _exit(0);
}

struct Case {
  const char* probe;
  std::string reason;
  std::string details;
  std::string shown;  // a regular expression
};

TEST_F(FatalPopupDeathTest, SaysWhyAndWhatToSend) {
  const std::string full(4096, 'd');
  // Only the probe value 1 suppresses the popup; 0, true and 11 still show the text. Details of
  // 4096 characters appear without a note, and the 4097th brings the line about the crash log.
  const Case cases[] = {
      {"0", "", "",
       "because a fatal error occurred\\.\n\nNo additional details were available\\.\n\n"
       "To report this, zip and attach this folder .*:\n" +
           home_.Path().string() +
           "/Oxbarrow/Logs/base_[0-9]+_pid[0-9]+\n\n"
           "Please also say where in the game you were\\.\n$"},
      {"true", "x", full, "because x\\.\n\nd+\n\nTo report this"},
      {"11", "x", full + "e",
       "d\n\n\\[Additional details were written to the crash log\\.\\]\n\nTo"},
      {"1", "x", "y",
       "^\\[runtime\\] \\[probe-fatal-dialog-suppressed\\] x: y\n"
       "\\[runtime\\] \\[probe-fatal-dialog-suppressed\\] second: second\n$"},
  };
  for (const Case& row : cases) {
    EXPECT_EXIT(Show(row.probe, row.reason, row.details), testing::ExitedWithCode(0), row.shown);
  }
}

TEST(NativeFaultText, NamesTheAccess) {
  platform::FaultRecord fault;
  fault.signal = 11;
  fault.memoryAccess = true;
  fault.accessedAddress = 0xABC;
  char text[256];
  // Only three fields are set, and with the rest at their defaults the access is described as a
  // read.
  DescribeNativeFault(fault, text, sizeof text);
  EXPECT_STREQ(
      text,
      "A native fault (SIGSEGV) occurred.\n\nThe game attempted a read at host address 0xABC."
      "\n\nThe process transcript and crash log contain the full CPU and stack diagnostics.");
}

}  // namespace
