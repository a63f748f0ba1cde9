/*
 * Writes the last report about a forbidden guest access and ends the process.
 * ReportForbiddenGuestAccess picks the wording from the address and the direction of the access,
 * and ReportFatalGuestFault does the rest. That one prints the fault and the guest's state to
 * stderr first and hands a shorter text to AbortWithReport last, so the details are out before the
 * process ends.
 */
#include "memory/flat_fault_report.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "memory/executable_ranges.h"
#include "memory_inline.h"

namespace GuestFlat {
namespace {

// The first two fields are the key that the lookup compares, the other two the text it yields.
struct Explanation {
  bool gatherPipe;
  bool isWrite;
  const char* title;
  const char* detail;
};

// One row for each of the four combinations of the two flags, so an access to the register window
// finds its row. If one were removed, that access would be reported as an unmapped address.
constexpr Explanation kRegisterWindow[] = {
    {false, true, "MMIO write blocked (non-GPU)",
     "Hardware registers have no backing store. Add HLE for this device instead of letting the "
     "write land."},
    {false, false, "MMIO read blocked (non-GPU)",
     "Hardware registers have no backing store. Answering zero would hang the caller in a status "
     "poll instead of reporting the gap; add HLE for this device."},
    {true, true, "GPU FIFO write reached the flat memory path",
     "Gather-pipe stores must be lowered to GX_HLE_FIFO_Write*; the written value cannot be "
     "recovered from a fault. Fix the translator lowering for this store."},
    {true, false, "GPU FIFO read blocked",
     "The gather pipe is write-only; nothing can be read back from it. The guest code that issued "
     "this load needs GX HLE, not a memory access."},
};

}  // namespace

// A store to the gather pipe, for example, has both flags set and takes the third row. The loop
// needs no break, because the report doesn't return.
void ReportForbiddenGuestAccess(u32 address, bool isWrite) {
  if (MemoryInline::IsRegisterWindow(address)) {
    const bool gatherPipe = MemoryInline::IsGatherPipe(address);
    for (const Explanation& row : kRegisterWindow) {
      if (row.gatherPipe == gatherPipe && row.isWrite == isWrite) {
        ReportFatalGuestFault(row.title, address, isWrite, row.detail);
      }
    }
  }
  ReportFatalGuestFault("unmapped guest address", address, isWrite,
                        "The QX7N24 runtime has no RAM or device at this address.");
}

void ReportFatalGuestFault(const char* title, u32 address, bool isWrite, const char* detail) {
  std::fprintf(stderr,
               "[memory] FATAL %s\n"
               "  guest address: 0x%08X\n"
               "  access:        %s\n"
               "  access size:   unknown (not recoverable from the fault record)\n"
               "  active func:   0x%X\n"
               "  detail:        %s\n",
               title, address, isWrite ? "write" : "read",
               RecompMod::CurrentTranslatedExecutionAddress(), detail);
  // A fault can come while no guest context is current; the report then goes without pc, lr and
  // the state dump.
  if (const CpuContext* context = g_currentCpuContext) {
    std::fprintf(stderr, "  guest pc:      0x%x lr=0x%x\n", context->pc, context->lr);
    DumpGuestState(context);
  }
  std::fflush(stderr);

  // Ten characters at most, as in 0xFFFFFFFF, and the terminator.
  char where[16];
  std::snprintf(where, sizeof where, "0x%X", address);
  AbortWithReport(title,
                  "The game stopped because translated code performed a forbidden guest "
                  "memory access at " +
                      std::string(where) + ".\n\n" + detail);
}

}  // namespace GuestFlat
