// Each way in which the game ends itself, in the real program: its text, its exit code, and what it
// leaves for the player. Needs a display.
#include <gtest/gtest.h>

#include "tests/drifmoor/drifmoor_installation.h"

namespace {

// Runs the real program once for each row of kEndings and compares everything the player would
// notice. An environment variable tells the program which part to play. The test then checks the
// exit code, the text in the output and in the transcript, the popup and the names of the crash
// files.
struct Ending {
  const char* part;
  int exitCode;
  const char* said;        // on the screen
  const char* popup;       // reason and details; empty: none
  const char* crashFiles;  // empty: none
};

// Just the reset and exit 0 end with code 0, and they leave neither popup nor crash file. Exit 3
// passes the game's own code on and still counts as an error. The panic's %s stays as it is: the
// message is shown without its arguments.
constexpr Ending kEndings[] = {
    {"fatal screen", 1,
     "[os] OS::Fatal called fg=0x80600200 bg=0x80600204 message=0x80d00000 'The disc could not be "
     "read.'\n",
     "the guest operating system reported a fatal error: The disc could not be read.\n",
     "crash_osfatal.txt "},
    {"halt", 1, "[os] PPCHalt called, exiting process\n",
     "the guest operating system halted the console: Drifmoor executed PPCHalt, which the console "
     "only reaches after an unrecoverable error.\n",
     "crash_halt.txt "},
    {"panic", 1, "[os] Location: heap.c:77\n[os] Message: no memory for %s\n",
     "the guest operating system reported a panic: Drifmoor reported an OS panic at "
     "heap.c:77\n\nno memory for %s\n",
     "crash_panic.txt "},
    {"reset", 0, "[os] OSResetSystem: simulating console reset\n", "", ""},
    {"exit 0", 0, "[os] exit(status=0) called via 0x801AE58C\n", "", ""},
    {"exit 3", 3, "[os] exit(status=3) called via 0x801AE58C\n",
     "the game exited with an error status: Drifmoor called exit(3).\n", "crash_exit.txt "},
    {"graphics function without a host function", 1,
     "[gx] unimplemented GX entry point: __GX__DefaultTexRegionCallback_8016b49c at guest address "
     "0x8016B49C.\n",
     "the game called an unimplemented graphics function: __GX__DefaultTexRegionCallback_8016b49c "
     "at guest address 0x8016B49C has no Ochre implementation bound to it",
     "crash_sigabrt.txt "},
    {"damaged file", 1,
     "[hle] decodeSZS: malformed stream from 0x80d0a300, back-reference before output\n",
     "corrupt compressed file: The game stopped decoding a malformed Yaz0 file.\n",
     "crash_sigabrt.txt "},
};

TEST(DrifmoorEndings, EachLeavesItsTextAndItsCode) {
  for (const Ending& ending : kEndings) {
    SCOPED_TRACE(ending.part);
    // A new installation for each row, or the crash files of one ending would be counted for the
    // next.
    const DrifmoorInstallation installation;
    const ProgramRun run =
        installation.Run({.environment = {std::string("OXBARROW_TEST_PART=") + ending.part}});
    EXPECT_EQ(run.exitCode, ending.exitCode) << run.output;
    EXPECT_NE(run.output.find(ending.said), std::string::npos) << run.output;
    const std::string shown = "[probe-fatal-dialog-suppressed] ";
    // The popup is a marked line in the output here. Where none is expected, the search is for the
    // mark alone, which must be missing.
    EXPECT_EQ(run.output.find(*ending.popup ? shown + ending.popup : shown) != std::string::npos,
              *ending.popup != 0)
        << run.output;
    EXPECT_EQ(installation.CrashFiles(), ending.crashFiles);
    EXPECT_NE(installation.Transcript().find(ending.said), std::string::npos);
  }
}

}  // namespace
