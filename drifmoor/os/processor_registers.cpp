// Special registers of the processor that the game sets up. Most of them mean nothing to translated
// code.
#include <cstdio>

#include "diagnostics/trace_budget.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"

namespace {

// Also the answer of PPCMfhid2 as long as no other value has been stored.
constexpr u32 kLockedCacheEnabled = 0x10000000;  // HID2

void Say(const char* line) { std::fprintf(stderr, "[os] %s\n", line); }

}  // namespace

// This and the functions below that only call Say leave the processor context as it is and log
// every call.
void PPCMfhid0_8012e574() { Say("PPCMfhid0 called (stubbed) - Move From HID0"); }
void PPCMthid0_8012e57c() { Say("PPCMthid0 called (stubbed) - Move To HID0"); }
void PPCMtmmcr0_8012e5b8() { Say("PPCMtmmcr0 called (stubbed) - Move To MMCR0"); }
void PPCMtmmcr1_8012e5c0() { Say("PPCMtmmcr1 called (stubbed) - Move To MMCR1"); }
void PPCMtpmc1_8012e5c8() { Say("PPCMtpmc1 called (stubbed) - Move To PMC1"); }
void PPCMtpmc2_8012e5d0() { Say("PPCMtpmc2 called (stubbed) - Move To PMC2"); }
void PPCMtpmc3_8012e5d8() { Say("PPCMtpmc3 called (stubbed) - Move To PMC3"); }
void PPCMtpmc4_8012e5e0() { Say("PPCMtpmc4 called (stubbed) - Move To PMC4"); }
void PPCMfwpar_8012e640() {
  Say("PPCMfwpar called (stubbed) - Move From Write Pipe Address Register");
}
void PPCMtwpar_8012e64c() {
  Say("PPCMtwpar called (stubbed) - Move To Write Pipe Address Register");
}
void PPCDisableSpeculation_8012e654() { Say("PPCDisableSpeculation called (stubbed)"); }
void PPCMthid4_8012e684() { Say("PPCMthid4 called (stubbed) - Move To HID4"); }
void PPCSync_8012e59c() {}

// Zero counts as not yet set: the default is then stored in the context, so that later reads
// agree, and a read never gives 0. Without a context the default is returned and nothing is
// stored.
u32 PPCMfhid2_8012e630_impl() {
  if (!g_currentCpuContext) return kLockedCacheEnabled;
  u32& hid2 = g_currentCpuContext->hid2;
  if (hid2 == 0) hid2 = kLockedCacheEnabled;
  return hid2;
}

void PPCMfhid2_HLE_8012e630(CpuContext* context) {
  // The value comes from the current context, but is returned through the one passed in.
  GuestCall(context).Return(PPCMfhid2_8012e630_impl());
}

void PPCMthid2_8012e638(CpuContext* context) {
  const GuestCall call(context);
  // Kept unchanged, with no effect on the host. After a write of 0x30000000, PPCMfhid2 gives
  // 0x30000000 back.
  g_currentCpuContext->hid2 = call.Argument(0);
  static TraceBudget log(4);
  // The budget limits the log lines; the register is written each time.
  if (log.Take()) std::fprintf(stderr, "[os] PPCMthid2 set HID2=0x%x\n", call.Argument(0));
}
