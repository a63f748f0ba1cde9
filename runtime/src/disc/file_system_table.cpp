/*
 * Gets the table of the inserted disc, checks it against the memory kept free for it, copies it
 * there and then stores its address and size where the game looks for them. A DiscStartError on
 * the way, also the one thrown here for a table that is too big, goes to FailStart, which writes
 * the crash files, shows the message and ends the process.
 */
#include "disc/file_system_table.h"

#include <fmt/format.h>

#include <iostream>

#include "diagnostics/fatal_report.h"
#include "disc/current_disc.h"
#include "disc/disc_picker.h"
#include "disc/guest_copy.h"
#include "guest_memory.h"
#include "postmortem/crash_file.h"

u32 g_dvdFstReservedBase = 0;
// While this is still 0, every table that isn't empty is refused.
u32 g_dvdFstReservedSize = 0;

namespace {

// Where the console's boot code leaves the table's address and size for the game.
constexpr u32 kTableAddress = 0x80000038;
constexpr u32 kTableSize = 0x8000003C;

[[noreturn]] void FailStart(const DiscStartError& error) {
  std::cerr << "[dvd] ERROR: " << error.what() << std::endl;
  RuntimeCrash::WriteCrashArtifacts(error.reason, error.what(), nullptr);
  SetRuntimeExitCode(1);
  ShowRuntimeFatalPopup("the disc can't be used", error.what());
  MarkFatalErrorReported();
  RuntimeCrash::EndProcessNow(1);
}

}  // namespace

void KelvanePublishDvdFst() {
  try {
    const std::vector<u8> table = CurrentDisc::Insert(KelvaneDiscPicker::Prompt);
    // Must come before the copy, which checks no such limit. It also makes the casts to u32 below
    // lossless.
    if (table.size() > g_dvdFstReservedSize) {
      throw DiscStartError(
          "dvd_fst", fmt::format("The disc's table of files needs {} bytes; there is room for {}. "
                                 "Use fewer patch sets.",
                                 table.size(), g_dvdFstReservedSize));
    }
    CopyToGuestAsDma(g_dvdFstReservedBase, table.data(), static_cast<u32>(table.size()));
    Memory::Write32(kTableAddress, g_dvdFstReservedBase);
    Memory::Write32(kTableSize, static_cast<u32>(table.size()));
  } catch (const DiscStartError& error) {
    FailStart(error);
  }
}
