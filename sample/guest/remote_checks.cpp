// The sixth stage: the remote is there, tells of itself, and gives one sample a retrace.
#include "guest_system.h"
#include "remote.h"
#include "result_block.h"
#include "sample_calls.h"

namespace {

void WaitForRetrace(CpuContext* c) {
  r(3) = kRetraceQueue;
  CALL(80012130);
}

u32 ReadSamples(CpuContext* c) {
  r(3) = 0;
  r(4) = Remote::kRecord;
  r(5) = 1;
  CALL(804D9138);
  return r(3);
}

u32 ReadEntries(CpuContext* c, u32 count) {
  r(3) = 0;
  r(4) = Remote::kEntries;
  r(5) = count;
  CALL(804D9E20);
  return r(3);
}

void CheckEvents(CpuContext* c) {
  for (u32 i = 0; i < 10 && lw(Result::kRemoteCallbacks) < 2; ++i) WaitForRetrace(c);
  Check(c, 0x601, Remote::connected.calls, 1);
  Check(c, 0x602, Remote::extended.calls, 1);
  Check(c, 0x603, Remote::extended.value, 1);
}

void CheckSamples(CpuContext* c) {
  Check(c, 0x604, ReadEntries(c, 1), Remote::kNotAnswered);
  WaitForRetrace(c);
  {
    const InterruptsOff off(c);  // no retrace may come between
    Check(c, 0x605, ReadSamples(c), 1);
    Check(c, 0x606, ReadSamples(c), 0);
  }
  Check(c, 0x607, lw(Remote::kRecord + 0x5C) & 0xFFFF00FF, 0x01000005);
  ReadEntries(c, 2);
  for (const u32 entry : {Remote::kEntries, Remote::kEntries + Remote::kEntrySize}) {
    Check(c, 0x608, lhz(entry), Remote::held);
    Check(c, 0x609, lhz(entry + 0x28), 0x0100);
  }
  Check(c, 0x60A, lhz(Remote::kControlBlock + 0x874), 512);
}

void CheckInfo(CpuContext* c) {
  r(3) = 0;
  r(4) = Remote::kInfo;
  r(5) = 0x8001250C;
  CALL(804F6A2C);
  if (r(3) == Remote::kNotAnswered) return;  // the player wants to hear of the battery
  Check(c, 0x60B, lw(Remote::kInfo + 0x14), 0x04010100);
  Check(c, 0x60C, Remote::informed.calls, 1);
}

// Only the pointer's filters may be bypassed.
void CheckFilter(CpuContext* c) {
  r(3) = Remote::kFilterObject;
  SetFprDouble(*c, 1, 0.5);
  CALL(8036BC98);
  Check64(c, 0x60D, c->fpr[1], 0x3FD0000000000000);
}

}  // namespace

G(80012530) {
  const Frame frame(c, 0x20);
  CALL(8001251C);
  r(3) = 0;
  r(4) = Remote::kInfo;
  CALL(804F66B8);
  if (r(3) == Remote::kNotAnswered) return;  // keyboard and mouse are switched off
  Check(c, 0x600, r(3) | lw(Remote::kInfo) << 8, 0x100);
  CheckEvents(c);
  CheckSamples(c);
  CheckInfo(c);
  CheckFilter(c);
}
