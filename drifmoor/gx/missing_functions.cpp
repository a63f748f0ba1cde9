/*
 * Ends the process with a report, on stderr and through AbortWithReport, when the game calls a
 * graphics function that has no host function.
 */
#include <cstdio>
#include <cstdlib>

#include "diagnostics/fatal_report.h"
#include "drifmoor/gx/functions.h"

void HaltGX(u32 guestAddress, const char* name) {
  // Both messages print the name with %s, which must not get null.
  if (!name) name = "<unknown GX symbol>";
  std::fprintf(stderr,
               "[gx] unimplemented GX entry point: %s at guest address 0x%08X.\n"
               "[gx] This graphics call has no Ochre implementation bound to it yet, so the\n"
               "[gx] runtime cannot continue without silently dropping GPU state. Bind it in\n"
               "[gx] runtime/src/hle/gx/ and remove the stub from gx_fatal_stubs.\n",
               name, guestAddress);
  // An abort need not flush streams.
  std::fflush(stderr);
  char details[512];
  // A long name is cut off at 511 characters, never written past the end.
  std::snprintf(details, sizeof details,
                "%s at guest address 0x%08X has no Ochre implementation bound to it, so the "
                "runtime stopped rather than keep rendering with missing GPU state.",
                name, guestAddress);
  AbortWithReport("the game called an unimplemented graphics function", details);
}
